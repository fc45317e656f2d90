import { withoutWhitespace } from '@shared/text/plain-text'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { asText } from '@shared/values'

/** Equal for two titles of one outline item: 第十二集：重逢 and Episode 12 both give `episode:12`. */
export function extractEpisodeKey(title: unknown): string {
  const text = asText(title)
  const number = extractNumberedUnit(text, '集')
  return number ? `episode:${number}` : withoutWhitespace(text).toLowerCase()
}

/** Every volume may have its own 尾声 or 第1章, but an episode's number counts through the whole drama. */
export function extractOutlineKey(title: unknown, volume: unknown): string {
  const key = extractEpisodeKey(title)
  const name = asText(volume)
  if (!key || !name || key.startsWith('episode:')) return key
  return `${key}\n${extractNumberedUnit(name, '卷') ?? withoutWhitespace(name).toLowerCase()}`
}
