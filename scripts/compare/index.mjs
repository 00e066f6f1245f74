// Shows what has changed for users since a commit: `npm run compare`. README.md explains the options and the output.
import { installPackages, root } from '../install.mjs'

installPackages()
const { runnerImport } = await import('vite')
const { module } = await runnerImport(`${root}/scripts/compare/walk.ts`)
await module.compare(...process.argv.slice(2))
process.exit()
