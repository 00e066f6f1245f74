import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { DocumentSteps } from './document'
import { expect, signIn, test } from './office'
import { HOME, installApp, SERVER } from './phone'

let folder: string

test.use({ baseURL: HOME })

test.beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'phone-'))
  process.env.VITE_SERVER_ADDRESS = `${SERVER}/management/`
  const root = fileURLToPath(new URL('..', import.meta.url))
  await build({ root, logLevel: 'warn', build: { outDir: folder, emptyOutDir: true } })
  delete process.env.VITE_SERVER_ADDRESS
})
test.afterAll(() => rmSync(folder, { recursive: true }))

test("an installed app stores passwords in the phone's protected storage, sends a photo and reacts to the back key", async ({
  page,
  request,
}) => {
  const photo = Buffer.alloc(3000, 0xff)
  const phone = await installApp(page, request, { folder, photo, office: test.info().project.use.baseURL! })
  await signIn(page)
  expect([...phone.secrets.values()]).toEqual(['123456', '123456'])
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain('123456')

  await page.reload()
  await expect(page.getByLabel('请输入用户账号')).toHaveValue('lin')
  await expect(page.getByLabel('请输入用户密码')).toHaveValue('123456')
  await signIn(page)
  const document = new DocumentSteps(page)
  await document.create('其他入库')
  await page.getByText('选择附件').click()
  await document.button('上传附件').click()
  await expect(document.sheet('附件列表')).toContainText(/IMG_\d{14}\.jpeg2\.93KB/)
  await document.button('上传附件').click()
  const files = document.sheet('附件列表').getByRole('listitem')
  await expect(files).toHaveCount(2)
  await files.last().getByRole('button').click()
  await document.confirm()
  await expect(files).toHaveCount(1)

  await phone.sendEvent('App.backButton')
  await expect(page.getByText('1条附件')).toBeVisible()
})
