// An imported manuscript has no plots yet. Its chapters are told by their whole text, those around the author's place first.
import { roomOnLine } from '@renderer/ai/context/rooms'
import type { AppStore } from '@renderer/store'
import { chapterWithin, highestFirst } from '@shared/ai/context-budget'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import { hasWrittenContent } from '@shared/chapters/outline-sync'
import { type SourceMark, sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord } from '@shared/chapters/types'
import { byTitle } from '@shared/opening/merge-records'
import type { StoryOpeningResult } from '@shared/opening/types'
import { unitNumberOf } from '@shared/outline/next-number'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'

/** In characters. A plot made of a chapter's beginning alone would be made up. */
const ROOM = 40_000

export interface ManuscriptExcerpts {
  /** By chapter id. */
  texts: ReadonlyMap<string, { text: string; summarySource: SourceMark }>
  /** Written chapters without a plot, of which the prompt has no text. */
  untold: readonly ChapterRecord[]
}

export async function readManuscriptExcerpts(
  store: AppStore,
  projectId: string,
  place: number,
): Promise<ManuscriptExcerpts> {
  const { chapters } = store
  const context = store.getChapterContext(projectId)
  const isUnplotted = (chapter: ChapterRecord) =>
    isPlaceholderSummary(bookOf(store).plotOf(chapter)) && hasWrittenContent(chapter, context)
  const unplotted = chaptersOfBook(highestFirst(chapters, (_, index) => -Math.abs(index - place))).filter(isUnplotted)
  const counts = store.getChapterWordCounts(projectId)
  const room = roomOnLine(ROOM)
  let left = room
  const told = unplotted.filter(({ id }, index) => (left -= counts.get(id) ?? 0) >= 0 || index === 0)
  const bodies = await store.ensureChapterBodiesLoaded(
    told.map(({ id }) => id),
    projectId,
  )
  const texts = bodies.map(({ id, content }) => {
    const text = getPlainTextFromEditorContent(content)
    return [id, { text: chapterWithin(text, room), summarySource: sourceMarkOf(text) }] as const
  })
  return { texts: new Map(texts), untold: unplotted.slice(told.length) }
}

/** What the AI says of chapters that it has not read is made up. */
export function withoutUntold(
  result: StoryOpeningResult,
  chapters: readonly ChapterRecord[],
  { untold }: ManuscriptExcerpts,
): StoryOpeningResult {
  const titles = new Set(untold.map(byTitle))
  // With several chapters of this number, the AI may well mean the one that it knows.
  const numbersOf = (some: readonly ChapterRecord[]) => new Set(some.map(({ title }) => unitNumberOf(title)))
  const known = numbersOf(chapters.filter((chapter) => !untold.includes(chapter)))
  const numbers = new Set([...numbersOf(untold)].filter((number) => number && !known.has(number)))
  const isTold = ({ title }: { title: string }) => !titles.has(byTitle({ title })) && !numbers.has(unitNumberOf(title))
  return {
    ...result,
    outlineItems: result.outlineItems.filter(isTold),
    chapters: result.chapters.filter(isTold),
  }
}
