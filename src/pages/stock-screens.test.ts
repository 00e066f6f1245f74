import { expect, test } from 'vitest'
import type { ListDefinition } from '@/documents/list/document-list'
import { editorFolders, useStandInServer } from '@/testing/desk'
import { describeEditor, describeList, TABLE_NOTES } from '@/testing/screen-texts'

const desk = useStandInServer()

const INTRODUCTION = `What the screens for purchases and stock show, and what they send.

${TABLE_NOTES}`

const HOW_TO_UPDATE = `The texts on these screens have changed. If the new ones are right, update the table:
npx vitest run src/pages/stock-screens.test.ts -u`

test('the screens for purchases and stock show the texts in stock-screens.txt', async () => {
  const lists = import.meta.glob<ListDefinition>(['./pagesStock/*/index.ts', './stockManagament/*/index.ts'], {
    import: 'default',
  })
  const table: string[] = []
  for (const [path, loadList] of Object.entries(lists)) {
    const folder = path.slice('./'.length, -'/index.ts'.length)
    table.push('', folder, ...(await describeList(desk, folder, await loadList())))
    if (editorFolders.includes(folder)) table.push(...(await describeEditor(folder)))
  }
  await expect([INTRODUCTION, ...table, ''].join('\n'), HOW_TO_UPDATE).toMatchFileSnapshot('stock-screens.txt')
}, 60_000)
