// Starts the app together with the stand-in server, or builds the app. Accepts Vite's options: `npm start -- --port 8080 --host`.
import { installPackages } from './install.mjs'

installPackages()
await import('../node_modules/vite/bin/vite.js')
