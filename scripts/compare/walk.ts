// Does the same steps in two versions of the app, feature by feature, and prints where the results differ.
import { hash } from 'node:crypto'
import { availableParallelism } from 'node:os'
import type { Control, Screen, Step, StepResult } from './user'
import { buildForTwoServers, buildTwoVersions, exitWithError, startPhone } from './versions'

/** The number of steps in each feature. */
const STEPS_PER_ROUND = 240
/** After this many steps, both phones start again, so that only a few steps lead to a difference. */
const MAX_STEPS_IN_A_ROW = 60

/** The results of the same step in the old and in the new version. */
type Pair = readonly [before: StepResult, now: StepResult]
/** Does a step in both versions. */
type DoStep = (step: Step) => Promise<Pair>

// ---- choosing the next step ----

/** Returns a random number from 0 to 1. The same words always give the same number, so each run takes the same steps. */
const seededRandom = (...words: unknown[]): number => Number(`0x${hash('md5', words.join()).slice(0, 8)}`) / 2 ** 32
const pickRandom = <T>(all: readonly T[], ...words: unknown[]): T =>
  all[Math.floor(seededRandom(...words) * all.length)]!

/** Values for the number fields of a line, which are typed in turn. The last one has more digits and decimals than any real value. */
const NUMBERS = ['0', '3', '12.5', '123456', '1234567890.12345']
const TYPED_TEXTS = [...NUMBERS, '1', '4.50', '20', '测试', '13800000002', '100013']
const SCANNED_CODES = ['100013', '100020', '6901100000027', '8800000003', '660001', '880002', '99999999']

/**
 * Chooses the next step. Usually, this is a control that both versions show. Controls that were rarely used have priority, and so do lines,
 * number fields, and buttons that lead to the next screen.
 */
function chooseStep([before, now]: Pair, tapCounts: Map<string, number>, seed: string): Step {
  const sharedControls = before.controls.filter(({ name }) => now.controls.some(other => other.name === name))
  const dice = seededRandom(seed)
  if (sharedControls.length === 0 || dice < 0.04) return ['press back']
  if (dice < 0.1) return ['type', pickRandom(TYPED_TEXTS, seed, 'text')]
  if (dice < 0.16) return ['scan', pickRandom(SCANNED_CODES, seed, 'text')]
  if (dice < 0.18) return [pickRandom(['lose the next answer', 'refuse the next change'], seed, 'which')]
  if (dice < 0.2) return ['sign in as', pickRandom(['lin', 'look', 'price'], seed, 'text')]

  function getPriority({ name, kind }: Control): number {
    if (/^(line|figure)/.test(kind)) return 12
    return /编辑|处理|验收|下一步|保存/.test(name) ? 4 : 1
  }
  const getTapCount = ({ kind }: Control) => tapCounts.get(kind) ?? 0
  const priorities = sharedControls.map(
    control => (seededRandom(seed, control.kind) * getPriority(control)) / (1 + getTapCount(control)),
  )
  const best = sharedControls[priorities.indexOf(Math.max(...priorities))]!
  const tapCount = getTapCount(best)
  tapCounts.set(best.kind, tapCount + 1)
  const similarControls = sharedControls.filter(({ kind }) => kind === best.kind)
  const { name } = pickRandom(similarControls, seed, 'which')
  if (name.startsWith('fill in')) return [name, pickRandom(TYPED_TEXTS, seed, 'text')]
  if (best.kind.startsWith('figure')) return [name, NUMBERS[tapCount % NUMBERS.length]!]
  if (dice > 0.95) return [name, 'twice']
  return dice > 0.7 ? [name, pickRandom(TYPED_TEXTS, seed, 'text')] : [name]
}

// ---- comparing the results ----

/** Returns a text line for each value in the JSON data, such as "sent POST voucher/vouchers/create details price: 5.6". */
function* formatLines(value: unknown, path = ''): Generator<string> {
  if (typeof value !== 'object' || value === null) yield `${path}: ${value}`
  else
    for (const [key, part] of Object.entries(value))
      yield* formatLines(part, Array.isArray(value) ? path : `${path} ${key}`)
}

function removeCommonLines(some: readonly string[], others: readonly string[]): string[] {
  const left = [...others]
  return some.filter(one => {
    const at = left.indexOf(one)
    if (at >= 0) left.splice(at, 1)
    return at < 0
  })
}

/**
 * Returns the text lines that only one version has, marked with "-" for the old version and "+" for the new one. The line before the first
 * difference precedes them.
 */
function findDifferences([before, now]: Pair): string[] {
  if (before.json === now.json) return []
  const oldLines = [...formatLines(JSON.parse(before.json))]
  const newLines = [...formatLines(JSON.parse(now.json))]
  const at = oldLines.findIndex((line, at) => line !== newLines[at])
  const removed = removeCommonLines(oldLines, newLines).map(line => `-${line}`)
  const added = removeCommonLines(newLines, oldLines).map(line => `+${line}`)
  // the order of the lines matters on the screen, but not in a request
  if (removed.length + added.length === 0 && oldLines[at]?.startsWith(' seen'))
    removed.push(`-${oldLines[at]}`, `+${newLines[at]}`)
  const all = [...new Set([...removed, ...added])]
  // reports different controls only if nothing else differs
  const reported = all.filter(line => !line.includes('can be tapped'))
  const context = at > 0 && all.length > 0 ? [` ${oldLines[at - 1]}`] : []
  return [...context, ...(reported.length > 0 ? reported : all)]
}

/**
 * Summarizes a difference without its numbers and sent values, which depend on the feature. The same summary in several features means the
 * same kind of difference. Visible texts only count if nothing else differs, because they usually follow from the other differences.
 */
function summarizeDifference(changed: readonly string[]): string {
  const all = changed.filter(line => !line.startsWith(' '))
  const causes = all.filter(line => !line.includes('seen:'))
  // keeps the number of decimals, which tells quantities, prices and amounts apart
  const words = (causes.length > 0 ? causes : all).map(line =>
    line.replace(/(sent.*?):.*/, '$1').replace(/\d+(\.\d+)?/g, (_, decimals = '') => decimals.replace(/\d/g, '0')),
  )
  return [...new Set(words)].slice(0, 3).join()
}

// ---- searching for differences ----

/** The first difference of its kind in a feature, with all steps that led to it. */
interface Difference {
  screen: Screen
  steps: readonly Step[]
  changed: readonly string[]
  kind: string
}

/** Whether a screen is the first one of a feature. The comparison explores each feature separately. */
const isFeature = ({ path = '' }: { path?: string }) => /(index|menu)$/.test(path)

/** Takes random steps in a feature, and returns the first difference of each kind. */
async function exploreFeature(screen: Screen, stepCount: number, doStep: DoStep): Promise<Difference[]> {
  const { path } = screen
  const found = new Map<string, Difference>()
  const tapCounts = new Map<string, number>()
  let steps: Step[] = []
  let last: Pair | undefined
  for (let i = 0; i < stepCount; i++) {
    let step: Step = ['begin', path]
    if (last && steps.length < MAX_STEPS_IN_A_ROW) {
      const isElsewhere = last[0].path !== path && isFeature(last[0])
      step = isElsewhere ? ['open', path] : chooseStep(last, tapCounts, `${path} ${i}`)
    } else steps = []
    steps = [...steps, step]
    last = await doStep(step)
    const changed = findDifferences(last)
    if (changed.length === 0) continue
    const kind = summarizeDifference(changed)
    if (!found.has(kind)) found.set(kind, { screen, steps, changed, kind })
    // both phones start again after a difference, unless only errors, messages or GET requests differ: then their state is still the same
    if (!changed.every(line => /^( |. (failed|heard|sent GET))/.test(line))) last = undefined
  }
  return [...found.values()]
}

/** Removes all steps that aren't needed to reproduce a difference. */
async function shortenDifference(difference: Difference, doStep: DoStep): Promise<Difference> {
  let shortest = difference
  async function isReproducedBy(steps: readonly Step[]): Promise<boolean> {
    let last: Pair | undefined
    for (const [at, step] of steps.entries()) {
      // the control is missing, because one of the removed steps had led to it
      if (/^(tap|fill)/.test(step[0]) && !last?.[0].controls.some(({ name }) => name === step[0])) return false
      last = await doStep(step)
      const changed = findDifferences(last)
      if (changed.length === 0 || summarizeDifference(changed) !== difference.kind) continue
      shortest = { ...difference, steps: steps.slice(0, at + 1), changed }
      return true
    }
    return false
  }
  // Removes up to 32 steps at once. Sizes 2 and 1 are tried twice: two steps that can only be removed together may now be neighbours.
  for (const size of [32, 16, 8, 4, 3, 2, 1, 2, 1]) {
    for (let at = 1; at + size < shortest.steps.length; ) {
      const fewer = shortest.steps.filter((_, place) => place < at || place >= at + size)
      if (!(await isReproducedBy(fewer))) at += size > 4 ? size : 1
    }
  }
  // removes texts after a tap if they aren't needed either
  for (let at = 1; at < shortest.steps.length; at++) {
    const [action, text] = shortest.steps[at]!
    if (text && action.startsWith('tap'))
      await isReproducedBy(shortest.steps.map((step, place) => (place === at ? [action] : step)))
  }
  return shortest
}

function printDifference({ screen, steps, changed, kind }: Difference, all: readonly Difference[]): void {
  const path = steps.slice(1).map(step => step.join(' '))
  console.log(`\n${screen.title} (${screen.path})\n  ${path.join(', ') || 'opens'}`)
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
 * Shows the progress: at a terminal in one line that is updated, elsewhere in a new line after every ten items. Uses stderr, because the
 * progress isn't part of the result.
 */
function showProgress(finished: number, total: number, description: string): void {
  const progress = `${finished} of ${total} ${description}`
  if (process.stderr.isTTY) process.stderr.write(`\r\x1b[K${progress}${finished === total ? '\n' : ''}`)
  else if (finished === total || finished % 10 === 0) console.error(progress)
}

/**
 * Compares the app with its version at `commit`, or two kinds of server if `commit` is "office". Covers all features whose path contains
 * `area`. More rounds mean more steps in each feature.
 */
export async function compare(commit?: string, rounds = '1', area = ''): Promise<void> {
  if (!(Number(rounds) > 0)) exitWithError(`${rounds} isn't a number of rounds`)
  const { headline, before, now } = await (commit === 'office' ? buildForTwoServers() : buildTwoVersions(commit))
  /** Processes all items, on as many pairs of phones at the same time as the machine can run. */
  async function processOnPhones<T, R>(
    description: string,
    items: readonly T[],
    processItem: (item: T, doStep: DoStep) => Promise<R>,
  ): Promise<R[]> {
    const results: R[] = []
    const remaining = [...items.entries()]
    let finished = 0
    async function processNextItems(): Promise<void> {
      const phones = await Promise.all([startPhone(before), startPhone(now)])
      const doStep: DoStep = step => Promise.all([phones[0].doStep(step), phones[1].doStep(step)])
      for (let next = remaining.shift(); next; next = remaining.shift()) {
        results[next[0]] = await processItem(next[1], doStep)
        showProgress(++finished, items.length, description)
      }
      await Promise.all(phones.map(phone => phone.end()))
    }
    // a pair needs almost 1 GB of memory
    const pairs = Math.min(items.length, 8, Math.ceil(availableParallelism() / 2))
    await Promise.all(Array.from({ length: pairs }, processNextItems))
    return results
  }

  const phone = await startPhone(now)
  await phone.end()
  // starts with the last features, because the slowest ones are among them
  const features = phone.screens.filter(screen => isFeature(screen) && screen.path.includes(area)).reverse()
  if (features.length === 0) exitWithError(`No feature's path contains ${area}`)
  const found = await processOnPhones('features compared', features, (screen, doStep) =>
    exploreFeature(screen, STEPS_PER_ROUND * Number(rounds), doStep),
  )
  const all = found.flat().sort((a, b) => a.steps.length - b.steps.length)
  const firsts = all.filter(({ kind }, at) => all.findIndex(other => other.kind === kind) === at)
  const shortened = await processOnPhones('differences shortened', firsts, shortenDifference)
  if (shortened.length > 0) console.log(`${headline}:`)
  for (const difference of shortened) printDifference(difference, all)
}
