import { expect, type Page } from '@playwright/test'

/** The steps that the tests of all documents share. */
export class DocumentSteps {
  constructor(readonly page: Page) {}

  button = (name: string | RegExp) => this.page.getByRole('button', { name, exact: typeof name === 'string' })
  /** Finds a text on the topmost screen, even while a dialog covers it. Elements under a dialog can't be found by their role. */
  text = (text: string | RegExp) => this.page.getByText(text).filter({ visible: true }).first()
  /** Finds an open picker, popup or dialog by its title. */
  sheet = (title: string | RegExp) => this.page.getByRole('dialog', { name: title })

  /** Opens a feature from the menu and creates a document. */
  async create(menuItem: string): Promise<void> {
    await this.page.getByRole('button', { name: menuItem, exact: true }).last().click()
    await this.page.getByRole('button', { name: '新建单据' }).click()
    await expect(this.page.getByText('（未审核）')).toBeVisible()
  }

  /** Chooses a header row's value in its picker. Can also confirm the question that follows. */
  async pick(row: string, sheetTitle: string, value: string | RegExp, shouldConfirm = false): Promise<void> {
    await this.page.getByText(`点击选择${row}`).click()
    await this.sheet(sheetTitle).getByText(value).first().click()
    if (shouldConfirm) await this.confirm()
  }

  /** Creates a document of the simplest type, 其他入库 (other stock-in), fills in its header and continues to its lines. */
  async createStockIn(warehouse = '门店仓', shouldConfirm = false): Promise<void> {
    await this.create('其他入库')
    await this.pick('入库机构', '选择组织机构', '人民路店')
    await this.pick('入库仓库', '选择仓库', warehouse, shouldConfirm)
    await this.pick('经手人', '选择经手人', '陈文静')
    await this.button(/下一步/).click()
  }

  async confirm(): Promise<void> {
    await this.page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
  }

  /** Types a code and Enter as a hand-held scanner does. The scan field must already have the focus. */
  async scan(code: string): Promise<void> {
    await expect(this.page.getByLabel('扫描商品条码')).toBeFocused()
    await this.page.keyboard.type(code)
    await this.page.keyboard.press('Enter')
  }

  /** Types on the keypad of the open popup. */
  async type(text: string): Promise<void> {
    for (const key of text) await this.button(key).last().click()
  }
  enter = () => this.button('确认').last().click()

  /** Chooses the first batch of the product in the popup. */
  async chooseBatch(popup: string): Promise<void> {
    await this.sheet(popup).getByText('点击选择批次').click()
    await this.sheet('选择批次')
      .getByText(/批次号/)
      .first()
      .click()
  }

  async save(): Promise<void> {
    await this.button('保存单据').click()
    await expect(this.page.getByText('保存成功')).toBeVisible()
  }

  async approve(): Promise<void> {
    await this.button('审核单据').click()
    await this.confirm()
    await expect(this.text('保存单据')).toBeHidden()
  }

  /**
   * Presses the phone's back key, once the app accepts taps. Then waits until the next screen is there and accepts taps, too.
   */
  back = async (): Promise<void> => {
    await expect(this.page.locator('.mask, .shield.up')).toHaveCount(0)
    const change = await this.page.evaluateHandle(watchForNewScreen)
    await this.page.goBack()
    await change.evaluate(({ done }) => done)
  }

  /** Returns from the lines of an approved document to the list, and opens the document again. */
  async reopen(): Promise<void> {
    await this.back()
    await this.back()
    await this.page.getByRole('button', { name: '查看' }).first().click()
    await this.button(/单据明细$/).click()
    await expect(this.button('保存单据')).toBeHidden()
  }
}

/** Runs in the page. `done` resolves once another screen or dialog is on top. While that changes, the app blocks taps with its shield. */
function watchForNewScreen(): { done: Promise<void> } {
  const shield = document.querySelector('.shield')!
  let held = false
  const done = new Promise<void>(resolve => {
    const look = () => {
      const holds = shield.matches('.up') || !!document.querySelector('.mask')
      if (held && !holds) resolve()
      held ||= holds
    }
    new MutationObserver(look).observe(shield, { attributeFilter: ['class'] })
  })
  return { done }
}
