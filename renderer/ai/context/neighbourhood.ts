// What a draft or the assistant must know of the chapters around it. The list says which these are, not their numbers.
import type { AppStore } from '@renderer/store'
import { chapterWithin, nearestWithin } from '@shared/ai/context-budget'
import type { ChapterEnding, ChapterSummary, RelatedChapter } from '@shared/ai/tasks/writing'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { findNextItem } from '@shared/chapters/outline-place'
import { plannedRange } from '@shared/chapters/outline-summary'
import type { ChapterRecord } from '@shared/chapters/types'
import { asidesOf } from '@shared/episodes/asides'
import { renamedIn } from '@shared/episodes/name-index'
import { createPeopleReader } from '@shared/episodes/people-in'
import { toldVolume } from '@shared/fusion/outline-volumes'
import { numberOf, volumesCountOn } from '@shared/outline/next-number'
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
type Around = ReturnType<typeof chaptersAround>
type Reading = ReturnType<typeof readingOf>

/** Plain texts by chapter id. Most bodies are not in memory, so `content` is never read here. */
type ReadTexts = (chapterIds: string[]) => Promise<Map<string, string>>

export const textsIn =
  (store: AppStore, projectId: string): ReadTexts =>
  async (ids) => {
    const loaded = await store.ensureChapterBodiesLoaded(ids, projectId)
    return new Map(loaded.map(({ id, content }) => [id, getPlainTextFromEditorContent(content)]))
  }

/** The chapters around one, in the list's order. What is a notice to the readers by its title is no part of the story. */
function chaptersAround(book: Book, chapter: ChapterRecord) {
  const chapters = chaptersOfBook(book.chapters, chapter.id)
  const { isNotice, isSideStory } = asidesOf({ chapters })
  const story = chapters.filter((each) => each.id === chapter.id || !isNotice(each))
  const position = story.findIndex(({ id }) => id === chapter.id)
  const earlier = story.slice(0, position)
  const [distant, related] = [earlier.slice(0, -RELATED_CHAPTER_COUNT), earlier.slice(-RELATED_CHAPTER_COUNT)]
  const summarizedFrom = Math.max(0, distant.length - SUMMARIZED_CHAPTER_COUNT)
  // The next chapters begin with the same list, which model servers bill at a tenth.
  const summarized = distant.slice(summarizedFrom - (summarizedFrom % (SUMMARIZED_CHAPTER_COUNT / 2)))
  // With 番外 between them, 第5章 still goes on from 第4章.
  const isOfLine = ({ title }: ChapterRecord) => isSideStory(chapter.title) || !isSideStory(title)
  const behind = story.filter((each, at) => at > position && isOfLine(each)).slice(0, 2)
  const isOneCount = volumesCountOn(story)
  const numbers = story.map((each) => ((isOneCount || each.volumeId === chapter.volumeId) && numberOf(each)) || 0)
  return { story, numbers, earlier, opener: distant[0], summarized, related, behind, isOfLine, isNotice }
}

/** The plot that the chapter tells, and which part of it. Of one such as 第71-80章 the others may not be there yet. */
function partOfPlot(book: Book, chapter: ChapterRecord, { numbers, earlier }: Around) {
  const { presentItem, tellersOf } = bookOf(book)
  const item = presentItem(chapter.outlineItemId)
  const parts = tellersOf(item?.id ?? '')
  const before = parts.findIndex(({ id }) => id === chapter.id)
  const { first = 1, last = 0 } = (item && plannedRange(item)) ?? {}
  const planned = Array.from({ length: last - first + 1 }, (_, at) => first + at)
  const unwritten = planned.filter((number) => !numbers.includes(number))
  const currentPart = before + 1 + unwritten.filter((number) => number < (numbers[earlier.length] ?? 0)).length
  const split = { currentPart, totalParts: parts.length + unwritten.length }
  const previousParts = parts.slice(0, Math.max(0, before)).slice(-RELATED_CHAPTER_COUNT)
  return { item, previousParts, split: before >= 0 && split.totalParts > 1 ? split : null }
}

/** What each chapter tells, by its text and its plan, and what has come of the plan. Some texts are notices under any title. */
function readingOf(book: Book, chapter: ChapterRecord, around: Around, texts: Map<string, string>) {
  const { toldPlotOf, presentPlan, withOutcomes } = bookOf(book)
  const plotOf = (each: ChapterRecord) => toldPlotOf(each, texts.get(each.id), renamedIn(book))
  const summarize = (each: ChapterRecord): ChapterSummary => ({ title: each.title, ...plotOf(each) })
  const tellsStory = (text: string) => !book.characters.length || createPeopleReader(book.characters)(text).length > 0
  const textOf = ({ id }: ChapterRecord) => withoutAuthorNote(texts.get(id) ?? '', tellsStory)
  const isStory = (each: ChapterRecord) => each.id === chapter.id || !around.isNotice(each, texts.get(each.id))
  // One that was only created says nothing, and the chapter goes on from the one before it.
  const saysSomething = (each: ChapterRecord) => isStory(each) && (textOf(each) || plotOf(each).summary)
  const { planAround } = bookOf({ ...book, chapters: around.story.filter(isStory) })
  // Others are told as a plan, beside their texts.
  const isSummedUp = (each: ChapterRecord) => around.earlier.includes(each) && textOf(each) && !plotOf(each).isPlan
  const outcomeOf = (each: ChapterRecord) => (isSummedUp(each) ? plotOf(each) : undefined)
  const outlineItems = withOutcomes(planAround(chapter, presentPlan()), outcomeOf)
  return { textOf, summarize, isStory, saysSomething, outlineItems }
}

/** What happens in a chapter farther back, or the ends of a text that nobody has summed up. */
function briefOf(chapter: ChapterRecord, { textOf, summarize }: Reading): ChapterSummary {
  const told = summarize(chapter)
  const preview = told.summary ? '' : chapterWithin(textOf(chapter), roomOnLine(LEAST_PREVIEW))
  return preview ? { ...told, preview: collapseWhitespace(preview) } : told
}

/** Tells chapters with as much of their texts as there is room for. The ending of `followed` has a place of its own. */
function createPreview(book: Book, { textOf, summarize }: Reading, roomLeft: number, followed?: ChapterRecord | null) {
  return (each: ChapterRecord, at: number, { length: count }: ChapterRecord[]): RelatedChapter => {
    const told = summarize(each)
    const length = roomOnLine(told.summary ? PREVIEW_LENGTH : UNTOLD_PREVIEW)
    const isPlanned = told.summary || writtenText(bookOf(book).itemOf(each)?.summary ?? '')
    const even = Math.max(length, told.summary && !told.isPlan ? 0 : LEAST_PREVIEW, isPlanned ? 0 : roomLeft)
    // Where texts without a plot are cut, the farthest loses most.
    const lack = told.summary ? 0 : 1 - even / UNTOLD_PREVIEW
    const room = Math.floor(even * (1 - lack + (lack * 2 * (at + 1)) / (count + 1)))
    const text = collapseWhitespace(textOf(each).slice(0, each === followed ? -ENDING_LENGTH : undefined))
    return { ...told, preview: chapterWithin(text, room) + (each === followed ? '（结尾原文另列）' : '') }
  }
}

/** What nobody has written between two chapters: the eighth, written before the fourth, tells what has happened by then. */
function missingBetween(book: Book, { story, numbers }: Around, ...ends: ChapterRecord[]): ChapterEnding['missing'] {
  const { itemOf, chapterOf } = bookOf(book)
  const [from = 0, to = 0] = ends.map((end) => story.findIndex(({ id }) => id === end.id))
  const [first = 0, last = 0] = [numbers[from], numbers[to]]
  const held = numbers.flatMap((number, at) => (number > first && number < last ? at : []))
  const plots = ends.map((end) => itemOf(end))
  const [start = 0, end = 0] = plots.map((item) => (item && !plannedRange(item) ? book.outlineItems.indexOf(item) : -1))
  const between = book.outlineItems.slice(start + 1, end)
  // What was deleted with its plot or joined with another one isn't missing. A blank one is, and what is left of 第71-80章.
  const isWhole = start >= 0 && end > start && between.every(({ id, status }) => status === 'done' && !chapterOf(id))
  const isMissing = held.length > 0 ? held.every((at) => at > from && at < to) : !isWhole
  return first > 0 && last > first + 1 && isMissing ? { first: first + 1, last: last - 1 } : undefined
}

/** A draft is told the ending that it goes on from in a place of its own, and not in that chapter's preview. */
export async function readNeighbourhood(book: Book, chapter: ChapterRecord, readTexts: ReadTexts, isDraft = false) {
  const around = chaptersAround(book, chapter)
  const { opener, summarized, related, behind } = around
  const { item, previousParts, split } = partOfPlot(book, chapter, around)
  const read = [opener, ...summarized, ...previousParts, ...related, ...behind].flatMap((each) => each?.id ?? [])
  const reading = readingOf(book, chapter, around, await readTexts([...new Set(read)]))
  const { textOf, summarize, isStory, saysSomething, outlineItems } = reading
  const told = related.filter(saysSomething)
  const previous = [...summarized, ...told].findLast((each) => around.isOfLine(each) && saysSomething(each)) ?? null
  const next = behind.find(isStory)
  const briefs = new Map(summarized.filter(isStory).map((each) => [briefOf(each, reading), each.id]))
  const summaries = nearestWithin([...briefs.keys()], briefs.size, roomOnLine(SUMMARIES_ROOM))
  // Four texts give up more than the plots take, so that the fullest request doesn't grow.
  const roomLeft = UNTOLD_PREVIEW - JSON.stringify([summaries, outlineItems]).length / 3
  const preview = createPreview(book, reading, roomLeft, isDraft && previous && textOf(previous) ? previous : null)
  const volume = book.outlineVolumes.find(({ id }) => id === chapter.volumeId)
  const isEarlyEnd = next && isClosingUnit(next.title) && findNextItem(chapter.volumeId, book)
  // Where more has to be written before it, the chapter would be told who the murderer is.
  const isNear = next && textOf(next) && !isEarlyEnd && !missingBetween(book, around, chapter, next)
  return {
    // The story's state counts what was kept of a deleted chapter, too.
    chapterIndex: book.chapters.findIndex(({ id }) => id === chapter.id) + 1,
    // Whoever writes it anew goes by the plan, not by the text that it replaces.
    chapter: { ...chapter, summary: bookOf(book).plotOf(chapter) },
    chapterVolume: volume && toldVolume(volume, book),
    ...{ currentOutlineItem: item, outlineItems },
    outlineChapterSplit: split && { ...split, previousParts: previousParts.filter(textOf).map(preview) },
    relatedChapters: told.map(preview),
    earlierChapterSummaries: summaries.map((each) => ({ ...each, id: briefs.get(each) })),
    novelOpenerSummary: opener ? { ...summarize(opener), id: opener.id } : null,
    // The last ending is the one to go on from; the trail only shows which ways of closing are used up.
    recentEndingsTrail: told.flatMap((each) => {
      const endingLine = textOf(each).replace(/^.*\n/s, '').slice(-ENDING_LINE_LENGTH)
      return endingLine && each !== previous ? { chapterTitle: each.title, endingLine } : []
    }),
    previous: previous && {
      ...summarize(previous),
      endingText: textOf(previous).slice(-ENDING_LENGTH),
      missing: missingBetween(book, around, previous, chapter),
    },
    next: next ? summarize(next) : null,
    textBehind: isNear ? { title: next.title, openingText: textOf(next).slice(0, OPENING_LENGTH) } : null,
    lastUntoldId: (related.findLast((each) => textOf(each) && !summarize(each).summary) ?? summarized.at(-1))?.id,
  }
}
