// What a draft or the assistant must know of the chapters around it. The list says which these are, whatever number an
// inserted one has.
import type { AppStore } from '@renderer/store'
import { chapterWithin, nearestWithin } from '@shared/ai/context-budget'
import type { ChapterEnding, ChapterSummary, OutlineChapterSplit, RelatedChapter } from '@shared/ai/tasks/writing'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { findNextItem } from '@shared/chapters/outline-place'
import { plannedRange } from '@shared/chapters/outline-summary'
import type { ChapterRecord } from '@shared/chapters/types'
import { asidesOf } from '@shared/episodes/asides'
import { renamedIn } from '@shared/episodes/name-index'
import { toldVolume } from '@shared/fusion/outline-volumes'
import { numberOf, volumesCountOn } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { writtenText } from '@shared/stand-ins/texts'
import { withoutAuthorNote } from '@shared/text/author-note'
import { collapseWhitespace, getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { isClosingUnit } from '@shared/text/unit-names'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { roomOnLine } from './rooms'

const RELATED_CHAPTER_COUNT = 4
/** Before the related ones, of whatever volume. A long book's summaries would outgrow what a model takes. */
const SUMMARIZED_CHAPTER_COUNT = 12
/** In characters. Most summaries are short, and a small line has room for as many. */
const SUMMARIES_ROOM = 14_000
const PREVIEW_LENGTH = 800
/** Of a text that came from elsewhere and has no plot. On a small line it has the room that the plots leave. */
const UNTOLD_PREVIEW = 2400
/** Of a text that nobody has summed up: on the smallest line, or farther back. */
const LEAST_PREVIEW = 400
const ENDING_LENGTH = 800
const OPENING_LENGTH = 800
const ENDING_LINE_LENGTH = 120

type Book = Pick<ProjectWorkspace, 'chapters' | 'characters' | 'fusionWorkspace' | 'outlineItems' | 'outlineVolumes'> &
  Parameters<typeof renamedIn>[0]

/** Plain texts by chapter id. Most bodies are not in memory, so `content` is never read here. */
type ReadTexts = (chapterIds: string[]) => Promise<Map<string, string>>

export const textsIn =
  (store: AppStore, projectId: string): ReadTexts =>
  async (ids) => {
    const loaded = await store.ensureChapterBodiesLoaded(ids, projectId)
    return new Map(loaded.map(({ id, content }) => [id, getPlainTextFromEditorContent(content)]))
  }

function lastLine(text: string): string {
  return text.slice(text.lastIndexOf('\n') + 1).slice(-ENDING_LINE_LENGTH)
}

/** A draft is told the ending that it goes on from in a place of its own, and not in that chapter's preview. */
export async function readNeighbourhood(book: Book, chapter: ChapterRecord, readTexts: ReadTexts, isDraft = false) {
  const chapters = chaptersOfBook(book.chapters, chapter.id)
  const { isNotice, isSideStory, tellsStory } = asidesOf({ ...book, chapters })
  const story = chapters.filter((each) => each.id === chapter.id || !isNotice(each))
  const position = story.findIndex(({ id }) => id === chapter.id)
  const earlier = story.slice(0, position)
  const related = earlier.slice(-RELATED_CHAPTER_COUNT)
  const distant = earlier.slice(0, -RELATED_CHAPTER_COUNT)
  const [opener] = distant
  const summarizedFrom = Math.max(0, distant.length - SUMMARIZED_CHAPTER_COUNT)
  // The next chapters begin with the same list, which model servers bill at a tenth.
  const summarized = distant.slice(summarizedFrom - (summarizedFrom % (SUMMARIZED_CHAPTER_COUNT / 2)))
  // With 番外 between them, 第5章 still goes on from 第4章.
  const isOfLine = ({ title }: ChapterRecord) => isSideStory(chapter.title) || !isSideStory(title)
  const behind = story
    .slice(position + 1)
    .filter(isOfLine)
    .slice(0, 2)

  const { itemOf, presentItem, presentPlan, tellersOf, plotOf, toldPlotOf, withOutcomes } = bookOf(book)
  const currentOutlineItem = presentItem(chapter.outlineItemId)
  const parts = tellersOf(currentOutlineItem?.id ?? '')
  const partIndex = parts.findIndex(({ id }) => id === chapter.id)
  const previousParts = parts.slice(0, Math.max(0, partIndex)).slice(-RELATED_CHAPTER_COUNT)

  const read = [opener, ...summarized, ...previousParts, ...related, ...behind]
  const texts = await readTexts([...new Set(read.flatMap((each) => each?.id ?? []))])
  const tellsPlot = (each: ChapterRecord) => each.id === chapter.id || !isNotice(each, texts.get(each.id))
  const { planAround } = bookOf({ ...book, chapters: story.filter(tellsPlot) })
  const next = behind.find(tellsPlot)
  const textOf = ({ id }: ChapterRecord) => withoutAuthorNote(texts.get(id) ?? '', tellsStory)
  const summarize = (each: ChapterRecord): ChapterSummary => ({
    title: each.title,
    ...toldPlotOf(each, texts.get(each.id), renamedIn(book)),
  })
  /** Others are told as a plan, beside their texts. */
  function outcomeOf(each: ChapterRecord) {
    const told = earlier.includes(each) && textOf(each) ? summarize(each) : undefined
    return told?.isPlan ? undefined : told
  }
  function preview(each: ChapterRecord, at: number, { length: count }: ChapterRecord[]): RelatedChapter {
    const told = summarize(each)
    const isSummedUp = told.summary && !told.isPlan
    const length = roomOnLine(told.summary ? PREVIEW_LENGTH : UNTOLD_PREVIEW)
    const isPlanned = told.summary || writtenText(itemOf(each)?.summary ?? '')
    const even = Math.max(length, isSummedUp ? 0 : LEAST_PREVIEW, isPlanned ? 0 : roomLeft)
    // Where texts without a plot are cut, the farthest loses most.
    const lack = told.summary ? 0 : 1 - even / UNTOLD_PREVIEW
    const room = Math.floor(even * (1 - lack + (lack * 2 * (at + 1)) / (count + 1)))
    const isFollowed = isDraft && each === previous && textOf(each).length > 0
    const text = collapseWhitespace(isFollowed ? textOf(each).slice(0, -ENDING_LENGTH) : textOf(each))
    return { ...told, preview: chapterWithin(text, room) + (isFollowed ? '（结尾原文另列）' : '') }
  }
  // One that was only created says nothing, and the chapter goes on from the one before it.
  const tells = (each: ChapterRecord) => tellsPlot(each) && (textOf(each) || summarize(each).summary)
  const told = related.filter(tells)
  function outlineOf(each: ChapterRecord): ChapterSummary {
    const told = summarize(each)
    const preview = told.summary ? '' : chapterWithin(textOf(each), roomOnLine(LEAST_PREVIEW))
    return preview ? { ...told, preview: collapseWhitespace(preview) } : told
  }
  const plots = new Map(summarized.filter(tellsPlot).map((each) => [outlineOf(each), each.id]))
  const summaries = nearestWithin([...plots.keys()], plots.size, roomOnLine(SUMMARIES_ROOM))
  const outlineItems = withOutcomes(planAround(chapter, presentPlan()), outcomeOf)
  // Four texts give up more than the plots take, so that the fullest request doesn't grow.
  const roomLeft = UNTOLD_PREVIEW - JSON.stringify([summaries, outlineItems]).length / 3
  const previous = [...summarized, ...told].findLast((each) => isOfLine(each) && tells(each))
  const isOneCount = volumesCountOn(story)
  const numbers = story.map((each) => ((isOneCount || each.volumeId === chapter.volumeId) && numberOf(each)) || 0)
  // What nobody has written between two of them. Somebody may write the eighth before the fourth, which tells what has happened
  // by then. What was deleted with its plot, or joined with another one, is not missing. What stands there blank is, and what is
  // left of 第71-80章.
  function missingBetween(...ends: [ChapterRecord, ChapterRecord]): ChapterEnding['missing'] {
    const [from = 0, to = 0] = ends.map((end) => story.findIndex(({ id }) => id === end.id))
    const [first = 0, last = 0] = [numbers[from], numbers[to]]
    const held = numbers.flatMap((number, at) => (number > first && number < last ? at : []))
    const isPlotOf = (end: ChapterRecord) => (item: OutlineItem) => item === itemOf(end) && !plannedRange(item)
    const [start = 0, end = 0] = ends.map((each) => book.outlineItems.findIndex(isPlotOf(each)))
    const isJoined = ({ id, status }: OutlineItem) => status === 'done' && tellersOf(id).length === 0
    const isWhole = start >= 0 && end > start && book.outlineItems.slice(start + 1, end).every(isJoined)
    const isMissing = held.length > 0 ? held.every((at) => at > from && at < to) : !isWhole
    return first > 0 && last > first + 1 && isMissing ? { first: first + 1, last: last - 1 } : undefined
  }
  // Of an item such as 第71-80章 the others may not be there yet.
  const { first = 1, last = 0 } = (currentOutlineItem && plannedRange(currentOutlineItem)) ?? {}
  const planned = Array.from({ length: last - first + 1 }, (_, at) => first + at)
  const unwritten = planned.filter((number) => !numbers.includes(number))
  const split: OutlineChapterSplit = {
    currentPart: partIndex + 1 + unwritten.filter((number) => number < (numbers[position] ?? 0)).length,
    totalParts: parts.length + unwritten.length,
    previousParts: previousParts.map(preview),
  }

  const volume = book.outlineVolumes.find(({ id }) => id === chapter.volumeId)
  const isEarlyEnd = next && isClosingUnit(next.title) && findNextItem(chapter.volumeId, book)

  return {
    // The story's state counts what was kept of a deleted chapter, too.
    chapterIndex: book.chapters.findIndex(({ id }) => id === chapter.id) + 1,
    // Whoever writes it anew goes by the plan, not by the text that it replaces.
    chapter: { ...chapter, summary: plotOf(chapter) },
    chapterVolume: volume && toldVolume(volume, book),
    currentOutlineItem,
    outlineItems,
    outlineChapterSplit: partIndex >= 0 && split.totalParts > 1 ? split : null,
    relatedChapters: told.map(preview),
    earlierChapterSummaries: summaries.map((each) => ({ ...each, id: plots.get(each) })),
    novelOpenerSummary: opener ? { ...summarize(opener), id: opener.id } : null,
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
    // Where more has to be written before it, the chapter would be told who the murderer is.
    textBehind:
      next && textOf(next) && !isEarlyEnd && !missingBetween(chapter, next)
        ? { title: next.title, openingText: textOf(next).slice(0, OPENING_LENGTH) }
        : null,
    lastUntoldId: (related.findLast((each) => textOf(each) && !summarize(each).summary) ?? distant.at(-1))?.id,
  }
}
