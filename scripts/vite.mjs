// Starts the app and the stand-in back office, or builds the app. Takes Vite's options: `npm start -- --port 8080 --host`.
import { installPackages } from './install.mjs'

installPackages()
await import('../node_modules/vite/bin/vite.js')
