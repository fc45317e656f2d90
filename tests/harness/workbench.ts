import type { Page } from 'playwright-core'
import { button } from './home'
import type { Studio } from './studio'

export const shows = (page: Page, text: string) => page.getByText(text).first().waitFor()
export const card = (page: Page, title: string) => page.getByRole('article', { name: title, exact: true })
export const choosePanel = (page: Page, panel: string) =>
  page.getByRole('navigation').getByRole('button', { name: panel }).click()

/** From the shelf or from another work. */
export async function openPanel({ page }: Studio, title: string, panel: string): Promise<void> {
  const work = page.getByRole('article', { name: title })
  await work.or(button(page, '返回我的作品')).first().waitFor()
  if (!(await work.isVisible())) await button(page, '返回我的作品').click()
  await work.getByText(title).first().click()
  await choosePanel(page, panel)
}

/** Presses a button of the dialog on show, and waits until that has gone: at its end it takes the keyboard back. */
export async function save(page: Page, name = '保存'): Promise<void> {
  await page.getByRole('dialog').getByRole('button', { name, exact: true }).click()
  // One that was answered before may still be on its way out.
  while (await page.getByRole('dialog').count()) await page.getByRole('dialog').first().waitFor({ state: 'hidden' })
}

/** 取消, once something was typed. */
export async function discard(page: Page): Promise<void> {
  await page.getByRole('dialog').getByRole('button', { name: '取消', exact: true }).click()
  await page
    .getByRole('dialog', { name: '放弃填写的内容？' })
    .getByRole('button', { name: '放弃', exact: true })
    .click()
  await page.getByRole('dialog').first().waitFor({ state: 'hidden' })
}

export async function pressOnCard(page: Page, title: string, name: string): Promise<void> {
  await card(page, title).hover()
  await card(page, title).getByRole('button', { name }).click()
}
