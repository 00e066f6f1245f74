import { defineConfig } from '@playwright/test'
import { findBrowser } from './scripts/browser.mjs'

// The built app (`npm run build` first), served with the stand-in back office.
const address = `http://localhost:${process.env.TEST_PORT ?? 4180}`

export default defineConfig({
  testDir: 'tests',
  outputDir: `test-results/${new URL(address).port}`,
  fullyParallel: true,
  forbidOnly: !!process.env.CI,
  retries: process.env.CI ? 1 : 0,
  timeout: 30_000,
  use: {
    baseURL: address,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    locale: 'zh-CN',
    launchOptions: { executablePath: findBrowser() },
    trace: 'retain-on-failure',
  },
  webServer: {
    command: `npx vite preview --bypass-lock --strictPort --port ${new URL(address).port} --outDir ${process.env.TEST_DIST ?? 'dist'}`,
    url: address,
    reuseExistingServer: !process.env.CI,
  },
})
