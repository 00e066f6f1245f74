import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'

test('a category is created two levels down, edited, moved to another parent and deleted there', async ({ page }) => {
  await signIn(page)
  const steps = new DocumentSteps(page)
  const { button, sheet } = steps
  const card = (name: string) => page.getByRole('article').filter({ hasText: name })
  const levels = page.getByRole('navigation', { name: '类别层级' })
  const number = page.getByLabel('类别编号')
  /** Opens the categories of a path in the picker and chooses the last one. */
  async function chooseParent(...path: string[]) {
    await page.locator('[data-field=parentName] button').click()
    const tree = sheet('选择商品分类')
    for (const name of path.slice(0, -1)) await tree.getByRole('button', { name }).click()
    await tree.getByRole('radio', { name: path.at(-1) }).check()
    // a category can't be its own parent
    await expect(tree.getByRole('radio', { name: '海苔' })).toHaveCount(0)
    await tree.getByRole('button', { name: '确定' }).click()
  }

  await button('类别管理').click()
  await button('食品').click()
  await button('休闲零食').click()
  await expect(levels).toHaveText('全部类别食品休闲零食')
  await expect(card('饼干')).toContainText('上级类别：食品/休闲零食')

  await button('新建类别').click()
  await chooseParent('食品', '休闲零食')
  await expect(number).toHaveAttribute('placeholder', '请输入类别编号(限制6位)')
  await number.fill('1111')
  await page.getByLabel('类别名称').fill('海苔')
  await button('保存信息').click()
  await expect(page.getByText('类别编号必须为6位')).toBeVisible()
  await number.fill('1111990')
  await expect(number).toHaveValue('111199')
  await button('保存信息').dblclick()
  await expect(card('海苔（111199）')).toHaveCount(1)

  await card('海苔').getByRole('button', { name: '编辑' }).click()
  await page.getByLabel('类别名称').fill('海苔紫菜')
  await page.getByRole('radiogroup', { name: '启用积分' }).getByRole('radio', { name: '禁用' }).click()
  await chooseParent('食品', '休闲零食', '饼干')
  await chooseParent('生鲜', '蔬菜')
  await button('保存信息').click()
  await expect(card('饼干')).toBeVisible()
  await expect(card('海苔')).toHaveCount(0)

  await levels.getByRole('button', { name: '全部类别' }).click()
  await button('生鲜').click()
  await button('蔬菜').click()
  await expect(card('海苔紫菜')).toContainText('上级类别：生鲜/蔬菜')
  await expect(card('海苔紫菜').getByText('启用积分').getByRole('img')).toHaveAccessibleName('禁用')
  await card('海苔紫菜').getByRole('button', { name: '删除' }).click()
  await steps.confirm()
  await expect(page.getByText('删除成功')).toBeVisible()
  await expect(card('海苔紫菜')).toHaveCount(0)
  await expect(levels).toHaveText('全部类别生鲜蔬菜')

  await levels.getByRole('button', { name: '全部类别' }).click()
  await card('生鲜').getByRole('button', { name: '编辑' }).click()
  await page.locator('[data-field=parentName] button').click()
  await expect(sheet('选择商品分类').getByRole('radio', { name: '食品' })).toBeVisible()
  await expect(sheet('选择商品分类').getByRole('radio', { name: '生鲜' })).toHaveCount(0)
})
