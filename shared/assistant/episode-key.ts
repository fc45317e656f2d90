import { parseUnitNumberToken, toAsciiDigits, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { asText } from '@shared/values'

const ENGLISH_EPISODE = /\bEpisode\s+(\d+)/i
const CHINESE_EPISODE = new RegExp(`第\\s*(${UNIT_NUMBER_TOKEN_PATTERN})\\s*集`)

export function normalizeOutlineTitleKey(title: unknown): string {
  return asText(title).replace(/\s+/g, '').toLowerCase()
}

/** Equal for two titles of one outline item: 第十二集：重逢 and Episode 12 both give `episode:12`. */
export function extractEpisodeKey(title: unknown): string {
  const text = toAsciiDigits(asText(title))
  const token = (ENGLISH_EPISODE.exec(text) ?? CHINESE_EPISODE.exec(text))?.[1]
  return token ? `episode:${parseUnitNumberToken(token) ?? token}` : normalizeOutlineTitleKey(title)
}
