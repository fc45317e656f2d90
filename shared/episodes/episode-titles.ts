import { extractEnglishEpisodeNumber, parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { normalizeSearchValue } from './name-index'

const NUMBERED_TITLE = new RegExp(String.raw`第\s*(${UNIT_NUMBER_TOKEN_PATTERN})\s*[章节集]`)

export function parseEpisodeNumberToken(token: string): number | null {
  return parseUnitNumberToken(token) ?? null
}

/** 章, 节 and 集 count alike: assets extracted from a novel's chapters serve the episodes of the same number. */
export function extractEpisodeNumber(title: string): number | null {
  const token = NUMBERED_TITLE.exec(title)?.[1]
  return token ? parseEpisodeNumberToken(token) : (extractEnglishEpisodeNumber(title) ?? null)
}

/** Equal for two titles of one episode: its number when the title has one, else the bare title. Empty for no title. */
export function episodeTitleKey(title: string): number | string {
  const text = normalizeSearchValue(title)
  return extractEpisodeNumber(text) ?? text.replaceAll(' ', '')
}

export function titleMatchesEpisode(episodeTitle: string, candidate: string): boolean {
  const key = episodeTitleKey(episodeTitle)
  return key !== '' && key === episodeTitleKey(candidate)
}
