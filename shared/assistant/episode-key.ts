import { unitNumberOf } from '@shared/outline/next-number'
import { withoutWhitespace } from '@shared/text/plain-text'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { normalizeLookupKey } from '@shared/text/unit-titles'
import { asText } from '@shared/values'

/** 【第9集】 and 《夜渡》第9集 are headed by their number. 回顾第9集 has another's. */
const BEFORE_NUMBER = /^(?:《[^》]*》|[^\p{L}\p{N}])*(?=第|Episode)/iu
/** That of 第2集（上）, also where it is written 第2集：（上）. */
const PART = /集[】\s：:]*(?:[（(【]\s*([上中下一二三四\d])\s*[集篇部]?\s*[）)】]|([上中下])(?![\p{L}\p{N}]))/u

/** Equal for two titles of one outline item: 第十二集：重逢 and Episode 12 both give `episode:12`, 第二章 雪夜 is 第2章：雪夜. */
export function extractEpisodeKey(title: unknown): string {
  const text = asText(title)
  const number = BEFORE_NUMBER.test(text) && extractNumberedUnit(text, '集')
  if (!number) return normalizeLookupKey(text)
  const [, marked, part = marked] = PART.exec(text) ?? []
  return part ? `episode:${number}:${part}` : `episode:${number}`
}

/** Every volume may have its own 尾声 or 第1章, but an episode's number counts through the whole drama. */
export function extractOutlineKey(title: unknown, volume: unknown): string {
  const key = extractEpisodeKey(title)
  const name = asText(volume)
  if (!key || !name || key.startsWith('episode:')) return key
  return `${key}\n${extractNumberedUnit(name, '卷') ?? withoutWhitespace(name).toLowerCase()}`
}

/** Whether an update gives its item another number. */
export function isNumberedAnew({ matchTitle, title }: { matchTitle?: unknown; title?: unknown }): boolean {
  const [before, after] = [matchTitle, title].map((text) => unitNumberOf(asText(text)))
  return before !== undefined && after !== undefined && before !== after
}
