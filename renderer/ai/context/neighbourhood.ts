// What a draft or the assistant must know of the chapters around it.
import { chapterWithin } from '@shared/ai/context-budget'
import type { ChapterEnding, ChapterSummary, OutlineChapterSplit, RelatedChapter } from '@shared/ai/tasks/writing'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { outlineAround } from '@shared/chapters/outline-place'
import {
  plannedRange,
  resolveChapterOutlineItem,
  resolveChapterPlot,
  resolveToldPlot,
  withOutcomes,
} from '@shared/chapters/outline-summary'
import type { ChapterRecord } from '@shared/chapters/types'
import { renamedIn } from '@shared/episodes/name-index'
import { createNoticeReader, createStoryReader } from '@shared/episodes/notices'
import { unitNumberOf } from '@shared/outline/next-number'
import { withoutAuthorNote } from '@shared/text/author-note'
import { hasOwnName } from '@shared/text/episode-titles'
import { collapseWhitespace } from '@shared/text/plain-text'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { roomOnLine } from './rooms'

const RELATED_CHAPTER_COUNT = 4
/** Before the related ones, of whatever volume. A long book's summaries would outgrow what a model takes. */
const SUMMARIZED_CHAPTER_COUNT = 12
const PREVIEW_LENGTH = 800
/** On the smallest line, where nothing else tells what happened. */
const LEAST_PREVIEW = 400
const ENDING_LENGTH = 800
const OPENING_LENGTH = 800
const ENDING_LINE_LENGTH = 120

type Book = Pick<ProjectWorkspace, 'chapters' | 'characters' | 'outlineItems' | 'outlineVolumes'> &
  Parameters<typeof renamedIn>[0]

/** Plain texts by chapter id. Most bodies are not in memory, so `content` is never read here. */
type ReadTexts = (chapterIds: string[]) => Promise<Map<string, string>>

function lastLine(text: string): string {
  return text.slice(text.lastIndexOf('\n') + 1).slice(-ENDING_LINE_LENGTH)
}

/** Somebody may write the eighth chapter before the fourth, which tells what has happened by then. */
function missingBetween(previous: ChapterRecord, chapter: ChapterRecord): ChapterEnding['missing'] {
  const [before, number] = [plannedRange(previous)?.last ?? unitNumberOf(previous.title), unitNumberOf(chapter.title)]
  return before && number && number > before + 1 ? { first: before + 1, last: number - 1 } : undefined
}

/** With 上架感言 or 番外 between them, 第5章 still goes on from 第4章. A 新章节 that was inserted there is only unnamed. */
const isCounted = ({ title, outlineItemId }: ChapterRecord) =>
  Boolean(unitNumberOf(title) || outlineItemId) || !hasOwnName(title)

/**
 * Whether the story goes on with it. Between two that merely stand side by side, much may still have to be written, and the
 * first would be told who the murderer is.
 */
function isNextTo(chapter: ChapterRecord, next: ChapterRecord): boolean {
  const [last, number] = [plannedRange(chapter)?.last ?? unitNumberOf(chapter.title), unitNumberOf(next.title)]
  return last && number ? number === last + 1 : next.volumeId === chapter.volumeId
}

export async function readNeighbourhood(book: Book, chapter: ChapterRecord, readTexts: ReadTexts) {
  const { outlineItems } = book
  const chapters = chaptersOfBook(book.chapters, chapter.id)
  const position = chapters.findIndex(({ id }) => id === chapter.id)
  const earlier = chapters.slice(0, position)
  const related = earlier.slice(-RELATED_CHAPTER_COUNT)
  const distant = earlier.slice(0, -RELATED_CHAPTER_COUNT)
  const [opener] = distant
  const summarized = distant.slice(-Math.ceil(roomOnLine(SUMMARIZED_CHAPTER_COUNT)))
  const number = unitNumberOf(chapter.title) ?? 0
  const behind = chapters.slice(position + 1)
  const counted = behind.find(isCounted)
  const next = number && counted && unitNumberOf(counted.title) === number + 1 ? counted : behind[0]
  const isFollowed = next !== undefined && isNextTo(chapter, next)

  const currentOutlineItem = resolveChapterOutlineItem(chapter, outlineItems)
  const parts = chapters.filter(({ outlineItemId }) => outlineItemId === currentOutlineItem?.id)
  const partIndex = parts.findIndex(({ id }) => id === chapter.id)
  const previousParts = parts.slice(0, partIndex).slice(-RELATED_CHAPTER_COUNT)

  const read = [opener, ...summarized, ...previousParts, ...related, isFollowed ? next : undefined]
  const texts = await readTexts([...new Set(read.flatMap((each) => each?.id ?? []))])
  const tellsStory = createStoryReader(book.characters)
  const textOf = ({ id }: ChapterRecord) => withoutAuthorNote(texts.get(id) ?? '', tellsStory)
  const summarize = (each: ChapterRecord): ChapterSummary => ({
    title: each.title,
    ...resolveToldPlot(each, outlineItems, chapters, texts.get(each.id), renamedIn(book)),
  })
  /** Others are told as a plan, beside their texts. */
  function outcomeOf(each: ChapterRecord) {
    const told = earlier.includes(each) && textOf(each) ? summarize(each) : undefined
    return told?.isPlan ? undefined : told
  }
  function preview(each: ChapterRecord): RelatedChapter {
    const told = summarize(each)
    const isSummedUp = told.summary && !told.isPlan
    const room = Math.max(roomOnLine(PREVIEW_LENGTH), isSummedUp ? 0 : LEAST_PREVIEW)
    return { ...told, preview: chapterWithin(collapseWhitespace(textOf(each)), room) }
  }
  const isNotice = createNoticeReader(chapters, book.characters)
  // One that was only created says nothing, and the chapter goes on from the one before it.
  const tells = (each: ChapterRecord) => (textOf(each) || summarize(each).summary) && !isNotice(each, textOf(each))
  const told = related.filter(tells)
  const before = told.findLast(isCounted)
  const previous =
    before && unitNumberOf(before.title) === number - 1 ? before : (told.at(-1) ?? summarized.findLast(tells))
  // Of an item such as 第71-80章 the others may not be there yet.
  const range = currentOutlineItem && plannedRange(currentOutlineItem)
  const split: OutlineChapterSplit = {
    currentPart: range && number ? number - range.first + 1 : partIndex + 1,
    totalParts: range ? range.last - range.first + 1 : parts.length,
    previousParts: previousParts.map(preview),
  }

  return {
    // The story's state counts what was kept of a deleted chapter, too.
    chapterIndex: book.chapters.findIndex(({ id }) => id === chapter.id) + 1,
    // Whoever writes it anew goes by the plan, not by the text that it replaces.
    chapter: { ...chapter, summary: resolveChapterPlot(chapter, outlineItems, chapters) },
    chapterVolume: book.outlineVolumes.find(({ id }) => id === chapter.volumeId),
    currentOutlineItem,
    outlineItems: withOutcomes(outlineAround(chapter, outlineItems, chapters), chapters, outcomeOf),
    outlineChapterSplit: split.totalParts > 1 ? split : null,
    relatedChapters: told.map(preview),
    earlierChapterSummaries: summarized.map(summarize),
    novelOpenerSummary: opener ? summarize(opener) : null,
    // The last ending is the one to go on from; the trail only shows which ways of closing are used up.
    recentEndingsTrail: told
      .filter((each) => each !== previous)
      .map((each) => ({ chapterTitle: each.title, endingLine: lastLine(textOf(each)) }))
      .filter(({ endingLine }) => endingLine),
    previous: previous
      ? {
          ...summarize(previous),
          endingText: textOf(previous).slice(-ENDING_LENGTH),
          missing: missingBetween(previous, chapter),
        }
      : null,
    next: next ? summarize(next) : null,
    textBehind:
      isFollowed && textOf(next) && !isNotice(next, textOf(next))
        ? { title: next.title, openingText: textOf(next).slice(0, OPENING_LENGTH) }
        : null,
    lastDistantId: distant.at(-1)?.id,
  }
}
