import {
  cleanEpisodeTitleBody,
  extractShortDramaEpisodeNumber,
  hasOwnName,
  resolveShortDramaEpisodeTitle,
} from '@shared/chapters/episode-titles'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { groupBy, uniqueTrimmedList } from '@shared/values'
import { normalizeSearchValue } from './name-index'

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

const unitOf = (title: string) => /^第[^\s：:]{1,9}?([章节集回])/.exec(title)?.[1]

/**
 * Assets name their chapters by the titles of the time when they were found. Answers today's titles in the book's order:
 * a name finds its chapter, which may have another number by now, and else the number does. What fits none stays, such as
 * a chapter of the novel from which a drama was made.
 */
export function createCurrentTitles(chapters: readonly { title: string }[]): (titles: readonly string[]) => string[] {
  const today = uniqueTrimmedList(chapters.map(({ title }) => title))
  const places = new Map(today.map((title, place) => [title, place]))
  const byName = groupBy(today.filter(hasOwnName), cleanEpisodeTitleBody)
  function currentOf(title: string): string {
    if (places.has(title)) return title
    const [namesake, ...others] = byName.get(cleanEpisodeTitleBody(title)) ?? []
    if (namesake && others.length === 0) return namesake
    const renamed = resolveShortDramaEpisodeTitle(title, today)
    return unitOf(renamed) === unitOf(title) ? renamed || title : title
  }
  const placeOf = (title: string) => places.get(title) ?? today.length
  return (titles) => uniqueTrimmedList(uniqueTrimmedList(titles).map(currentOf)).sort((a, b) => placeOf(a) - placeOf(b))
}
