// What scenarios know of the chapter studio's page.
import { expect } from 'vitest'
import type { Studio } from './studio'

/** A studio, or its page in a browser. */
type Shown = Pick<Studio, 'page'>

export const manuscript = ({ page }: Shown) => page.getByRole('textbox', { name: '正文', exact: true })
export const chapterRow = ({ page }: Shown, title: string) => page.getByRole('treeitem', { name: title, exact: true })

export function storedBody(studio: Studio, chapterId: string): string | undefined {
  return studio.query<{ content: string }>('SELECT content FROM chapters WHERE id = ?', chapterId)[0]?.content
}

/** Resolves when the open text is shown and takes the keyboard. */
export async function readyToWrite(studio: Shown): Promise<void> {
  await studio.page.locator('.manuscript[contenteditable="true"]:focus').waitFor()
}

/** Goes to a chapter by its address, in a window that is wide enough for the list. */
export async function openChapter(studio: Studio, chapterId: string, projectId = 'p1'): Promise<void> {
  await studio.page.setViewportSize({ width: 1440, height: 900 })
  await studio.page.evaluate(`location.hash = '#/projects/${projectId}/chapters/${chapterId}'`)
  await readyToWrite(studio)
}

export async function clickChapter(studio: Shown, title: string): Promise<void> {
  await chapterRow(studio, title).click()
  await readyToWrite(studio)
}

export async function typeAtEnd({ page }: Shown, text: string): Promise<void> {
  await page.keyboard.press('Control+End')
  await page.keyboard.type(text)
}

export async function expectText(studio: Shown, text: string): Promise<void> {
  await expect.poll(() => manuscript(studio).textContent()).toBe(text)
}

/** Resolves when the status line says that the host has confirmed everything. */
export async function untilSaved({ page }: Shown): Promise<void> {
  await page.locator('footer').getByText('已保存').waitFor()
}

/** 章节信息, 全本导出 and whatever else is needed once in a while. */
export async function chooseFromMore({ page }: Shown, entry: string): Promise<void> {
  await page.getByRole('button', { name: '更多', exact: true }).click()
  await page.locator('.n-dropdown-option').getByText(entry, { exact: true }).click()
}
