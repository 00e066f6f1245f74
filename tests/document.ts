import { expect, type Page } from '@playwright/test'

/** The steps that every document's road through the app is made of. */
export class DocumentSteps {
  constructor(readonly page: Page) {}

  button = (name: string | RegExp) => this.page.getByRole('button', { name, exact: typeof name === 'string' })
  /** A text on the screen on top: those beneath are hidden. It is also there beneath a dialog, where nothing has a role. */
  text = (text: string | RegExp) => this.page.getByText(text).filter({ visible: true }).first()
  /** The sheet on top: a picker, a popup, a dialog. */
  sheet = (title: string | RegExp) => this.page.getByRole('dialog', { name: title })

  /** From the menu to a new document of a function. */
  async create(menuItem: string): Promise<void> {
    await this.page.getByRole('button', { name: menuItem, exact: true }).last().click()
    await this.page.getByRole('button', { name: '新建单据' }).click()
    await expect(this.page.getByText('（未审核）')).toBeVisible()
  }

  /** Chooses a header row's value in its picker; `sure` confirms the question that follows. */
  async pick(row: string, sheetTitle: string, value: string | RegExp, sure = false): Promise<void> {
    await this.page.getByText(`点击选择${row}`).click()
    await this.sheet(sheetTitle).getByText(value).first().click()
    if (sure) await this.confirm()
  }

  /** Begins the plainest document, goods taken in from elsewhere, up to where they are entered. */
  async stockIn(warehouse = '门店仓', sure = false): Promise<void> {
    await this.create('其他入库')
    await this.pick('入库机构', '选择组织机构', '人民路店')
    await this.pick('入库仓库', '选择仓库', warehouse, sure)
    await this.pick('经手人', '选择经手人', '陈文静')
    await this.button(/下一步/).click()
  }

  async confirm(): Promise<void> {
    await this.page.getByRole('alertdialog').getByRole('button', { name: '确定' }).click()
  }

  /** Types a code as a hand-held scanner does: the focus is where it must be, and Enter ends the code. */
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

  /** Takes the first batch that the goods in the popup lies in. */
  async batch(popup: string): Promise<void> {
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

  async audit(): Promise<void> {
    await this.button('审核单据').click()
    await this.confirm()
    await expect(this.text('保存单据')).toBeHidden()
  }

  /**
   * Presses the phone's back key when nothing holds it up, as a user does who looks at what he has. The step ends when
   * what it leads to is there and takes taps.
   */
  back = async (): Promise<void> => {
    await expect(this.page.locator('.mask, .shield.up')).toHaveCount(0)
    const change = await this.page.evaluateHandle(watchChange)
    await this.page.goBack()
    await change.evaluate(({ done }) => done)
  }

  /** From the goods of an approved document back to its list, and into it again. */
  async reopen(): Promise<void> {
    await this.back()
    await this.back()
    await this.page.getByRole('button', { name: '查看' }).first().click()
    await this.button(/单据明细$/).click()
    await expect(this.button('保存单据')).toBeHidden()
  }
}

/** In the page: tells when something else has come on top. The app holds the taps back for that moment. */
function watchChange(): { done: Promise<void> } {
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
