// What an author does on the home page, for every scenario that starts there.
import type { Page } from 'playwright-core'
import type { TEST_ACCOUNT } from './studio'

export const button = (page: Pick<Page, 'getByRole'>, name: string) => page.getByRole('button', { name, exact: true })
export const field = (page: Pick<Page, 'getByRole'>, name: string) => page.getByRole('textbox', { name, exact: true })
export const shown = (page: Page, text: string) => page.getByText(text, { exact: true }).first().waitFor()

export async function signInAtGate(page: Page, { username, password }: typeof TEST_ACCOUNT): Promise<void> {
  await field(page, '账号').fill(username)
  await field(page, '密码').fill(password)
  await button(page, '登录').click()
}

/** Until the works are shown, also where the cloud first asks about a new name. */
export async function enterAtGate(page: Page, account: typeof TEST_ACCOUNT): Promise<void> {
  await signInAtGate(page, account)
  const question = page.getByText('再按一次登录就新建')
  const works = page.getByText('我的作品')
  await works.or(question).first().waitFor()
  if (!(await works.isVisible())) await button(page, '登录').click()
  await works.waitFor()
}

/** From the wizard's first step to the third. */
export async function passGenre(page: Page): Promise<void> {
  await button(page, '下一步').click()
  await page.getByRole('radio', { name: '悬疑' }).check()
  await button(page, '下一步').click()
}

/** Leaves the wizard at its last step, where the way to open the work is chosen. */
export async function fillWizard(page: Page, title: string, premise = ''): Promise<void> {
  await button(page, '新建作品').click()
  await page.getByRole('textbox', { name: '作品名称' }).fill(title)
  await passGenre(page)
  await page.getByRole('textbox', { name: '故事前提' }).fill(premise)
  await button(page, '下一步').click()
}

export async function createBlankProject(page: Page, title: string, premise = ''): Promise<void> {
  await fillWizard(page, title, premise)
  await page.getByRole('radio', { name: '空白项目' }).check()
  await button(page, '创建项目').click()
}

export async function createBlankDrama(page: Page, title: string): Promise<void> {
  await button(page, '新建作品').click()
  await page.getByRole('textbox', { name: '作品名称' }).fill(title)
  await page.getByRole('radio', { name: '微短剧剧本' }).check()
  await passGenre(page)
  await button(page, '下一步').click()
  await page.getByRole('radio', { name: '空白项目' }).check()
  await button(page, '创建项目').click()
}

/** Picks an option in the drop-down of a named setting. */
export async function chooseSetting(page: Page, setting: string, option: string): Promise<void> {
  await page.getByRole('group', { name: setting, exact: true }).locator('.n-select').click()
  const menu = page.locator('.n-select-menu:visible')
  await menu.getByText(option).click()
  await menu.waitFor({ state: 'hidden' })
}
