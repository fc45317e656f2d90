// The chapter studio in a real window, with the whole library loaded behind it.
import { join } from 'node:path'
import { openDatabase } from '@main/support/sqlite'
import { delay } from '@shared/async/waits'
import { createLargeWorkspace, sampleChapterBody, sampleProse } from '@shared/testing/large-workspace'
import type { Page } from 'playwright-core'
import { APP_STORE } from '../harness/interface'
import { type Studio, withStudio } from '../harness/studio'
import { type Frame, recordFrames } from './frames'
import { createLibrary, writeLibrary } from './library'
import type { Figure } from './table'
import { median, sideBySide, timed } from './timing'

const FRAME_MS = 16
const AT_ONCE_MS = 100
const KEY_INTERVAL_MS = 80
const KEYS_PER_BURST = 25
export const BURSTS = 4
/** An author looks at what has opened before going on. */
const GLANCE_MS = 300
const LONG_CHAPTER = 2

/** The first book has 500 chapters, each beginning with its number. */
export function libraryWithLongBook() {
  const book = createLargeWorkspace({ books: 1, chaptersPerBook: 500 }).workspaces['book-0']!
  const chapters = book.chapters.map((chapter, index) => ({
    ...chapter,
    content: `<p>〔${index}〕</p>${index === LONG_CHAPTER ? sampleChapterBody(30_000) : chapter.content}`,
  }))
  const library = createLibrary()
  return { ...library, workspaces: { ...library.workspaces, 'book-0': { ...book, chapters } } }
}

/** Runs `action` in the page and answers the time until the text of that chapter is painted. */
function timeUntilShown(page: Page, chapter: number, action: string): Promise<number> {
  return page.evaluate<number>(`(async () => {
    const start = performance.now();
    ${action}
    do await new Promise(requestAnimationFrame)
    while (document.querySelector('.manuscript p')?.textContent !== '〔${chapter}〕')
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - start
  })()`)
}

function clickChapter(page: Page, chapter: number): Promise<number> {
  const rows = `[...document.querySelectorAll('[role=treeitem]')]`
  return timeUntilShown(page, chapter, `${rows}.find((row) => row.ariaLabel?.startsWith('第${chapter + 1}章')).click()`)
}

async function untilSaved(page: Page): Promise<void> {
  await page.evaluate(async () => {
    while (!document.querySelector('footer')?.textContent?.includes('已保存'))
      await new Promise((resolve) => setTimeout(resolve, 5))
  })
}

/** The longest first. */
const workTimes = (frames: Frame[]) => frames.map(({ workMs }) => workMs).sort((a, b) => b - a)

function frameFigures(name: string, frames: Frame[]): Figure[] {
  const over = (time: keyof Frame) => frames.filter((frame) => frame[time] > FRAME_MS).length
  const unit = `of ${frames.length}`
  return [
    { name, value: workTimes(frames)[0]!, atMost: FRAME_MS },
    { name: `  frames over ${FRAME_MS} ms of processor time`, value: over('workMs'), unit },
    { name: `  frames over ${FRAME_MS} ms on the clock`, value: over('clockMs'), unit },
  ]
}

export async function openLongBook(page: Page): Promise<number> {
  await page.evaluate(`${APP_STORE}.openProject('book-0')`)
  await delay(3 * GLANCE_MS)
  return timeUntilShown(page, 0, `${APP_STORE}.openChapterStudio()`)
}

async function measureOpening(studio: Studio): Promise<Figure> {
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    await studio.page.evaluate(`${APP_STORE}.backToProjects()`)
    await studio.reload()
    times.push(await openLongBook(studio.page))
  }
  return { name: 'A book of 500 chapters opens, first time', value: median(times) }
}

async function measureSwitching(page: Page): Promise<Figure[]> {
  const times: number[] = []
  for (let chapter = LONG_CHAPTER + 1; times.length < 21; chapter++) {
    await delay(GLANCE_MS)
    times.push(await clickChapter(page, chapter))
  }
  return [
    { name: 'Another chapter shows its text', value: median(times) },
    { name: `  slowest of ${times.length}`, value: Math.max(...times), atMost: AT_ONCE_MS },
  ]
}

/** Puts the same text in the same face into a plain editable element, in place of the studio. Answers the way back. */
function showBareText(page: Page) {
  return page.evaluateHandle(() => {
    const [app, manuscript] = ['#app', '.manuscript'].map((name) => document.querySelector<HTMLElement>(name)!)
    const bare = Object.assign(document.createElement('div'), { contentEditable: 'true', className: 'bare' })
    const { font, width } = getComputedStyle(manuscript!)
    Object.assign(bare.style, { font, width, position: 'fixed', inset: '0', overflow: 'auto' })
    bare.innerHTML = manuscript!.innerHTML
    app!.style.contentVisibility = 'hidden'
    document.body.append(bare)
    return () => {
      bare.remove()
      app!.style.contentVisibility = ''
    }
  })
}

/** Some words and a new paragraph, then a pause in which the text is handed to the store and saved. */
export async function typeBurst(page: Page, field: string, burst: number): Promise<Frame[]> {
  await page.locator(`${field} p`).nth(250).click()
  await delay(GLANCE_MS)
  return recordFrames(page, async () => {
    await page.keyboard.type(sampleProse(KEYS_PER_BURST, burst), { delay: KEY_INTERVAL_MS })
    // The delay above comes before each character: without this one, two keys would fall into one frame.
    await delay(KEY_INTERVAL_MS)
    await page.keyboard.press('Enter')
    await delay(1500)
  })
}

/** Most frames are idle: those that show a key are the longest, one for each. */
export const usualKey = (frames: Frame[]) => median(workTimes(frames).slice(0, BURSTS * KEYS_PER_BURST))

export async function measureTyping(page: Page): Promise<Figure[]> {
  await clickChapter(page, LONG_CHAPTER)
  const frames = { studio: [] as Frame[], bare: [] as Frame[] }
  for (let burst = 0; burst < BURSTS; burst++) {
    frames.studio.push(...(await typeBurst(page, '.manuscript', burst)))
    const back = await showBareText(page)
    frames.bare.push(...(await typeBurst(page, '.bare', burst)))
    await back.evaluate((restore) => restore())
  }
  return [
    {
      name: 'Typing in 30,000 characters: frame of a key',
      value: usualKey(frames.studio),
      reference: usualKey(frames.bare),
      against: 'in a plain editable element',
    },
    ...frameFigures('  longest frame', frames.studio),
    { name: '  longest frame in the plain element', value: workTimes(frames.bare)[0]! },
  ]
}

async function measureDurability({ page, filesDir }: Studio): Promise<Figure[]> {
  const bare = openDatabase(join(filesDir, 'bare.db'))
  bare.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; CREATE TABLE bodies (content TEXT)')
  const [insert, body] = [bare.prepare('INSERT INTO bodies VALUES (?)'), sampleChapterBody(3000)]
  const reference = () => timed(() => insert.run(body))
  await clickChapter(page, LONG_CHAPTER + 1)
  const waited = await sideBySide(3, {
    reference,
    measured: () => timed(() => page.keyboard.insertText('雨').then(() => untilSaved(page))),
  })
  const flushed = await sideBySide(21, {
    reference,
    async measured() {
      await delay(KEY_INTERVAL_MS)
      return page.evaluate<number>(`(async (store) => {
        const start = performance.now()
        document.execCommand('insertText', false, '雨')
        store.flushEditorContent()
        await store.flushChapterMutations()
        if (store.persistenceError) throw new Error(store.persistenceError)
        return performance.now() - start
      })(${APP_STORE})`)
    },
  })
  bare.close()
  return [
    { name: 'Keystroke to stored, with the pauses of autosave', value: waited.value },
    { name: '  without them', ...flushed, against: 'for a synced transaction' },
  ]
}

async function measureScrolling(page: Page): Promise<Figure[]> {
  await page.getByRole('tree').hover()
  const frames = await recordFrames(page, async () => {
    for (let notch = 0; notch < 110; notch++) await page.mouse.wheel(0, 120)
  })
  return frameFigures('Scrolling through 500 chapters: longest frame', frames)
}

/** What is no chapter text travels in a save of the workspace. */
async function measureNewChapter(page: Page): Promise<Figure[]> {
  const times: number[] = []
  const frames = await recordFrames(page, async () => {
    for (let round = 0; round < 3; round++) {
      await page.evaluate(`${APP_STORE}.createChapter()`)
      times.push(await timed(() => untilSaved(page)))
    }
  })
  return [
    { name: 'New chapter to stored, with the pause of autosave', value: median(times) },
    { name: '  longest frame meanwhile', value: workTimes(frames)[0]! },
  ]
}

function withLibrary<T>(measure: (studio: Studio) => Promise<T>): Promise<T> {
  const prepare = (userDataDir: string) => writeLibrary(join(userDataDir, 'data'), libraryWithLongBook())
  return withStudio({ prepare }, async (studio) => {
    await studio.page.setViewportSize({ width: 1440, height: 900 })
    return measure(studio)
  })
}

export async function measureWriting(): Promise<Figure[]> {
  // In a start of its own: its reloads leave five dead libraries behind, which would be collected during the typing.
  const opening = await withLibrary(measureOpening)
  return withLibrary(async (studio) => {
    const { page } = studio
    await openLongBook(page)
    return [
      opening,
      ...(await measureSwitching(page)),
      ...(await measureTyping(page)),
      ...(await measureDurability(studio)),
      ...(await measureScrolling(page)),
      ...(await measureNewChapter(page)),
    ]
  })
}
