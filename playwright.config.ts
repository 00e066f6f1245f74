import { defineConfig } from '@playwright/test'
import { findBrowser } from './scripts/browser.mjs'

// The tests use the built app, so run `npm run build` first. The app and the stand-in server have the same address. It contains the IP
// address because a machine without an IPv6 address for "localhost" can take seconds to look up that name.
const address = `http://127.0.0.1:${process.env.TEST_PORT ?? 4180}`

export default defineConfig({
  testDir: 'tests',
  outputDir: `test-results/${new URL(address).port}`,
  fullyParallel: true,
  // more than Playwright's default of 50 %, because tests wait for their browser half of the time
  workers: '75%',
  forbidOnly: !!process.env.CI,
  retries: process.env.CI ? 1 : 0,
  // long enough for a slow or busy machine
  timeout: 120_000,
  expect: { timeout: 20_000 },
  use: {
    baseURL: address,
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    locale: 'zh-CN',
    launchOptions: { executablePath: findBrowser() },
    contextOptions: { reducedMotion: 'reduce' },
    // Recording a trace of each test would double the work. A failed test leaves a screenshot and a text snapshot of the page.
    screenshot: 'only-on-failure',
    trace: 'on-first-retry',
  },
  webServer: {
    command: `npx vite preview --bypass-lock --strictPort --host 127.0.0.1 --port ${new URL(address).port} --outDir "${process.env.TEST_DIST ?? 'dist'}"`,
    url: address,
    // a server that is already running may serve another build
    reuseExistingServer: false,
  },
})
