/**
 * The settings of a build. Each can be given as an environment variable when the app is built, or in a file
 * `.env.local` beside package.json.
 */
export const settings = {
  /** VITE_SERVER_ADDRESS: the back-office server, ending in "/management/". Beside the app itself when not given. */
  serverAddress: import.meta.env.VITE_SERVER_ADDRESS || '/management/',
} as const
