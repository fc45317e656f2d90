// The project search in a real window, through books whose bodies are not in memory.
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import type { Page } from 'playwright-core'
import { APP_STORE } from '../harness/interface'
import { withStudio } from '../harness/studio'
import type { Figure } from './table'
import { sideBySide } from './timing'

const ROUNDS = 5

/** Books of 500 and of 250 chapters. */
function twoBooks() {
  const library = createLargeWorkspace({ books: 2, chaptersPerBook: 500 })
  const book = library.workspaces['book-1']!
  const chapters = book.chapters.slice(0, 250)
  const chapterVersions = book.chapterVersions.filter(({ chapterId }) => chapters.some(({ id }) => id === chapterId))
  return { ...library, workspaces: { ...library.workspaces, 'book-1': { ...book, chapters, chapterVersions } } }
}

/** From Enter until every chapter has been searched. */
function search(page: Page, word: string): Promise<number> {
  return page.evaluate<number>(`(async () => {
    const box = document.querySelector('[aria-label=搜索项目内容]')
    const start = performance.now()
    box.value = '${word}'
    box.dispatchEvent(new Event('input'))
    await Promise.resolve()
    box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
    do await new Promise(requestAnimationFrame)
    while (!document.querySelector('[aria-busy=false] h2')?.textContent.includes('${word}'))
    return performance.now() - start
  })()`)
}

/** Leaving the workbench makes it forget the texts that it has read. */
async function firstSearch(page: Page, projectId: string): Promise<number> {
  await page.evaluate(`${APP_STORE}.backToProjects()`)
  await page.getByRole('article').first().waitFor()
  await page.evaluate(`${APP_STORE}.openProject('${projectId}'); ${APP_STORE}.setPanel('workflow')`)
  await page.getByRole('region', { name: '创作计划' }).waitFor()
  return search(page, '鲛珠')
}

export function measureSearch(): Promise<Figure[]> {
  return withStudio({ workspace: twoBooks() }, async ({ page }) => {
    await page.setViewportSize({ width: 1440, height: 900 })
    const first = await sideBySide(ROUNDS, {
      measured: () => firstSearch(page, 'book-0'),
      reference: () => firstSearch(page, 'book-1'),
    })
    await firstSearch(page, 'book-0')
    await page.evaluate(`{
      const store = ${APP_STORE}, read = store.peekChapterBody
      globalThis.bodyReads = 0
      store.peekChapterBody = (...asked) => (bodyReads++, read(...asked))
    }`)
    const second = await search(page, '账本')
    return [
      { name: 'first search through 500 chapters', ...first, against: 'through 250', atMost: 2.5 },
      { name: 'a second query, with a hit in every chapter', value: second },
      { name: '  bodies that it reads', value: await page.evaluate<number>('bodyReads'), unit: 'reads', atMost: 0 },
    ]
  })
}
