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

const unitOf = (title: string) => readUnitTitle(title)?.unit

type Titled = Pick<ChapterRecord, 'id' | 'title'>

/**
 * Answers the chapter that a title on a card means: the one that the card has stored beside it. Where it has none, the only one
 * with this very title, this name or this number.
 */
export function createChapterFinder(chapters: readonly Titled[]) {
  const titled = chapters.filter(({ title }) => title.trim())
  const byId = new Map(chapters.map((chapter) => [chapter.id, chapter]))
  const byTitle = groupBy(titled, ({ title }) => title.trim())
  const byName = groupBy(titled, ownNameOf)
  const byNumber = groupBy(titled, ({ title }) => episodeTitleKey(title))
  return (title: string, card?: WithTitledChapters): Titled | undefined => {
    const stored = recordList(card?.titledChapters).find((entry) => entry.title === title)
    const known = byId.get(String(stored?.chapterId)) ?? onlyOf(byTitle.get(title.trim()))
    if (known) return known
    const [name, number] = [ownNameOf({ title }), episodeTitleKey(title)]
    const namesakes = (name && byName.get(name)) || []
    const renamed = onlyOf(byNumber.get(number))
    return (
      onlyOf(namesakes.filter((other) => titleMatchesEpisode(other.title, title))) ??
      onlyOf(namesakes) ??
      (renamed && unitOf(renamed.title) === unitOf(title) ? renamed : undefined)
    )
  }
}

const onlyOf = <T>(list: readonly T[] = []): T | undefined => (list.length === 1 ? list[0] : undefined)

/**
 * Answers today's titles for those on a card, in the book's order. What means no present episode stays, such as a chapter of
 * the novel from which a drama was made.
 */
export function createCurrentTitles(chapters: readonly Titled[]) {
  const find = createChapterFinder(chapters)
  const places = new Map(uniqueTrimmedList(chapters.map(({ title }) => title)).map((title, place) => [title, place]))
  const placeOf = (title: string) => places.get(title) ?? places.size
  return (card: WithTitledChapters, titles: readonly string[]): string[] =>
    uniqueTrimmedList(titles.map((title) => find(title, card)?.title ?? title)).sort((a, b) => placeOf(a) - placeOf(b))
}
