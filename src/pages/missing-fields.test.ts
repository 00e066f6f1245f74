import { expect, test } from 'vitest'
import { READ_ONLY, SAVE, type VoucherHeader } from '@/common/voucher'
import type { Check } from '@/documents/editor/checks'
import { DocumentEditMixin } from '@/documents/editor/document-edit'
import { findRowForField } from '@/forms/form-row'
import { editorFolders, openEditor, useStandInServer } from '@/testing/desk'

useStandInServer()

/** Returns the header fields that must have a value. To find them, this runs the checks and notes which fields they read. */
function findRequiredFields(checks: readonly Check[]): string[] {
  const fields: string[] = []
  const header = new Proxy<VoucherHeader>({}, { get: (_, field) => void fields.push(String(field)) })
  for (const { isValid } of checks) isValid(header)
  return fields
}

test.each(editorFolders)('%s has a header row for each required field', async folder => {
  const page = await openEditor(folder)
  if (!(page instanceof DocumentEditMixin)) return
  await page.init()
  const lost = [...page.headerChecks, ...page.saveChecks]
    .flatMap(({ field }) => field ?? [])
    .filter(field => !findRowForField(page.headerRows, field) && !(page.form as Record<string, unknown>)[field])
  expect(lost).toEqual([])
  for (const { dependsOn } of page.headerRows)
    if (dependsOn) expect(findRowForField(page.headerRows, dependsOn)).toBeDefined()
})

test.each(editorFolders)(
  '%s: a missing required field leads back to the header, unless the document is approved',
  async folder => {
    const page = await openEditor(folder)
    if (!(page instanceof DocumentEditMixin)) return
    await page.init()
    // some documents can't load without their source document, which this test doesn't need
    page.loading = 'done'
    // otherwise an empty date would be replaced with today's
    page.defaultDateSetOn = ''
    const needed = findRequiredFields(page.headerChecks)
    const lines = [{ goodsItemId: '1053', name: '饼干', count: 1, price: 1, amount: 1, totalAmount: 1 }]
    for (const missing of needed) {
      page.restoreDraft({ ...Object.fromEntries(needed.map(field => [field, '1'])), [missing]: '' }, lines, false)
      expect(page.hasEntry, `${missing}: restored`).toBe(true)
      page.hasEntry = false
      await page.saveOrder(SAVE)
      expect(page.hasEntry, `${missing}: saved`).toBe(true)
    }
    // a draft without lines has nothing else to show
    page.hasEntry = false
    page.restoreDraft(Object.fromEntries(needed.map(field => [field, '1'])), [], false)
    expect(page.hasEntry).toBe(true)

    page.state = READ_ONLY
    Object.assign(page.form, Object.fromEntries(needed.map(field => [field, ''])))
    await page.goAdd()
    expect(page.hasEntry).toBe(false)
  },
)
