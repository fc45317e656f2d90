// The author's hands: what all steps share.
import { APP_STORE } from '../harness/interface'
import type { Studio } from '../harness/studio'
import { type Ledger, placeOf } from './ledger'
import type { Random } from './random'

export interface Desk {
  studio: Studio
  ledger: Ledger
  random: Random
}

export interface OpenChapter {
  book: string
  title: string
  place: string
}

/** Runs statements in the page, with its `store` at hand and the id of the named book as `bookId`. */
export function inStore<T>({ studio }: Desk, book: string, statements: string): Promise<T> {
  return studio.page.evaluate<T>(`(async (store) => {
    const bookId = store.projects.find(({ title }) => title === ${JSON.stringify(book)})?.id
    ${statements}
  })(${APP_STORE})`)
}

export const anyBook = ({ ledger, random }: Desk) => random.pick(ledger.namesIn())

/** Resolves when the chapter takes the keyboard, and makes sure that it shows all that was written into it. */
export async function untilShown({ studio: { page }, ledger }: Desk, { title, place }: OpenChapter): Promise<void> {
  await page.getByRole('treeitem', { name: title, exact: true, selected: true }).waitFor()
  const manuscript = page.locator('.manuscript[contenteditable="true"]')
  await manuscript.focus()
  const shown = (await manuscript.locator('p').allTextContents()).join('\n').trim()
  if (shown !== ledger.valueAt(place)) throw new Error(`${place} shows ${JSON.stringify(shown.slice(-40))}`)
}

export async function openAnyChapter(desk: Desk, book = anyBook(desk)): Promise<OpenChapter> {
  const title = desk.random.pick(desk.ledger.namesIn(book))
  await inStore(
    desk,
    book,
    `if (store.selectedProjectId !== bookId) store.openProject(bookId)
    store.openChapterStudio(store.chapters.find(({ title }) => title === ${JSON.stringify(title)}).id)`,
  )
  const chapter = { book, title, place: placeOf(book, title) }
  await untilShown(desk, chapter)
  return chapter
}

/** Key by key, since the text after any of them may be the one that is stored. */
export async function typeInto({ studio: { page }, ledger, random }: Desk, { place }: OpenChapter): Promise<void> {
  let text = ledger.valueAt(place) ?? ''
  await page.keyboard.press('Control+End')
  if (text && random.chance(0.3)) {
    await page.keyboard.press('Enter')
    text += '\n'
  }
  for (const character of random.text(random.between(1, 12))) {
    text += character
    ledger.begin([place, text])
    await page.keyboard.insertText(character)
  }
}

/** The status line is the program's word that nothing is unsaved. */
async function untilAcknowledged({ studio: { page }, ledger }: Desk): Promise<void> {
  // Watched in the page, so that a kill can follow the word at once.
  await page.evaluate(async () => {
    const deadline = performance.now() + 30_000
    const status = () => document.querySelector('footer.status')?.textContent ?? 'no status line'
    while (!status().includes('已保存')) {
      if (status().includes('保存失败') || performance.now() > deadline) throw new Error(`Not saved: ${status()}`)
      await new Promise((resolve) => setTimeout(resolve))
    }
  })
  ledger.acknowledge()
}

/** Waits for the autosave, presses Ctrl+S, or goes on with the edit still on its way. */
export async function saveSomehow(desk: Desk): Promise<void> {
  const way = desk.random.pick(['autosave', 'keys', 'keys', 'none'])
  if (way === 'keys') await desk.studio.page.keyboard.press('Control+s')
  if (way !== 'none') await untilAcknowledged(desk)
}
