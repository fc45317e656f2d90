// What an author does between two kills.
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { button } from '../harness/home'
import { acceptAssistantEdit, acceptReviewCard, extractAssets, hasUnreadBook } from './ai-steps'
import { fillInCard, hasCard } from './card-steps'
import { correctHumanizedText, fillInChapter } from './chapter-forms'
import {
  anyBook,
  beginReplacement,
  beginRewriting,
  type Desk,
  inStore,
  isDrama,
  openAnyChapter,
  saveSomehow,
  typeInto,
  untilShown,
  untilTextShown,
} from './desk'
import { addPicture, importArchive } from './file-steps'
import { PRESENT, storyboardPlace } from './inspection'
import { canAsk, orderText, releaseAnswer } from './late-answers'
import { type Change, placeOf } from './ledger'

export interface Step {
  name: string
  weight: number
  /** Keeps the library from running empty or growing without end. */
  isPossible?(desk: Desk): boolean
  run(desk: Desk): Promise<void>
}

const MOST_BOOKS = 6
const MOST_CHAPTERS = 16
/** Always the same, since a reply that a kill left in the cloud's queue answers the next draft. Long enough for any chapter. */
const DRAFT = `${'雨停的时候，渡口只剩下最后一条船。'.repeat(250)}\n林晚在舱底摸到一把青霜剑。`

async function type(desk: Desk): Promise<void> {
  await typeInto(desk, await openAnyChapter(desk))
  await saveSomehow(desk)
}

const novels = ({ ledger }: Desk) => ledger.namesIn().filter((book) => !isDrama({ book }))

async function addChapter(desk: Desk): Promise<void> {
  const { book } = await openAnyChapter(desk, desk.random.pick(novels(desk)))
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

/** A storyboard that was made for the chapter, and is then worked on by hand. */
async function typeInStoryboard(desk: Desk): Promise<void> {
  const chapter = await openAnyChapter(desk)
  const place = storyboardPlace(chapter.place)
  const isNew = desk.ledger.valueAt(place) === undefined
  if (isNew) desk.ledger.begin([place, ''])
  await inStore(
    desk,
    chapter.book,
    `const chapterId = store.selectedChapterId
    const held = store.chapterParallelDocuments.find((document) => document.chapterId === chapterId)
    const made = { chapterId, title: '分镜稿', skillId: 'shot-list', skillName: '分镜稿' }
    store.selectChapterDocument(chapterId, (held ?? store.upsertChapterParallelDocument(bookId, made)).id)`,
  )
  await desk.studio.page.getByRole('treeitem', { name: '分镜稿', selected: true }).waitFor()
  await untilTextShown(desk, place)
  await typeInto(desk, { ...chapter, place })
  await saveSomehow(desk)
}

async function draft(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const chapter = await openAnyChapter(desk, random.pick(novels(desk)))
  await typeInto(desk, chapter)
  await button(studio.page, '生成初稿').click()
  studio.cloud.queueReply('chapter-first-draft', DRAFT)
  beginRewriting(desk, chapter.place, DRAFT)
  await button(studio.page, '开始生成').click()
  await studio.page.getByRole('dialog').getByText('本次 AI 初稿流程已完成').waitFor()
  ledger.acknowledge()
  await button(studio.page, '回到正文').click()
  await studio.page.getByRole('dialog').waitFor({ state: 'hidden' })
}

function newChapters({ random }: Desk, book: string, firstNumber = 1) {
  return Array.from({ length: random.between(2, 6) }, (_, index) => ({
    title: `第${firstNumber + index}${isDrama({ book }) ? '集' : '章'}：${random.text(4)}`,
    text: `${random.text(49)}。`.repeat(random.between(1, 100)),
  }))
}

const numberOf = (title: string) => Number(/^第(\d+)章/.exec(title)?.[1] ?? 0)
const shortNovels = (desk: Desk) => novels(desk).filter((book) => desk.ledger.namesIn(book).length < MOST_CHAPTERS)

/** A text file through the dialog. When the open chapter came by an import, the file overwrites it as well. */
async function importManuscript(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const { page } = studio
  const open = await openAnyChapter(desk, random.pick(shortNovels(desk)))
  await typeInto(desk, open)
  const added = newChapters(desk, open.book, Math.max(...ledger.namesIn(open.book).map(numberOf)) + 1)
  const replaced = /^第\d+章：.{4}$/.test(open.title) ? [{ title: open.title, text: `${random.text(80)}。` }] : []
  const path = join(studio.filesDir, '书稿.txt')
  await writeFile(path, [...replaced, ...added].map(({ title, text }) => `${title}\n${text}\n`).join('\n'))
  await studio.chooseFiles([path], () => button(page, '导入正文').click())
  const dialog = page.getByRole('dialog', { name: /^导入/ })
  await dialog.getByText('书稿.txt').waitFor()
  if (replaced.length > 0) await dialog.getByText('覆盖导入').click()
  for (const { text } of replaced) beginReplacement(desk, open.place, text)
  ledger.begin(...added.map(({ title, text }): Change => [placeOf(open.book, title), text]))
  await button(page, '确认导入').click()
  await dialog.waitFor({ state: 'hidden' })
  ledger.acknowledge()
}

async function importBook(desk: Desk): Promise<void> {
  // An asset panel that is left open would ask the host for the jobs of a book that it has not got yet, and log that.
  await inStore(desk, anyBook(desk), 'await store.openProject(bookId)')
  await desk.studio.page.getByRole('main', { name: '作品概览' }).waitFor()
  const { ledger, random } = desk
  const book = `${random.pick(['小说', '短剧'])}${random.text(4)}`
  const chapters = newChapters(desk, book)
  ledger.begin([book, PRESENT], ...chapters.map(({ title, text }): Change => [placeOf(book, title), text]))
  const file = {
    project: { title: book, projectKind: isDrama({ book }) ? 'short-drama' : 'novel' },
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

const hasNovel = (desk: Desk) => novels(desk).length > 0
const books = ({ ledger }: Desk) => ledger.namesIn().length

export const STEPS: Step[] = [
  { name: 'type', weight: 5, run: type },
  { name: 'type in a storyboard', weight: 3, run: typeInStoryboard },
  { name: 'accept an edit of the assistant', weight: 2, run: acceptAssistantEdit },
  {
    name: 'accept a review card',
    weight: 3,
    run: acceptReviewCard,
    isPossible: ({ ledger }) => ledger.namesIn().some((book) => isDrama({ book })),
  },
  {
    name: 'add a picture',
    weight: 3,
    run: addPicture,
    isPossible: (desk) => hasCard(desk, 'character'),
  },
  { name: 'fill in a card', weight: 4, run: fillInCard, isPossible: (desk) => hasCard(desk) },
  { name: "fill in a chapter's information", weight: 3, run: fillInChapter },
  { name: 'correct a de-AI version', weight: 2, run: correctHumanizedText },
  { name: 'order a text', weight: 5, run: orderText, isPossible: canAsk },
  {
    name: 'a late answer comes',
    weight: 15,
    run: releaseAnswer,
    isPossible: ({ lateAnswers }) => lateAnswers.length > 0,
  },
  { name: 'extract the assets', weight: 2, run: extractAssets, isPossible: hasUnreadBook },
  { name: 'import an archive', weight: 2, run: importArchive, isPossible: (desk) => books(desk) < MOST_BOOKS },
  { name: 'add a chapter', weight: 2, run: addChapter, isPossible: hasNovel },
  {
    name: 'delete a chapter',
    weight: 2,
    run: deleteChapter,
    isPossible: (desk) => booksWithSpareChapter(desk).length > 0,
  },
  { name: 'draft', weight: 2, run: draft, isPossible: hasNovel },
  { name: 'import a manuscript', weight: 2, run: importManuscript, isPossible: (desk) => shortNovels(desk).length > 0 },
  { name: 'import a book', weight: 2, run: importBook, isPossible: (desk) => books(desk) < MOST_BOOKS },
  { name: 'delete a book', weight: 2, run: deleteBook, isPossible: (desk) => books(desk) > 2 },
]
