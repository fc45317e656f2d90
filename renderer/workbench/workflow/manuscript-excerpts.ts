// An imported manuscript has no plots yet. Its chapters are told by their text, those around the author's place first.
import { roomOnLine } from '@renderer/ai/context/rooms'
import type { AppStore } from '@renderer/store'
import { chapterWithin, highestFirst } from '@shared/ai/context-budget'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import { hasWrittenContent } from '@shared/chapters/outline-sync'
import type { ChapterRecord } from '@shared/chapters/types'
import { byTitle } from '@shared/opening/merge-records'
import type { StoryOpeningResult } from '@shared/opening/types'
import { unitNumberOf } from '@shared/outline/next-number'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { clamp } from '@shared/values'

const ROOM = 40_000
/** A chapter's beginning and end tell less than this would cost. */
const SHORTEST = 900
const LONGEST = 6000

export interface ManuscriptExcerpts {
  /** By chapter id. */
  texts: ReadonlyMap<string, string>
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
  const room = roomOnLine(ROOM)
  const told = unplotted.slice(0, Math.floor(room / SHORTEST))
  const share = clamp(Math.floor(room / Math.max(1, told.length)), SHORTEST, LONGEST)
  const bodies = await store.ensureChapterBodiesLoaded(
    told.map(({ id }) => id),
    projectId,
  )
  const texts = bodies.map(
    ({ id, content }) => [id, chapterWithin(getPlainTextFromEditorContent(content), share)] as const,
  )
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
