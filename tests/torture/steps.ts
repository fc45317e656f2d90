// What an author does between two kills.
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { button } from '../harness/home'
import {
  anyBook,
  type Desk,
  inStore,
  openAnyChapter,
  saveSomehow,
  typeInto,
  untilAcknowledged,
  untilShown,
} from './desk'
import { PRESENT, versionPlace } from './inspection'
import { type Change, placeOf } from './ledger'

export interface Step {
  name: string
  weight: number
  /** Keeps the library from running empty or growing without end. */
  isPossible?(desk: Desk): boolean
  run(desk: Desk): Promise<void>
}

const MOST_BOOKS = 6
/** Always the same, since a reply that a kill left in the cloud's queue answers the next draft. */
const DRAFT = `${'雨停的时候，渡口只剩下最后一条船。'.repeat(40)}\n林晚在舱底摸到一把青霜剑。`

async function type(desk: Desk): Promise<void> {
  await typeInto(desk, await openAnyChapter(desk))
  await saveSomehow(desk)
}

async function addChapter(desk: Desk): Promise<void> {
  const { book } = await openAnyChapter(desk)
  const title = `新章${desk.random.text(4)}`
  const chapter = { book, title, place: placeOf(book, title) }
  desk.ledger.begin([chapter.place, ''])
  await inStore(desk, book, `store.createChapterFromOutlineItem(${JSON.stringify({ id: '', title, summary: '' })})`)
  await untilShown(desk, chapter)
  await typeInto(desk, chapter)
  await saveSomehow(desk)
}

const booksWithSpareChapter = ({ ledger }: Desk) => ledger.namesIn().filter((book) => ledger.namesIn(book).length > 1)

async function deleteChapter(desk: Desk): Promise<void> {
  const chapter = await openAnyChapter(desk, desk.random.pick(booksWithSpareChapter(desk)))
  await typeInto(desk, chapter)
  desk.ledger.beginRemoval(chapter.place)
  await inStore(desk, chapter.book, 'store.deleteChapter(store.selectedChapterId)')
  await saveSomehow(desk)
}

async function draft(desk: Desk): Promise<void> {
  const { studio, ledger } = desk
  const chapter = await openAnyChapter(desk)
  await typeInto(desk, chapter)
  const version = versionPlace(chapter.place, ledger.valueAt(chapter.place) ?? '')
  await button(studio.page, '生成初稿').click()
  // The start of a draft saves the typing, but only its end says so.
  await untilAcknowledged(desk)
  studio.cloud.queueReply('chapter-first-draft', DRAFT)
  ledger.begin([version, PRESENT])
  ledger.begin([chapter.place, DRAFT])
  ledger.require(
    `${chapter.place}: a draft replaced the text without keeping it as a version`,
    (found) => found.get(chapter.place) !== DRAFT || found.has(version),
  )
  await button(studio.page, '开始生成').click()
  await studio.page.getByRole('dialog').getByText('本次 AI 初稿流程已完成').waitFor()
  ledger.acknowledge()
  await button(studio.page, '回到正文').click()
  await studio.page.getByRole('dialog').waitFor({ state: 'hidden' })
}

async function importBook(desk: Desk): Promise<void> {
  const { ledger, random } = desk
  const book = `导入${random.text(4)}`
  const chapters = Array.from({ length: random.between(2, 12) }, (_, index) => ({
    title: `第${index + 1}章：${random.text(4)}`,
    text: random.text(50).repeat(random.between(1, 100)),
  }))
  ledger.begin([book, PRESENT], ...chapters.map(({ title, text }): Change => [placeOf(book, title), text]))
  const file = {
    project: { title: book },
    chapters: chapters.map(({ title, text }) => ({ title, content: serializePlainTextToHtml(text) })),
  }
  await inStore(desk, book, `store.importProjectData(${JSON.stringify(file)})`)
  await openAnyChapter(desk, book)
  await saveSomehow(desk)
}

async function deleteBook(desk: Desk): Promise<void> {
  const book = anyBook(desk)
  await typeInto(desk, await openAnyChapter(desk))
  desk.ledger.beginRemoval(book)
  await inStore(desk, book, 'await store.deleteProject(bookId)')
  desk.ledger.acknowledge()
}

const books = ({ ledger }: Desk) => ledger.namesIn().length

export const STEPS: Step[] = [
  { name: 'type', weight: 5, run: type },
  { name: 'add a chapter', weight: 2, run: addChapter },
  {
    name: 'delete a chapter',
    weight: 2,
    run: deleteChapter,
    isPossible: (desk) => booksWithSpareChapter(desk).length > 0,
  },
  { name: 'draft', weight: 2, run: draft },
  { name: 'import a book', weight: 2, run: importBook, isPossible: (desk) => books(desk) < MOST_BOOKS },
  { name: 'delete a book', weight: 2, run: deleteBook, isPossible: (desk) => books(desk) > 2 },
]
