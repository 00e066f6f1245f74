import { expect, test } from 'vitest'
import { type List, makeList } from '@/documents/list/document-list'
import { currentOwner, listDraft } from '@/forms/drafts'
import { titles } from '@/routes'
import { openScreen, useDesk } from '@/testing/desk'
import { useKeptTexts } from '@/testing/kept-texts'

useDesk()
useKeptTexts()

const lists = import.meta.glob<{ default: List }>('./**/index.ts')

test('what is left unsaved in any editor is offered again by a list', { timeout: 180_000 }, async () => {
  // the list of categories draws itself
  const editors = [...titles.keys()].filter(path => /(?<!\/category)\/add$/.test(path))
  const draft = { documentId: '', no: '', at: '', unconfirmed: false, owner: currentOwner() }
  for (const path of editors) await listDraft({ ...draft, id: path, path })
  const offered = new Set<string>()
  for (const path of titles.keys()) {
    const list = await lists[`${path.replace('/pages', '.')}.ts`]?.()
    for (const { id } of list ? makeList(list.default, openScreen(path)).drafts : []) offered.add(id)
  }
  expect(editors.filter(path => !offered.has(path))).toEqual([])
})
