import { expect, test } from 'vitest'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { rowFor } from '@/forms/form-row'
import { openEditor, useDesk } from '@/testing/desk'

useDesk()

const families = Object.keys(import.meta.glob('./**/add.ts')).map(path => path.slice(2, -'/add.ts'.length))

test.each(families)('%s has a row for whatever must be filled', async folder => {
  const page = await openEditor(folder)
  if (!(page instanceof DocumentEditMixin)) return
  await page.init()
  const lost = [...page.nextChecks, ...page.saveChecks]
    .flatMap(([test, , field = test]) => (typeof field === 'string' ? [field] : []))
    .filter(field => !rowFor(page.headerRows, field) && !(page.form as Record<string, unknown>)[field])
  expect(lost).toEqual([])
  for (const { after } of page.headerRows) if (after) expect(rowFor(page.headerRows, after)).toBeDefined()
})
