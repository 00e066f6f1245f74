import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import tabler from '@iconify-json/tabler/icons.json' with { type: 'json' }
import vue from '@vitejs/plugin-vue'
import type { Plugin as CssPlugin } from 'postcss'
import type { Plugin, PreviewServer, ViteDevServer } from 'vite'
import { defineConfig } from 'vitest/config'
import { createOffice, signIns } from './office/index.ts'
import { icons } from './src/common/icons.ts'

/** Serves the stand-in back office beside the app, at the default server address. */
function standInOffice(): Plugin {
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

/** The pictures of the app's own icons, out of the thousands of the icon set. */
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

/** Adds to Vite's list of licences those that it finds no file of: packages keep them elsewhere, or contain others' work. */
function moreLicenses(): Plugin {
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

/** Leaves a margin between flex items where a gap is asked for: before Chrome 84 and Safari 14.1 there is no gap. */
const flexGap: CssPlugin = {
  postcssPlugin: 'flex-gap',
  Once(root, { postcss }) {
    let margins = ''
    root.walkRules(rule => {
      const styles = new Map(rule.nodes.flatMap(node => (node.type === 'decl' ? [[node.prop, node.value]] : [])))
      const gap = styles.get('gap')?.split(' ')
      if (!gap || !styles.get('display')?.endsWith('flex')) return
      const margin = styles.get('flex-direction') === 'column' ? `margin-top: ${gap[0]}` : `margin-left: ${gap.pop()}`
      margins += `${rule.selectors.map(selector => `${selector} > * + *`)} { ${margin} }`
    })
    // "revert" came with the same Chrome, "scroll-margin" with the same Safari
    const fallback = `@supports not ((color: revert) and (scroll-margin-top: 0)) { ${margins} }`
    if (margins) root.prepend(postcss.parse(fallback, { from: root.source?.input.file }))
  },
}

export default defineConfig({
  base: './',
  plugins: [vue(), iconPictures(), moreLicenses(), standInOffice()],
  resolve: { alias: { '@': fileURLToPath(new URL('./src', import.meta.url)) } },
  css: { postcss: { plugins: [flexGap] } },
  build: {
    // scanners in the field seldom get a newer web view; tsconfig.json holds the code to the same year
    target: ['chrome80', 'safari14'],
    // whoever hands the app on hands these on, too; a folder that begins with a dot would be missing from the Android app
    license: { fileName: 'licenses.md' },
    chunkSizeWarningLimit: 1500,
    modulePreload: {
      // Safari before 17 does as well with a plain preload, and the sign-in stays small
      polyfill: false,
      // a file that imports no other would have no link, by which main.ts finds it when it has to be asked for anew
      resolveDependencies: (file, others, { hostType }) => (hostType === 'js' && !others.length ? [file] : others),
    },
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            // what the first screen needs is one file, however many other screens share parts of it
            { name: 'app', tags: ['$initial'], priority: 3 },
            // a slow link feels each file: what all lists and forms share is one, and what all documents' editors share another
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
    // a busy machine takes its time
    testTimeout: 30_000,
    expect: { poll: { timeout: 15_000 } },
    setupFiles: 'src/testing/patience.ts',
    // what a stand-in was told to answer, and what it has heard, ends with each test
    mockReset: true,
  },
})
