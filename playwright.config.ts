import { defineConfig } from '@playwright/test'
import { findBrowser } from './scripts/browser.mjs'

// The built app (`npm run build` first), served with the stand-in back office. By its number: where "localhost" has no IPv6
// address, asking for one can take seconds.
const address = `http://127.0.0.1:${process.env.TEST_PORT ?? 4180}`

export default defineConfig({
  testDir: 'tests',
  outputDir: `test-results/${new URL(address).port}`,
  fullyParallel: true,
  // a test waits for its browser half of the time
  workers: '75%',
  forbidOnly: !!process.env.CI,
  retries: process.env.CI ? 1 : 0,
  // a slow or busy machine takes its time
  timeout: 120_000,
  expect: { timeout: 20_000 },
  use: {
    baseURL: address,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    locale: 'zh-CN',
    launchOptions: { executablePath: findBrowser() },
    contextOptions: { reducedMotion: 'reduce' },
    // recording every test would double its work: a failure leaves a picture and what stood on the page
    screenshot: 'only-on-failure',
    trace: 'on-first-retry',
  },
  webServer: {
    command: `npx vite preview --bypass-lock --strictPort --host 127.0.0.1 --port ${new URL(address).port} --outDir "${process.env.TEST_DIST ?? 'dist'}"`,
    url: address,
    // one that is there already may serve another build
    reuseExistingServer: false,
  },
})
