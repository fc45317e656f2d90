// Cards name chapters by title. Which chapter that is stands beside it, since another one may bear the title later.
import type { ChapterRecord, WithTitledChapters } from '@shared/chapters/types'
import { createChapterFinder } from '@shared/episodes/episode-titles'
import type { AssetExtractionRecord } from '@shared/extraction/types'
import { CARD_LISTS } from '@shared/images/file-fields'
import { withNamedUnits } from '@shared/text/unit-titles'
import { groupBy, isSameValue, uniqueBy, uniqueTrimmedList } from '@shared/values'
import type { ProjectWorkspace } from './types'

const CARDS = Object.values(CARD_LISTS)
const TITLES = ['firstSeenTitle', 'chapterTitle', 'chapterTitles']
/** From which episode on somebody wears something stands in the words of its author. */
const NOTES = ['deltaDescription']

const withTitles = <Card>(card: Card, presentOf: (title: string) => string): Card =>
  JSON.parse(
    JSON.stringify(card, (key, value) => {
      if (NOTES.includes(key)) return withNamedUnits(value, presentOf)
      if (!TITLES.includes(key)) return value
      return Array.isArray(value) ? uniqueTrimmedList(value.map(presentOf)) : presentOf(value)
    }),
  )

/** The chapters that were read, as what was found in them calls them. */
export interface Findings {
  processedChapters?: readonly Pick<AssetExtractionRecord, 'chapterId' | 'chapterTitle'>[]
}

/** What was found, under the titles that its chapters have `now`, as cards have them. Namesakes keep the one that they had. */
export function underPresentTitles<Found extends Findings>(
  found: Found,
  now: readonly Pick<ChapterRecord, 'id' | 'title'>[],
): Found {
  const { processedChapters: read = [] } = found
  const titles = new Map(now.map(({ id, title }) => [id, title]))
  const present = new Set(read.map(({ chapterId }) => titles.get(chapterId)))
  const byTitle = groupBy(read, ({ chapterTitle }) => chapterTitle)
  function presentOf(title: string): string {
    const [chapter, ...namesakes] = byTitle.get(title) ?? []
    if (!chapter || namesakes.length > 0) return title
    // Where the chapter is gone, another one may have its title by now.
    return titles.get(chapter.chapterId) || (present.has(title) ? '' : title)
  }
  const isPresent = read.every(({ chapterTitle }) => presentOf(chapterTitle) === chapterTitle)
  return isPresent ? found : withTitles(found, presentOf)
}

/** Notes on a card which chapters its titles mean, while no other one bears them. */
export function tyingCardsTo(chapters: readonly Pick<ChapterRecord, 'id' | 'title'>[]) {
  const finderOf = createChapterFinder(chapters)
  return <Card extends WithTitledChapters>(card: Card): Card => {
    const find = finderOf(card)
    const ids = new Map<string, string>()
    withTitles(card, (title) => {
      const chapter = find(title)
      if (chapter) ids.set(title, chapter.id)
      return title
    })
    const titledChapters = [...ids].map(([title, chapterId]) => ({ title, chapterId }))
    return isSameValue(titledChapters, card.titledChapters ?? []) ? card : { ...card, titledChapters }
  }
}

function withCards(held: ProjectWorkspace, lists: typeof CARDS, change: ReturnType<typeof tyingCardsTo>) {
  const changed = lists.map((list) => [list, held[list].map((card) => change(card))])
  return { ...held, ...Object.fromEntries(changed) } as ProjectWorkspace
}

/** Whoever has written a card. */
export function withTiedCards(held: ProjectWorkspace, next: ProjectWorkspace): ProjectWorkspace {
  const lists = CARDS.filter((list) => held[list] !== next[list])
  if (lists.length === 0) return next
  const known = new Set<object>(lists.flatMap((list): object[] => held[list]))
  const tie = tyingCardsTo(next.chapters)
  return withCards(next, lists, (card) => (known.has(card) ? card : tie(card)))
}

/** The cards with the titles that chapters have got since `before`. */
export function withPresentTitles(held: ProjectWorkspace, before: readonly Pick<ChapterRecord, 'id' | 'title'>[]) {
  const tie = tyingCardsTo(before)
  const now = new Map(held.chapters.map(({ id, title }) => [id, title]))
  const changed = new Set(before.flatMap(({ id, title }) => (now.get(id) === title ? [] : [id, now.get(id)])))
  return withCards(held, CARDS, (card) => {
    const tied = tie(card)
    const chapters = (tied.titledChapters ?? []).filter(({ chapterId }) => now.has(chapterId))
    if (!chapters.some(({ title, chapterId }) => changed.has(chapterId) || changed.has(title))) return card
    const titles = new Map(chapters.map(({ title, chapterId }) => [title, now.get(chapterId)?.trim() || title]))
    const presentOf = (title: string) => titles.get(title) ?? title
    const present = chapters.map(({ title, chapterId }) => ({ title: presentOf(title), chapterId }))
    const titledChapters = uniqueBy(present, ({ chapterId }) => chapterId)
    // While the author renumbers one after the other, two have one title: the card waits for the last.
    if (uniqueBy(titledChapters, ({ title }) => title).length < titledChapters.length) return tied
    return { ...withTitles(card, presentOf), titledChapters }
  })
}
