import { withoutWhitespace } from '@shared/text/plain-text'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { asText } from '@shared/values'

/** Equal for two titles of one outline item: 第十二集：重逢 and Episode 12 both give `episode:12`. */
export function extractEpisodeKey(title: unknown): string {
  const text = asText(title)
  const number = extractNumberedUnit(text, '集')
  return number ? `episode:${number}` : withoutWhitespace(text).toLowerCase()
}
