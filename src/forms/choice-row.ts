import { chooseOption, type Option } from '@/select-model'
import type { FormRow } from './form-row'

type Fields = Record<string, unknown>

interface ChoiceRowOptions<Page> extends Partial<FormRow<Page>> {
  /** Title of the picker; the row's label by default. */
  title?: string
  isOptionDisabled?: (page: Page, option: Option) => boolean
  /**
   * Returns the fields to change after a choice, or undefined if the user cancels a question. By default, only the row's two fields change.
   */
  handleChoice?: (page: Page, option: Option) => Fields | undefined | Promise<Fields | undefined>
}

/** Returns the property that contains the options' texts. Records have an id and a name, other options a key and a text. */
const getLabelProperty = (options: readonly Option[] | undefined) =>
  options?.some(({ text }) => text) ? 'text' : 'name'

/** Creates a row in which the user chooses an option. The form stores its key and text, or the id and name of a record. */
export function createChoiceRow<Page extends { form: object }>(
  label: string,
  [idField, textField]: readonly [idField: string, textField: string],
  getOptions: (page: Page) => readonly Option[] | undefined,
  { title = label, isOptionDisabled = () => false, handleChoice, ...properties }: ChoiceRowOptions<Page> = {},
): FormRow<Page> {
  return {
    label,
    field: textField,
    idField,
    /** Returns the fields of the form to change, or undefined if the user cancels. */
    async openPicker(page) {
      const options = getOptions(page)
      const option = await chooseOption({
        title,
        valueList: options,
        labelProp: getLabelProperty(options),
        chosen: (page.form as Fields)[textField],
        isOptionDisabled: option => isOptionDisabled(page, option),
      })
      if (!option) return undefined
      if (handleChoice) return handleChoice(page, option)
      return { [idField]: option.key ?? option.id, [textField]: option.text ?? option.name }
    },
    ...properties,
  }
}
