import { $http, judgeBySuccessField, type RequestData, type ResponseEnvelope } from '@/common/http'
import { type Numeric, toNumber } from '@/common/number-format'
import { getEnumKey } from '@/common/voucher'
import { createTextRow, type FormRow, type RowOption } from '@/forms/form-row'
import { openDialog } from '@/platform/dialogs'
import { toastSuccess } from '@/platform/overlay'
import { parseJson } from '@/platform/storage'
import { type FormTab, RecordEdit, type RecordReply } from '@/records/record-edit'
import { SelectCategory } from '@/select-model'
import { type CategoryRecord, categorySwitches, ROOT_ID, ROOT_NAME } from './category-record'

type NumberLengths = Partial<Record<'no1' | 'no2' | 'no3' | 'no4', number>>

const createSwitchOptions = (onValue: unknown, offValue: unknown): RowOption[] => [
  { text: '禁用', value: offValue, isNo: true },
  { text: '启用', value: onValue },
]

const rootCategory = { id: ROOT_ID, name: ROOT_NAME, no: '', parentId: '', parentIds: '', hasChildren: false }

export class CategoryEdit extends RecordEdit<CategoryRecord> {
  protected readonly recordsPath = 'goods/goodsCategorys'
  /** The required length of category numbers on each of the four levels. `no1` is for the top level. */
  private categoryNo: NumberLengths = {}
  /** The required length of this category's number. */
  nolength: number | undefined

  get tabs(): readonly FormTab<CategoryEdit>[] {
    const { isNew, nolength } = this
    const rows: FormRow<CategoryEdit>[] = [
      createTextRow('类别编号', 'no', {
        must: true,
        maxLength: nolength,
        isEnabled: () => isNew,
        placeholder: `请输入类别编号${nolength ? `(限制${nolength}位)` : ''}`,
      }),
      createTextRow('类别名称', 'name', { must: true }),
      { label: '上级类别', field: 'parentName', must: true, openPicker: page => page.pickParentCategory() },
      ...categorySwitches.map(
        ({ label, field }): FormRow<CategoryEdit> => ({
          label,
          field,
          must: true,
          options: createSwitchOptions(true, false),
          getValue: ({ form }) => Boolean(form[field]),
        }),
      ),
      { label: '状态', field: 'state', must: true, options: createSwitchOptions('NORMAL', 'DISABLED') },
    ]
    return [{ text: '', sections: [{ title: isNew ? '添加类别' : '编辑类别', rows }] }]
  }
  override get valuesOutsideForm(): Record<string, unknown> {
    return { nolength: this.nolength }
  }

  protected fillForm({ formData, categoryNo }: RecordReply<CategoryRecord> & { categoryNo?: string }): void {
    this.categoryNo = parseJson<NumberLengths>(categoryNo) ?? {}
    this.form = this.isNew ? createTopLevelCategory() : convertLoadedCategory(formData ?? {})
    // the number of a stored category can't be changed, so its length doesn't matter
    if (this.isNew) this.nolength = this.categoryNo.no1
  }

  /** Lets the user choose the parent category, which also determines the required length of the number. */
  async pickParentCategory(): Promise<Partial<CategoryRecord> | undefined> {
    // Leave out this category and everything below it, because a category can't be its own ancestor.
    const parent = await openDialog(SelectCategory, { top: rootCategory, excludedId: this.selectId })
    if (!parent) return undefined

    this.nolength = this.getNumberLengthBelow(parent.level)
    return { parentId: parent.id, parentName: parent.name }
  }
  /** Returns the required length of numbers below a parent category. Top-level categories have level 0, the root has none. */
  private getNumberLengthBelow(parentLevel: number | undefined): number | undefined {
    const { no1, no2, no3, no4 } = this.categoryNo
    if (parentLevel === undefined) return no1
    return [no2, no3, no4][parentLevel] ?? this.nolength
  }

  protected override sendRecord(body: RequestData): Promise<ResponseEnvelope> {
    return judgeBySuccessField(this.isNew ? $http.post(this.requestPath, body) : $http.put(this.requestPath, body))
  }

  protected override async finishSuccessfulSave({ message }: ResponseEnvelope): Promise<void> {
    toastSuccess(message || '保存成功', 3000)
    this.closeAndDeleteDraft()
  }
}

/** Returns the defaults of a new category: it is at the top level, and all its switches are on. */
function createTopLevelCategory(): CategoryRecord {
  const switches = Object.fromEntries(categorySwitches.map(({ field }) => [field, true]))
  return { parentId: ROOT_ID, parentName: ROOT_NAME, state: 'NORMAL', ...switches }
}

/** Converts a loaded category for the form. The server sends fields such as `state` as an object with a key and a text. */
function convertLoadedCategory(record: CategoryRecord): CategoryRecord {
  const form: CategoryRecord = {}
  for (const [field, value] of Object.entries(record)) {
    const isEnum = value && typeof value === 'object' && 'key' in value
    form[field] = isEnum ? getEnumKey(value) : value
  }

  const isAtTopLevel = toNumber(form.parentId as Numeric) === 0
  if (isAtTopLevel) form.parentId = ROOT_ID
  form.parentName ||= ROOT_NAME
  return form
}
