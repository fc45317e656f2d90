import { trimmedText } from '@shared/values'
import type { CharacterRecord } from './types'

/** A batch knows these words, and tries again. */
export const INCOMPLETE_APPEARANCE = '外型结构化结果不完整：'

const MIN_LENGTH = 20
const PLACEHOLDER = /待(?:补充|完善|设定|填写)|暂无(?:描述|说明|资料)|占位(?:符|文)|\b(?:TODO|TBD)\b/i

/** Why no picture can be drawn from the text. It asks for no face or clothes: animals and crowds have one too. */
export function reviewCharacterBaseAppearanceCompleteness(record: { appearanceDescription?: string }): string[] {
  const text = trimmedText(record.appearanceDescription)
  const placeholder = PLACEHOLDER.exec(text)?.[0]
  return [text.length < MIN_LENGTH && `描述不足 ${MIN_LENGTH} 字`, placeholder && `含有占位词“${placeholder}”`].flatMap(
    (problem) => (problem ? INCOMPLETE_APPEARANCE + problem : []),
  )
}

export function hasCompleteAppearance(record: { appearanceDescription?: string }): boolean {
  return reviewCharacterBaseAppearanceCompleteness(record).length === 0
}

function withoutPlaceholders(text: string): string {
  const clauses = text.match(/[^，,；;。\n]+[，,；;。\n]*/g) ?? []
  const words = clauses.filter((clause) => !PLACEHOLDER.test(clause)).join('')
  return words.trim().replace(/[，,；;]$/, '。')
}

/** The author's own words with an answer behind them. Clauses that only hold a place tell nothing, in neither. */
export function completedAppearance(own: string, answer: string): string {
  const kept = withoutPlaceholders(own)
  const found = PLACEHOLDER.test(answer) ? withoutPlaceholders(answer) : answer
  return found.includes(kept) ? found : [kept, found].filter(Boolean).join('\n')
}

/** Nobody whom the author wants no pictures of, such as a narrator. Any mode but "all" takes only those who lack a usable appearance text or a picture. */
export function resolveCharacterBatchTargetIds(characters: readonly CharacterRecord[], mode: string): string[] {
  return characters
    .filter(({ id, name, assetEligible }) => id.trim() && name.trim() && assetEligible)
    .filter((record) => mode === 'all' || record.characterImages.length === 0 || !hasCompleteAppearance(record))
    .map(({ id }) => id)
}
