// Builds the two versions of the app that are compared, and starts simulated phones with them.
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { build } from 'vite'
import type { ServerKind } from '@/testing/realistic-server'
import { root } from '../install.mjs'
import type { Screen, Step, StepResult } from './user'

/** Returns git's output, or undefined if the command fails. */
function git(...args: string[]): string | undefined {
  const { status, stdout } = spawnSync('git', args, { cwd: root, encoding: 'utf8' })
  return status === 0 ? stdout.trim() : undefined
}

/**
 * Returns the commit to compare with if the developer names none. Usually, this is the commit where the branch left origin/main. If nothing
 * has changed since then, it is the last commit that differs from the working tree.
 */
function findBaseCommit(): string {
  const shared = git('merge-base', 'origin/main', 'HEAD')
  return [shared, 'HEAD'].find(commit => commit && git('diff', '--quiet', commit) === undefined) ?? 'HEAD~'
}

export function exitWithError(reason: string): never {
  console.error(reason)
  process.exit(1)
}

/** Bundles the app in the folder `source`, together with its simulated user, into one file. */
async function bundleApp(source: string, outDir: string, file: string): Promise<void> {
  const lib = { entry: join(source, 'scripts/compare/user.ts'), formats: ['es' as const], fileName: () => file }
  const rolldownOptions = { external: /^(node:|happy-dom|vitest)/, output: { codeSplitting: false } }
  const plain = { target: 'esnext', minify: false, copyPublicDir: false, modulePreload: false, emptyOutDir: false }
  await build({ root: source, logLevel: 'silent', build: { ...plain, outDir, lib, rolldownOptions } })
}

/** Creates a temporary folder with access to the installed packages. It is deleted when this process ends. */
function createTemporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'compare-'))
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1))
  // exits if npm has been stopped without stopping this process, which then has another parent process
  const { ppid } = process
  setInterval(() => process.ppid === ppid || process.exit(1), 1000)
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'), 'junction')
  return folder
}

/** The options of a simulated phone. */
export interface PhoneSetup {
  /** The file with this version of the app. */
  file: string
  /** The kind of server that the phone uses. Only set if two kinds are compared. */
  server?: ServerKind
}
interface Comparison {
  /** The line above the list of differences. */
  headline: string
  before: PhoneSetup
  now: PhoneSetup
}

/** Builds the current version of the app, to compare how it works with two kinds of server. */
export async function buildForTwoServers(): Promise<Comparison> {
  const folder = createTemporaryFolder()
  await bundleApp(root, folder, 'now.mjs').catch(({ message }) =>
    exitWithError(`The working tree doesn't build: ${message}`),
  )
  const file = join(folder, 'now.mjs')
  return {
    headline: 'What differs with a realistic server',
    before: { file, server: 'stand-in' },
    now: { file, server: 'realistic' },
  }
}

/** Builds two versions of the app: as it was at a commit, and as it is now. */
export async function buildTwoVersions(requestedCommit = findBaseCommit()): Promise<Comparison> {
  const [commit, title] = git('log', '-1', '--format=%H%n%h "%s"', requestedCommit, '--')?.split('\n') ?? []
  if (!commit || !title) exitWithError(`There is no commit ${requestedCommit}`)

  if (process.stderr.isTTY) console.error(`Comparing the working tree with ${title} …`)
  const target = createTemporaryFolder()
  const before = join(target, 'before')
  git('clone', '--quiet', '--shared', '--no-checkout', root, before)
  git('-C', before, 'checkout', '--quiet', commit)
  symlinkSync(join(root, 'node_modules'), join(before, 'node_modules'), 'junction')
  // both versions get the same simulated user and the same stand-in server, so that only the app itself can differ
  for (const folder of ['office', 'scripts/compare', 'src/testing']) {
    rmSync(join(before, folder), { recursive: true, force: true })
    cpSync(join(root, folder), join(before, folder), { recursive: true })
  }
  const versions = { [title]: [before, 'before.mjs'], 'The working tree': [root, 'now.mjs'] } as const
  for (const [version, [folder, file]] of Object.entries(versions)) {
    await bundleApp(folder, target, file).catch(({ message }) => {
      exitWithError(`${version} doesn't build: ${/^\[.*/m.exec(message) ?? message}`)
    })
  }
  return {
    headline: `What has changed since ${title}`,
    before: { file: join(target, 'before.mjs') },
    now: { file: join(target, 'now.mjs') },
  }
}

/** Starts a simulated phone with one version of the app. Returns its screens, and functions to do a step and to stop the phone. */
export async function startPhone({ file, server }: PhoneSetup) {
  const resourceLimits = { maxYoungGenerationSizeMb: 64 }
  const phone = new Worker(file, { execArgv: ['--no-warnings'], resourceLimits, workerData: { server } })
  const version = file.endsWith('now.mjs') ? 'is now' : 'was'
  phone.once('error', ({ message }) => exitWithError(`The app as it ${version} breaks down: ${message}`))
  const [screens] = (await once(phone, 'message')) as [Screen[]]
  async function doStep(step: Step): Promise<StepResult> {
    phone.postMessage(step)
    const [result] = await once(phone, 'message')
    return result
  }
  return { screens, doStep, end: () => phone.terminate() }
}
