import { spawnSync } from 'node:child_process'
import { statSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Runs a command in the project's folder and shows its output. Returns whether the command succeeded. */
export function run(command, args, env = {}) {
  // Windows can only start npm and npx through its shell, which needs the whole command as one string. The arguments are quoted, because
  // paths can contain spaces.
  const shell = process.platform === 'win32'
  const line = [command, ...args.map(arg => `"${arg}"`)].join(' ')
  const { status } = spawnSync(shell ? line : command, shell ? [] : args, {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, ...env },
    shell,
  })
  return status === 0
}

const getModifiedTime = file => statSync(`${root}/${file}`, { throwIfNoEntry: false })?.mtimeMs ?? 0

/** Installs the project's packages, if they are missing or out of date. */
export function installPackages() {
  if (getModifiedTime('node_modules/.package-lock.json') >= getModifiedTime('package-lock.json')) return
  console.log('Installing packages …')
  if (!run('npm', ['install', '--include=dev', '--no-audit', '--no-fund'])) process.exit(1)
}
