import { expect, type Page } from '@playwright/test'

/** Steps that the tests of all documents share, such as scanning a product and saving. */
export class DocumentSteps {
  constructor(readonly page: Page) {}

  button = (name: string | RegExp) => this.page.getByRole('button', { name, exact: typeof name === 'string' })
  /** Finds a visible text, even under a dialog. `button` finds nothing there, because a dialog hides the buttons from screen readers. */
  text = (text: string | RegExp) => this.page.getByText(text).filter({ visible: true }).first()
  /** Finds an open dialog, such as a picker or popup, by its title. */
  sheet = (title: string | RegExp) => this.page.getByRole('dialog', { name: title })

  /** Opens a feature from the menu and creates a document. */
  async create(menuItem: string): Promise<void> {
    await this.page.getByRole('button', { name: menuItem, exact: true }).last().click()
    await this.page.getByRole('button', { name: '新建单据' }).click()
    await expect(this.page.getByText('（未审核）')).toBeVisible()
  }

  /** Opens the picker of a header row and chooses a value. With `shouldConfirm`, also confirms the question that follows. */
  async pick(row: string, sheetTitle: string, value: string | RegExp, shouldConfirm = false): Promise<void> {
    await this.page.getByText(`点击选择${row}`).click()
    await this.sheet(sheetTitle).getByText(value).first().click()
    if (shouldConfirm) await this.confirm()
  }

  /** Creates a document of the simplest type, 其他入库 (other stock-in), fills in its header, and continues to its lines. */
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

  /** Taps keys on the app's keypad in the open popup. */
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
    await expect(this.page.getByText('保存成功', { exact: true })).toBeVisible()
  }

  async approve(): Promise<void> {
    await this.button('审核单据').click()
    await this.confirm()
    await expect(this.text('保存单据')).toBeHidden()
  }

  /** Waits until the app accepts taps, presses the phone's back key, and waits until the screen or dialog below accepts taps. */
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

/**
 * Runs in the page. `done` resolves when another screen or dialog has come to the top and accepts taps. Until then, the app blocks taps
 * with its shield.
 */
function watchForNewScreen(): { done: Promise<void> } {
  const shield = document.querySelector('.shield')!
  let wasBlocked = false
  const done = new Promise<void>(resolve => {
    const check = () => {
      const isBlocked = shield.matches('.up') || !!document.querySelector('.mask')
      if (wasBlocked && !isBlocked) resolve()
      wasBlocked ||= isBlocked
    }
    new MutationObserver(check).observe(shield, { attributeFilter: ['class'] })
  })
  return { done }
}
