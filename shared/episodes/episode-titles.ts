import { extractShortDramaEpisodeNumber } from '@shared/chapters/episode-titles'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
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
