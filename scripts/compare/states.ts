// Builds the two versions of the app that are compared, and starts simulated phones with them.
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { build } from 'vite'
import { root } from '../install.mjs'
import type { Screen, Step, StepResult } from './user'

/** Returns git's output, or undefined if the command fails. */
function git(...args: string[]): string | undefined {
  const { status, stdout } = spawnSync('git', args, { cwd: root, encoding: 'utf8' })
  return status === 0 ? stdout.trim() : undefined
}

/**
 * Returns the commit to compare with: where this branch left origin/main or, if nothing has changed since then, the last commit that
 * differs from the working tree.
 */
function findBaseCommit(): string {
  const shared = git('merge-base', 'origin/main', 'HEAD')
  return [shared, 'HEAD'].find(commit => commit && git('diff', '--quiet', commit) === undefined) ?? 'HEAD~'
}

export function end(reason: string): never {
  console.error(reason)
  process.exit(1)
}

/** Bundles the app and its simulated user into one file. */
async function bundle(state: string, outDir: string, file: string): Promise<void> {
  const lib = { entry: join(state, 'scripts/compare/user.ts'), formats: ['es' as const], fileName: () => file }
  const rolldownOptions = { external: /^(node:|happy-dom|vitest)/, output: { codeSplitting: false } }
  const plain = { target: 'esnext', minify: false, copyPublicDir: false, modulePreload: false, emptyOutDir: false }
  await build({ root: state, logLevel: 'silent', build: { ...plain, outDir, lib, rolldownOptions } })
}

/** Creates a temporary folder that is deleted when this process ends. */
function makeFolder(): string {
  const work = mkdtempSync(join(tmpdir(), 'compare-'))
  process.on('exit', () => rmSync(work, { recursive: true, force: true, maxRetries: 5 }))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1))
  // if npm is stopped, it may leave this process running, but with another parent process
  const { ppid } = process
  setInterval(() => process.ppid === ppid || process.exit(1), 1000)
  symlinkSync(join(root, 'node_modules'), join(work, 'node_modules'), 'junction')
  return work
}

/** A simulated phone: the file with its version of the app and, if two servers are compared, the one that it uses. */
export interface Phone {
  file: string
  at?: 'stand-in' | 'rough'
}
interface Comparison {
  /** The headline for the differences. */
  headline: string
  before: Phone
  now: Phone
}

/** Builds the current app once, to compare how it works with two servers. */
export async function buildForTwoServers(): Promise<Comparison> {
  const work = makeFolder()
  await bundle(root, work, 'now.mjs').catch(({ message }) => end(`The working tree doesn't build: ${message}`))
  const file = join(work, 'now.mjs')
  return { headline: 'What another office changes', before: { file, at: 'stand-in' }, now: { file, at: 'rough' } }
}

/** Builds the app as it was at a commit and as it is now. */
export async function buildTwoVersions(requestedCommit = findBaseCommit()): Promise<Comparison> {
  const [commit, name] = git('log', '-1', '--format=%H%n%h "%s"', requestedCommit, '--')?.split('\n') ?? []
  if (!commit || !name) end(`There is no commit ${requestedCommit}`)

  if (process.stderr.isTTY) console.error(`Comparing the working tree with ${name} …`)
  const work = makeFolder()
  const before = join(work, 'before')
  git('clone', '--quiet', '--shared', '--no-checkout', root, before)
  git('-C', before, 'checkout', '--quiet', commit)
  symlinkSync(join(root, 'node_modules'), join(before, 'node_modules'), 'junction')
  // both versions get the same simulated user and the same stand-in server, so that only the app itself can differ
  for (const folder of ['office', 'scripts/compare', 'src/testing']) {
    rmSync(join(before, folder), { recursive: true, force: true })
    cpSync(join(root, folder), join(before, folder), { recursive: true })
  }
  const states = { [name]: [before, 'before.mjs'], 'The working tree': [root, 'now.mjs'] } as const
  for (const [state, [folder, file]] of Object.entries(states)) {
    await bundle(folder, work, file).catch(({ message }) => {
      end(`${state} doesn't build: ${/^\[.*/m.exec(message) ?? message}`)
    })
  }
  const [was, is] = ['before.mjs', 'now.mjs'].map(file => ({ file: join(work, file) })) as [Phone, Phone]
  return { headline: `What has changed since ${name}`, before: was, now: is }
}

/** Starts a simulated phone with one version of the app. `act` lets its user do one step and returns the result. */
export async function startPhone({ file, at }: Phone) {
  const resourceLimits = { maxYoungGenerationSizeMb: 64 }
  const phone = new Worker(file, { execArgv: ['--no-warnings'], resourceLimits, workerData: { at } })
  const state = file.endsWith('now.mjs') ? 'is now' : 'was'
  phone.once('error', ({ message }) => end(`The app as it ${state} breaks down: ${message}`))
  const [screens] = (await once(phone, 'message')) as [Screen[]]
  async function act(deed: Step): Promise<StepResult> {
    phone.postMessage(deed)
    const [came] = await once(phone, 'message')
    return came
  }
  return { screens, act, end: () => phone.terminate() }
}
