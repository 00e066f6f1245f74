import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import tabler from '@iconify-json/tabler/icons.json' with { type: 'json' }
import vue from '@vitejs/plugin-vue'
import type { Plugin as CssPlugin } from 'postcss'
import type { Plugin, PreviewServer, ViteDevServer } from 'vite'
import { defineConfig } from 'vitest/config'
import { createOffice, signIns } from './office/index.ts'
import { icons } from './src/common/icons.ts'

/** Runs the stand-in server together with the app, at the address that the app uses by default. */
function standInServer(): Plugin {
  const serve = (server: ViteDevServer | PreviewServer) => {
    const office = createOffice()
    server.middlewares.use((req, res, next) => office.handle(req, res, next))
    const { printUrls } = server
    server.printUrls = () => {
      printUrls.call(server)
      const [{ merchantNo, username, password }] = signIns as [(typeof signIns)[0]]
      console.log(`  ➜  Sign in: merchant ${merchantNo}, user ${username}, password ${password}`)
      console.log('     (others are in office/README.md)')
    }
  }
  return {
    name: 'stand-in-office',
    configureServer: serve,
    configurePreviewServer: serve,
  }
}

/** Creates a module that contains only the icons that the app uses. The whole icon set has thousands. */
function iconPictures(): Plugin {
  const id = 'virtual:icon-pictures'
  const set: Record<string, { body: string } | undefined> = tabler.icons
  return {
    name: 'icon-pictures',
    resolveId: asked => (asked === id ? `\0${id}` : undefined),
    load(asked) {
      if (asked !== `\0${id}`) return undefined
      const pictures = Object.entries(icons).map(([name, picture]) => {
        const body = set[picture]?.body
        if (!body) throw new Error(`The icon set has no picture "${picture}" for ${name}`)
        return [name, body]
      })
      return `export const pictures = ${JSON.stringify(Object.fromEntries(pictures))}`
    },
  }
}

/** Adds licences that are missing from Vite's list: it doesn't find some packages' licence files, and some contain third-party code. */
function addMissingLicenses(): Plugin {
  const read = (file: string) => readFileSync(new URL(`./node_modules/${file}`, import.meta.url), 'utf8').trim()
  const mit = (author: string) => read('vue/LICENSE').replace(/Copyright.*/, `Copyright (c) ${author}`)
  return {
    name: 'more-licenses',
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        const list = bundle['licenses.md']
        if (list?.type !== 'asset') throw new Error('Vite has listed no licences')
        const texts = {
          '@capacitor-community/media (MIT)': mit('Nisala Kalupahana'),
          'jsbarcode (MIT)': read('jsbarcode/MIT-LICENSE.txt'),
          'Tabler Icons (MIT)': mit('Paweł Kuna'),
          'ZXing-C++, inside zxing-wasm (Apache-2.0)': read('typescript/LICENSE.txt'),
        }
        for (const [name, text] of Object.entries(texts)) list.source += `\n## ${name}\n\n${text}\n`
      },
    },
  }
}

/** Adds margins between flex items for browsers that don't support `gap` in flex containers: Chrome before 84 and Safari before 14.1. */
const flexGap: CssPlugin = {
  postcssPlugin: 'flex-gap',
  Once(root, { postcss }) {
    let margins = ''
    root.walkRules(rule => {
      const styles = new Map(rule.nodes.flatMap(node => (node.type === 'decl' ? [[node.prop, node.value]] : [])))
      const gap = styles.get('gap')?.split(' ')
      if (!gap || !styles.get('display')?.endsWith('flex')) return
      const isColumn = styles.get('flex-direction') === 'column'
      const margin = isColumn ? 'margin-top' : 'margin-left'
      const size = isColumn ? gap[0] : gap.at(-1)

      // Don't use `> * + *` here: Chrome 80 would then restyle the whole screen whenever a popup opens. `> :not(:first-child)` would
      // override margins that the children have themselves, such as `margin-left: auto`.
      const selectChildren = (child: string) => rule.selectors.map(selector => `${selector} > ${child}`)
      margins += `${selectChildren('*')} { ${margin}: ${size} }`
      margins += `${selectChildren(':first-child')} { ${margin}: 0 }`
    })
    // `@supports` can't detect `gap` in flex containers. So this tests for two other features that came with the same browser versions:
    // "revert" with Chrome 84, and "scroll-margin" with Safari 14.1.
    const fallback = `@supports not ((color: revert) and (scroll-margin-top: 0)) { ${margins} }`
    if (margins) root.prepend(postcss.parse(fallback, { from: root.source?.input.file }))
  },
}

export default defineConfig({
  base: './',
  // leaves out Vue's Options API, which nothing here uses, so that the sign-in is smaller
  plugins: [vue({ features: { optionsAPI: false } }), iconPictures(), addMissingLicenses(), standInServer()],
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  css: { postcss: { plugins: [flexGap] } },
  build: {
    // Hand-held scanners rarely get a newer web view. tsconfig.json limits the code to JavaScript of the same year.
    target: ['chrome80', 'safari14'],
    // Whoever distributes the app must include these licences. By default, Vite writes them to a folder that begins with a dot, and the
    // Android app wouldn't contain that folder.
    license: { fileName: 'licenses.md' },
    chunkSizeWarningLimit: 1500,
    modulePreload: {
      // Only Safari before 17 needs the polyfill, but a plain preload works there, too. Without the polyfill, the sign-in is smaller.
      polyfill: false,
      // Also creates preload links for files that import no others. With these links, main.ts finds files that it has to fetch again.
      resolveDependencies: (file, others, { hostType }) => (hostType === 'js' && !others.length ? [file] : others),
    },
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            // puts everything that the first screen needs into one file, even if many other screens use parts of it
            { name: 'app', tags: ['$initial'], priority: 3 },
            // Each additional file costs time on a slow connection. So one file contains the code that all lists and forms share, and
            // another one the code that all document editors share.
            { name: 'list', test: /src\/(lists|forms|select-model|documents\/list)\//, priority: 2 },
            { name: 'editor', test: /src\/documents\/(editor|goods|audit)\//, priority: 1 },
          ],
        },
      },
    },
  },
  test: {
    include: ['src/**/*.test.ts', 'office/**/*.test.ts'],
    environment: 'node',
    // long enough for a busy machine
    testTimeout: 30_000,
    expect: { poll: { timeout: 15_000, interval: 10 } },
    setupFiles: 'src/testing/setup.ts',
    mockReset: true,
  },
})
