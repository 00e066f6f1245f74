import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import type { Connect, Plugin } from 'vite'
import { defineConfig } from 'vitest/config'
import { createOffice } from './office/index.ts'

/** Serves the stand-in back office beside the app, at the default server address. */
function standInOffice(): Plugin {
  const serve = (middlewares: Connect.Server) => {
    const office = createOffice()
    middlewares.use((req, res, next) => {
      if (req.url?.startsWith('/management/')) office.handle(req, res, next)
      else next()
    })
  }
  return {
    name: 'stand-in-office',
    configureServer: server => serve(server.middlewares),
    configurePreviewServer: server => serve(server.middlewares),
  }
}

export default defineConfig({
  base: './',
  plugins: [vue(), standInOffice()],
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  build: { target: 'es2022', chunkSizeWarningLimit: 1500 },
  test: { include: ['src/**/*.test.ts', 'office/**/*.test.ts'], environment: 'node' },
})
