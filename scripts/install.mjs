import { spawnSync } from 'node:child_process'
import { statSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** Runs a command in the project's folder and shows what it says. True when it succeeded. */
export function run(command, args, env = {}) {
  // Windows starts npm and npx only through its shell, which takes one text: a user's folder there may have blanks in its name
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

const changedAt = file => statSync(`${root}/${file}`, { throwIfNoEntry: false })?.mtimeMs ?? 0

/** Installs the packages that the project names, unless they are there. */
export function installPackages() {
  if (changedAt('node_modules/.package-lock.json') >= changedAt('package-lock.json')) return
  console.log('Installing packages …')
  if (!run('npm', ['install', '--include=dev', '--no-audit', '--no-fund'])) process.exit(1)
}
