// What an author does with whole projects as files.
import { button } from './home'
import { APP_STORE } from './interface'
import type { Studio } from './studio'

export async function openSettings({ page }: Studio, projectId = 'p1'): Promise<void> {
  await page.evaluate(`${APP_STORE}.openProject('${projectId}')`)
  await page.getByRole('navigation', { name: '项目面板' }).getByRole('button', { name: '项目设置' }).click()
}

/** Waits for a notice that was not there before `action`. */
export async function expectNotice({ page }: Studio, text: string, action: () => Promise<unknown>): Promise<void> {
  await page.evaluate(`document.querySelectorAll('.n-message').forEach((notice) => notice.classList.add('seen'))`)
  await action()
  await page.locator('.n-message:not(.seen)').filter({ hasText: text }).waitFor()
}

export async function saveAs(studio: Studio, buttonName: string, file: string): Promise<void> {
  await button(studio.page, buttonName).click()
  await studio.choosePath(file)
}

export const exportArchive = (studio: Studio, file: string) =>
  expectNotice(studio, '项目归档包已导出', () => saveAs(studio, '导出项目归档', file))

export async function pickArchive(studio: Studio, file: string): Promise<void> {
  await studio.page.evaluate(`${APP_STORE}.showView('projects')`)
  await studio.chooseFiles([file], () => button(studio.page, '导入').click())
}

export async function startImport(studio: Studio): Promise<void> {
  await expectNotice(studio, '项目归档包已导入', () => button(studio.page, '开始导入').click())
  await studio.page.getByRole('main', { name: '作品概览' }).waitFor()
}
