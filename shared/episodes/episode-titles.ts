import { ownNameOf } from '@shared/chapters/reimport'
import type { ChapterRecord, WithTitledChapters } from '@shared/chapters/types'
import { extractShortDramaEpisodeNumber } from '@shared/text/episode-titles'
import { normalizeSearchValue } from '@shared/text/search'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { readUnitTitle } from '@shared/text/unit-titles'
import { groupBy, recordList, uniqueTrimmedList } from '@shared/values'

/**
 * Equal for two titles of one episode: its number when the title has one, else the bare title. Empty for no title.
 * 章, 节, 集 and 回 count alike: assets extracted from a novel's chapters serve the episodes of the same number.
 */
export function episodeTitleKey(title: string): number | string {
  const text = normalizeSearchValue(title)
  return extractShortDramaEpisodeNumber(text) ?? extractNumberedUnit(text, '回') ?? text.replaceAll(' ', '')
}

export function titleMatchesEpisode(episodeTitle: string, candidate: string): boolean {
  const key = episodeTitleKey(episodeTitle)
  return key !== '' && key === episodeTitleKey(candidate)
}

type Titled = Pick<ChapterRecord, 'id' | 'title'>

/**
 * Answers the chapter that a title on a card means: the one that the card has stored beside it. Where it has none, the only one
 * with this very title, this name or this number.
 */
export function createChapterFinder(chapters: readonly Titled[]) {
  const titled = chapters.filter(({ title }) => title.trim())
  const byId = new Map(chapters.map((chapter) => [chapter.id, chapter]))
  /** Each card of a long book names hundreds of chapters. */
  const meant = new Map([...groupBy(titled, ({ title }) => title.trim())].map(([title, all]) => [title, onlyOf(all)]))
  let names: Map<string, Titled[]> | undefined
  let numbers: Map<number | string, Titled[]> | undefined

  function guess(title: string): Titled | undefined {
    names ??= groupBy(titled, ownNameOf)
    numbers ??= groupBy(titled, (chapter) => episodeTitleKey(chapter.title))
    const name = ownNameOf({ title })
    const numbered = onlyOf(numbers.get(episodeTitleKey(title)))
    const isOfUnit = numbered && readUnitTitle(numbered.title)?.unit === readUnitTitle(title)?.unit
    return (name && onlyOf(names.get(name))) || (isOfUnit ? numbered : undefined)
  }

  return ({ titledChapters }: WithTitledChapters) => {
    const stored = new Map(recordList(titledChapters).map((entry) => [entry.title, String(entry.chapterId)]))
    return (title: string) => {
      const known = byId.get(stored.get(title) ?? '')
      if (!known && !meant.has(title)) meant.set(title, guess(title))
      return known ?? meant.get(title)
    }
  }
}

const onlyOf = <T>(list: readonly T[] = []): T | undefined => (list.length === 1 ? list[0] : undefined)

/**
 * Answers today's titles for those on a card, in the book's order. What means no present episode stays, such as a chapter of
 * the novel from which a drama was made.
 */
export function createCurrentTitles(chapters: readonly Titled[]) {
  const finderOf = createChapterFinder(chapters)
  return (card: WithTitledChapters, titles: readonly string[]): string[] => {
    const find = finderOf(card)
    const present = new Set(titles.map((title) => find(title)?.title ?? title))
    return uniqueTrimmedList([...chapters.map(({ title }) => title).filter((title) => present.has(title)), ...present])
  }
}
