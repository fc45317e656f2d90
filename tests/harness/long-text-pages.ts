import { aChapter } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { button } from './home'

export const chaptersOf = (texts: readonly string[]) =>
  texts.map((text, at) => aChapter({ id: `c${at + 1}`, title: `第${at + 1}章`, content: `<p>${text}</p>` }))

export const dock = (page: Page) => page.getByRole('region', { name: 'AI 任务' })
export const extractionDialog = (page: Page) => page.getByRole('dialog', { name: /^从正文提取/ })
export const taskPanel = (page: Page) =>
  page.getByRole('dialog').filter({ has: page.getByRole('progressbar', { name: '任务进度' }) })
export const taskShows = (page: Page, text: string) =>
  taskPanel(page).getByText(text, { exact: true }).first().waitFor()
export const pressInTask = (page: Page, name: string) =>
  taskPanel(page).getByRole('button', { name, exact: true }).click()

/** From the asset panel that is open. */
export async function openExtraction(page: Page, mode: string): Promise<void> {
  await button(page, '从正文提取').click()
  await extractionDialog(page).getByText(mode, { exact: true }).click()
}

export async function closeExtraction(page: Page, name: string): Promise<void> {
  await extractionDialog(page).getByRole('button', { name, exact: true }).first().click()
  await extractionDialog(page).waitFor({ state: 'hidden' })
}

export async function extractAll(page: Page): Promise<void> {
  await openExtraction(page, '全文提取')
  await closeExtraction(page, '开始提取')
}

export async function closeTask(page: Page): Promise<void> {
  await taskPanel(page).getByLabel('关闭', { exact: true }).click()
  await taskPanel(page).waitFor({ state: 'hidden' })
}

export async function openFromDock(page: Page, title: string): Promise<void> {
  await dock(page).waitFor()
  const folded = dock(page).getByRole('button', { expanded: false })
  if (await folded.count()) await folded.click()
  await dock(page).getByText(title).click()
}
