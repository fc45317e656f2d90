// The author's hands: what all steps share.
import type { Reply } from '@local-cloud/writing/replies'
import { APP_STORE } from '../harness/interface'
import type { Studio } from '../harness/studio'
import { FORM_TEXTS, type FormText, formTextPlace, PRESENT, versionPlace } from './inspection'
import { type Ledger, placeOf } from './ledger'
import type { Random } from './random'

/** A text that the model still thinks about. */
export interface LateAnswer {
  label: FormText
  projectId: string
  recordId: string
  /** Of the record at that time; other steps rename books, and chapters by importing them. */
  name: string
  /** What the record said when the answer was ordered. */
  before: string
  text: string
  release(): void
}

export interface Desk {
  studio: Studio
  ledger: Ledger
  random: Random
  lateAnswers: LateAnswer[]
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

/** Also the last words of the text, which the editor holds back for a moment. Resolves when the host has answered. */
export async function saveAll(desk: Desk): Promise<void> {
  await inStore(desk, '', 'await store.flushBeforeClose()')
  desk.ledger.acknowledge()
}

/** Another writer changes a text of a record whose form is open. */
export async function writeElsewhere(
  desk: Desk,
  { book, name }: { book: string; name: string },
  text: FormText,
  place: string,
): Promise<void> {
  const { list, field } = FORM_TEXTS[text]
  const written = desk.random.text(12)
  desk.ledger.begin([place, written])
  const update = {
    characters: 'store.updateCharacter',
    sceneLocations: 'store.updateSceneLocation',
    chapters: 'store.updateChapter',
  }[list]
  const isMeant = `({ name, title }) => (name ?? title) === ${JSON.stringify(name)}`
  await inStore(desk, book, `${update}(store.${list}.find(${isMeant}).id, { ${field}: '${written}' })`)
}

const answers = new WeakMap<Studio, Map<string, Reply[]>>()

/**
 * The model's next answers to tasks of this type. What a kill has left in the cloud's queue answers a later step, so each
 * looks up what is wanted by then.
 */
export function answerWith({ studio }: Desk, taskType: string, ...replies: Reply[]): void {
  const wanted = answers.get(studio) ?? new Map<string, Reply[]>()
  answers.set(studio, wanted.set(taskType, [...replies]))
  studio.cloud.queueReply(taskType, ...replies.map(() => () => wanted.get(taskType)?.shift() ?? {}))
}

/** Told by its name, since a review is offered in dramas only. */
export const isDrama = ({ book }: Pick<OpenChapter, 'book'>) => book.startsWith('短剧')

export const anyBook = ({ ledger, random }: Desk) => random.pick(ledger.namesIn())

/** Resolves when the text takes the keyboard, and makes sure that it shows all that was written into it. */
export async function untilTextShown({ studio: { page }, ledger }: Desk, place: string): Promise<void> {
  const manuscript = page.locator('.manuscript[contenteditable="true"]')
  await manuscript.focus()
  const shown = (await manuscript.locator('p').allTextContents()).join('\n').trim()
  if (shown !== ledger.valueAt(place)) throw new Error(`${place} shows ${JSON.stringify(shown.slice(-40))}`)
}

export async function untilShown(desk: Desk, { title, place }: OpenChapter): Promise<void> {
  const { page } = desk.studio
  // A chapter with a storyboard has its text in a row below its own.
  const text = page.locator(`[role="treeitem"][aria-label="${title}"] + .main-document[aria-selected="true"]`)
  await page.getByRole('treeitem', { name: title, exact: true, selected: true }).or(text).waitFor()
  await untilTextShown(desk, place)
}

export const openAnyChapter = (desk: Desk, book = anyBook(desk)): Promise<OpenChapter> =>
  openChapter(desk, { book, title: desk.random.pick(desk.ledger.namesIn(book)) })

export async function openChapter(
  desk: Desk,
  { book, title }: Pick<OpenChapter, 'book' | 'title'>,
): Promise<OpenChapter> {
  await inStore(
    desk,
    book,
    `if (store.selectedProjectId !== bookId) await store.openProject(bookId)
    store.selectChapter(store.chapters.find(({ title }) => title === ${JSON.stringify(title)}).id)`,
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

/** Types until the chapter ends in words that stand nowhere else in it, and answers them. */
export async function typeLastWords(desk: Desk, chapter: OpenChapter): Promise<string> {
  for (;;) {
    await typeInto(desk, chapter)
    const text = desk.ledger.valueAt(chapter.place) ?? ''
    const words = text.slice(text.lastIndexOf('\n') + 1).slice(-6)
    if (words.length === 6 && text.indexOf(words) === text.lastIndexOf(words)) return words
  }
}

/** Whatever overwrites a text as a whole must first keep it as a version. */
export function beginReplacement({ ledger }: Pick<Desk, 'ledger'>, place: string, text: string): void {
  const version = versionPlace(place, ledger.valueAt(place) ?? '')
  ledger.begin([version, PRESENT])
  ledger.begin([place, text])
  // Where an earlier draft left the same text, finding it does not show that this one was written.
  if (ledger.acknowledgedAt(place) === text) return
  ledger.require(`${place}: replaced without a version`, (found) => found.get(place) !== text || found.has(version))
}

/** A new text by the AI also retires the de-AI version of the old one. An import leaves that in the chapter. */
export function beginRewriting(desk: Desk, chapter: string, text: string): void {
  const { ledger } = desk
  const humanized = formTextPlace(chapter, '去 AI 版正文')
  const retired = ledger.valueAt(humanized)
  beginReplacement(desk, chapter, text)
  if (!retired) return
  ledger.begin([versionPlace(chapter, retired), PRESENT])
  ledger.begin([humanized, undefined])
}

/** The status line is the program's word that nothing is unsaved. */
export async function untilAcknowledged({ studio: { page }, ledger }: Desk): Promise<void> {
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
