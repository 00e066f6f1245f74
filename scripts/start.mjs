// Starts the app and the stand-in back office. Takes Vite's options: `npm start -- --port 8080 --host`.
import { installPackages, run } from './install.mjs'

installPackages()
process.exitCode = run('npx', ['vite', ...process.argv.slice(2)]) ? 0 : 1
