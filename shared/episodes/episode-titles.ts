import { cleanEpisodeTitleBody, extractShortDramaEpisodeNumber, hasOwnName } from '@shared/chapters/episode-titles'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { groupBy } from '@shared/values'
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

const nameKeyOf = (title: string) =>
  hasOwnName(title) ? normalizeSearchValue(cleanEpisodeTitleBody(title)).replaceAll(' ', '') : ''

/**
 * Reads titles that were recorded earlier. One whose name a present episode bears means that episode, whatever its number
 * is by now, and no other of the same number. Any other means its number.
 */
export function recordedTitleReader(episodeTitles: readonly string[] = []): (title: string) => number | string {
  const named = groupBy(episodeTitles, nameKeyOf)
  return (title) => {
    const name = nameKeyOf(title)
    const namesakes = (name && named.get(name)) || []
    const numberedAlike = namesakes.filter((other) => titleMatchesEpisode(other, title))
    const [meant, ...others] = numberedAlike.length > 0 ? numberedAlike : namesakes
    return meant && others.length === 0 ? presentTitleKey(meant) : episodeTitleKey(title)
  }
}

/** No recorded title gives it unless it means this very episode. */
export const presentTitleKey = (title: string): string => `=${title}`
