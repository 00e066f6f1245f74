// Does the same steps in two versions of the app, feature by feature, and prints where the results differ.
import { hash } from 'node:crypto'
import { availableParallelism } from 'node:os'
import { buildForTwoServers, buildTwoVersions, end, startPhone } from './states'
import type { Control, Screen, Step, StepResult } from './user'

/** The number of steps in each feature, and in a row. A row is short, so that few steps lead to a difference. */
const STEPS_PER_ROUND = 240
const MAX_STEPS_IN_A_ROW = 60

/** The results of the same step in the old and in the new version. */
type Pair = readonly [before: StepResult, now: StepResult]
/** Does a step in both versions. */
type Act = (deed: Step) => Promise<Pair>

// ---- choosing the next step ----

/** Returns a random number from 0 to 1, which is always the same for the same words. */
const seededRandom = (...words: unknown[]): number => Number(`0x${hash('md5', words.join()).slice(0, 8)}`) / 2 ** 32
const pick = <T>(all: readonly T[], ...words: unknown[]): T => all[Math.floor(seededRandom(...words) * all.length)]!

/** Values for the number fields of a line, typed one after the other. The last one has more digits and decimals than a real value. */
const FIGURES = ['0', '3', '12.5', '123456', '1234567890.12345']
const TYPED = [...FIGURES, '1', '4.50', '20', '测试', '13800000002', '100013']
const SCANNED = ['100013', '100020', '6901100000027', '8800000003', '660001', '880002', '99999999']

/**
 * Chooses the next step. Usually, the user taps something that both versions offer: preferably what was tapped least, and what leads
 * further.
 */
function chooseStep([before, now]: Pair, done: Map<string, number>, seed: string): Step {
  const offers = before.controls.filter(({ name }) => now.controls.some(offer => offer.name === name))
  const dice = seededRandom(seed)
  if (offers.length === 0 || dice < 0.04) return ['press back']
  if (dice < 0.1) return ['type', pick(TYPED, seed, 'text')]
  if (dice < 0.16) return ['scan', pick(SCANNED, seed, 'text')]
  if (dice < 0.18) return [pick(['lose the next answer', 'refuse the next change'], seed, 'which')]
  if (dice < 0.2) return ['sign in as', pick(['lin', 'look', 'price'], seed, 'text')]

  function getPriority({ name, kind }: Control): number {
    if (/^(line|figure)/.test(kind)) return 12
    return /编辑|处理|验收|下一步|保存/.test(name) ? 4 : 1
  }
  const times = ({ kind }: Control) => done.get(kind) ?? 0
  const ranks = offers.map(offer => (seededRandom(seed, offer.kind) * getPriority(offer)) / (1 + times(offer)))
  const best = offers[ranks.indexOf(Math.max(...ranks))]!
  const turn = times(best)
  done.set(best.kind, turn + 1)
  const alike = offers.filter(({ kind }) => kind === best.kind)
  const { name } = pick(alike, seed, 'which')
  if (name.startsWith('fill in')) return [name, pick(TYPED, seed, 'text')]
  if (best.kind.startsWith('figure')) return [name, FIGURES[turn % FIGURES.length]!]
  if (dice > 0.95) return [name, 'twice']
  return dice > 0.7 ? [name, pick(TYPED, seed, 'text')] : [name]
}

// ---- comparing the results ----

/** Returns a line for each value, with its path: "sent POST voucher/vouchers/create details price: 5.6". */
function* lines(value: unknown, way = ''): Generator<string> {
  if (typeof value !== 'object' || value === null) yield `${way}: ${value}`
  else for (const [key, part] of Object.entries(value)) yield* lines(part, Array.isArray(value) ? way : `${way} ${key}`)
}

function removeCommonLines(some: readonly string[], others: readonly string[]): string[] {
  const left = [...others]
  return some.filter(one => {
    const at = left.indexOf(one)
    if (at >= 0) left.splice(at, 1)
    return at < 0
  })
}

/** Returns the lines that only one version has. "-" marks those of the old version, "+" those of the new one. */
function findDifferences([before, now]: Pair): string[] {
  if (before.all === now.all) return []
  const [old, fresh] = [before, now].map(({ all }) => [...lines(JSON.parse(all))]) as [string[], string[]]
  const at = old.findIndex((line, at) => line !== fresh[at])
  const gone = removeCommonLines(old, fresh).map(line => `-${line}`)
  const come = removeCommonLines(fresh, old).map(line => `+${line}`)
  // the order of the lines only matters on the screen, not in a request
  if (gone.length + come.length === 0 && old[at]?.startsWith(' seen')) gone.push(`-${old[at]}`, `+${fresh[at]}`)
  const all = [...new Set([...gone, ...come])]
  // what can be tapped is only reported if nothing else differs
  const told = all.filter(line => !line.includes('can be tapped'))
  const context = at > 0 && all.length > 0 ? [` ${old[at - 1]}`] : []
  return [...context, ...(told.length > 0 ? told : all)]
}

/**
 * Summarizes a difference without the names and numbers of one feature, to find the same kind of difference in others. Visible texts only
 * count if nothing else differs, because they usually follow from the rest.
 */
function summarizeDifference(changed: readonly string[]): string {
  const all = changed.filter(line => !line.startsWith(' '))
  const causes = all.filter(line => !line.includes('seen:'))
  // keeps the number of decimals, because it differs between quantities, prices and amounts
  const words = (causes.length > 0 ? causes : all).map(line =>
    line.replace(/(sent.*?):.*/, '$1').replace(/\d+(\.\d+)?/g, (_, decimals = '') => decimals.replace(/\d/g, '0')),
  )
  return [...new Set(words)].slice(0, 3).join()
}

// ---- searching for differences ----

/** The first difference of its kind in a feature, with all steps that led to it. */
interface Difference {
  screen: Screen
  deeds: readonly Step[]
  changed: readonly string[]
  kind: string
}

/** Whether a screen opens without a document. Such a screen is explored separately, and not while another one is being explored. */
const isFeature = ({ path = '' }: { path?: string }) => /(index|menu)$/.test(path)

/** Does the given number of steps in a feature. Returns the first difference of each kind. */
async function explore(screen: Screen, count: number, act: Act): Promise<Difference[]> {
  const { path } = screen
  const found = new Map<string, Difference>()
  const done = new Map<string, number>()
  let deeds: Step[] = []
  let last: Pair | undefined
  for (let step = 0; step < count; step++) {
    let deed: Step = ['begin', path]
    if (last && deeds.length < MAX_STEPS_IN_A_ROW) {
      const isElsewhere = last[0].path !== path && isFeature(last[0])
      deed = isElsewhere ? ['open', path] : chooseStep(last, done, `${path} ${step}`)
    } else deeds = []
    deeds = [...deeds, deed]
    last = await act(deed)
    const changed = findDifferences(last)
    if (changed.length === 0) continue
    const kind = summarizeDifference(changed)
    if (!found.has(kind)) found.set(kind, { screen, deeds, changed, kind })
    // if only errors, messages or read requests differ, both versions are still in the same state and can continue
    if (!changed.every(line => /^( |. (failed|heard|sent GET))/.test(line))) last = undefined
  }
  return [...found.values()]
}

/** Removes all steps that aren't needed to reproduce a difference. */
async function shorten(found: Difference, act: Act): Promise<Difference> {
  let shortest = found
  async function isReproducedBy(deeds: readonly Step[]): Promise<boolean> {
    let last: Pair | undefined
    for (const [at, deed] of deeds.entries()) {
      // a removed step had led to this element
      if (/^(tap|fill)/.test(deed[0]) && !last?.[0].controls.some(({ name }) => name === deed[0])) return false
      last = await act(deed)
      const changed = findDifferences(last)
      if (changed.length === 0 || summarizeDifference(changed) !== found.kind) continue
      shortest = { ...found, deeds: deeds.slice(0, at + 1), changed }
      return true
    }
    return false
  }
  // sizes 2 and 1 are tried twice: two steps that can only be removed together may have become neighbours
  for (const size of [32, 16, 8, 4, 3, 2, 1, 2, 1]) {
    for (let at = 1; at + size < shortest.deeds.length; ) {
      const fewer = shortest.deeds.filter((_, place) => place < at || place >= at + size)
      if (!(await isReproducedBy(fewer))) at += size > 4 ? size : 1
    }
  }
  // the text that was typed after a tap may not be needed either
  for (let at = 1; at < shortest.deeds.length; at++) {
    const [does, text] = shortest.deeds[at]!
    if (text && does.startsWith('tap'))
      await isReproducedBy(shortest.deeds.map((deed, place) => (place === at ? [does] : deed)))
  }
  return shortest
}

function print({ screen, deeds, changed, kind }: Difference, all: readonly Difference[]): void {
  const steps = deeds.slice(1).map(deed => deed.join(' '))
  console.log(`\n${screen.title} (${screen.path})\n  ${steps.join(', ') || 'opens'}`)
  for (const sign of [' ', '-', '+']) {
    const some = changed.filter(line => line.startsWith(sign))
    for (const line of some.slice(0, 6)) console.log(`    ${line.slice(0, 160)}`)
    if (some.length > 6) console.log(`    ${sign} and ${some.length - 6} more`)
  }
  // some screens have no title
  const others = all
    .filter(other => other.kind === kind && other.screen !== screen)
    .map(other => other.screen.title || other.screen.path)
  if (others.length > 0) console.log(`  likewise in ${others.length} more: ${others.join(', ')}`)
}

/**
 * Shows the progress: at a terminal in a single line, otherwise after every ten. It goes to stderr, because it isn't part of the result.
 */
function showProgress(ended: number, all: number, what: string): void {
  const progress = `${ended} of ${all} ${what}`
  if (process.stderr.isTTY) process.stderr.write(`\r\x1b[K${progress}${ended === all ? '\n' : ''}`)
  else if (ended === all || ended % 10 === 0) console.error(progress)
}

/** Compares all features, or those whose path contains `area`. Each round adds the same number of steps. */
export async function compare(commit?: string, rounds = '1', area = ''): Promise<void> {
  if (!(Number(rounds) > 0)) end(`${rounds} is no number of rounds`)
  const { headline: title, before, now } = await (commit === 'office' ? buildForTwoServers() : buildTwoVersions(commit))
  /** Processes all items, on as many pairs of phones at once as the machine can run. */
  async function withPhones<T, R>(
    what: string,
    all: readonly T[],
    work: (one: T, act: Act) => Promise<R>,
  ): Promise<R[]> {
    const results: R[] = []
    const left = [...all.entries()]
    let ended = 0
    async function go(): Promise<void> {
      const phones = await Promise.all([startPhone(before), startPhone(now)])
      const act: Act = deed => Promise.all([phones[0].act(deed), phones[1].act(deed)])
      for (let next = left.shift(); next; next = left.shift()) {
        results[next[0]] = await work(next[1], act)
        showProgress(++ended, all.length, what)
      }
      await Promise.all(phones.map(phone => phone.end()))
    }
    // a pair needs almost 1 GB of memory
    const pairs = Math.min(all.length, 8, Math.ceil(availableParallelism() / 2))
    await Promise.all(Array.from({ length: pairs }, go))
    return results
  }

  const phone = await startPhone(now)
  await phone.end()
  // starts with the last features, because the slowest are among them
  const functions = phone.screens.filter(screen => isFeature(screen) && screen.path.includes(area)).reverse()
  if (functions.length === 0) end(`No function's path has the word ${area}`)
  const found = await withPhones('functions walked through', functions, (screen, act) =>
    explore(screen, STEPS_PER_ROUND * Number(rounds), act),
  )
  const all = found.flat().sort((a, b) => a.deeds.length - b.deeds.length)
  const firsts = all.filter(({ kind }, at) => all.findIndex(other => other.kind === kind) === at)
  const shortened = await withPhones('differences shortened', firsts, shorten)
  if (shortened.length > 0) console.log(`${title}:`)
  for (const one of shortened) print(one, all)
}
