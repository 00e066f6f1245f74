import { open } from '@/platform/dialogs'
import { type Option, SelectCustomer } from '@/select-model'
import type { FormRow } from './form-row'

type Fields = Record<string, unknown>

interface More<Page> extends Partial<FormRow<Page>> {
  /** The picker's title, where it isn't the label. */
  title?: string
  /** Options that can't be chosen now. */
  refuses?: (page: Page, option: Option) => boolean
  /** What the choice changes, where that is more than its own two fields. */
  change?: (page: Page, option: Option) => Fields | undefined | Promise<Fields | undefined>
}

/**
 * A row whose value is one of a few options. The form keeps what the option is known by, and its text, which is shown: records
 * are known by their id and shown by their name, others by their key and text.
 */
export function choiceRow<Page extends { form: object }>(
  label: string,
  [known, shown]: readonly [known: string, shown: string],
  options: (page: Page) => readonly Option[] | undefined,
  { title = label, refuses = () => false, change, ...more }: More<Page> = {},
): FormRow<Page> {
  return {
    label,
    field: shown,
    known,
    async pick(page) {
      const valueList = options(page)
      const option = await open(SelectCustomer, {
        title,
        valueList,
        labelProp: valueList?.some(({ text }) => text) ? 'text' : 'name',
        chosen: (page.form as Fields)[shown],
        refuses: one => refuses(page, one),
      })
      if (!option || change) return option && change?.(page, option)
      return { [known]: option.key ?? option.id, [shown]: option.text ?? option.name }
    },
    ...more,
  }
}
