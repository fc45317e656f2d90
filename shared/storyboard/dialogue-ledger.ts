// The errors thrown here go back to the planning model as feedback.
import { SAYS_NONE } from '@shared/ai/reply-values'
import { countShortDramaDialogueCharacters } from '@shared/screenplay/spoken-characters'
import { isRecord, trimmedText } from '@shared/values'
import { cleanPlanText } from './plan-text'
import { twoDigits } from './segments'
import { STORYBOARD_CHECK_LIMIT } from './soft-check-report'
import type { StoryboardDialogueLedgerEntry } from './types'

const MAX_LEDGER_ENTRIES = 2000

export function dialogueIdOf(number: number): string {
  return `D${twoDigits(number)}`
}

/** d7 and D007 become D07; the empty text for anything that is no dialogue id. */
export function normalizeDialogueId(value: unknown): string {
  const number = Number(/^D0*(\d{1,4})$/i.exec(trimmedText(value))?.[1])
  return number > 0 ? dialogueIdOf(number) : ''
}

/** D01–D03 stands for three, and 无 for none. */
function idsNamedBy(entry: unknown): unknown[] {
  if (typeof entry === 'number') return [dialogueIdOf(entry)]
  if (trimmedText(entry) && SAYS_NONE.test(trimmedText(entry))) return []
  const [, first, last] = /^D0*(\d{1,4})\s*[-–—~～至到]\s*D?0*(\d{1,4})$/i.exec(trimmedText(entry)) ?? []
  const count = Number(last) - Number(first) + 1
  return count > 0 && count <= MAX_LEDGER_ENTRIES
    ? Array.from({ length: count }, (_, index) => dialogueIdOf(Number(first) + index))
    : [entry]
}

export function normalizeDialogueIds(value: unknown): string[] {
  if (value === undefined || value === null) return []
  const entries = typeof value === 'string' ? value.split(/[、，,\s]+/).filter(Boolean) : value
  if (!Array.isArray(entries)) throw new Error('阶段1 dialogueIds 必须是编号数组。')
  const ids = entries.flatMap(idsNamedBy).map((entry) => {
    const id = normalizeDialogueId(entry)
    if (!id) throw new Error(`阶段1台词分桶编号无效：${cleanPlanText(entry, 40) || '空编号'}，请使用 D01 格式。`)
    return id
  })
  return [...new Set(ids)]
}

function ledgerText(value: unknown, preserve: boolean): string {
  const fits = typeof value === 'string' && value.length <= STORYBOARD_CHECK_LIMIT
  return preserve && fits ? value : cleanPlanText(value, STORYBOARD_CHECK_LIMIT)
}

/** With `preserveSourceText` the lines stay as the screenplay has them, character for character. */
export function normalizeDialogueLedger(
  value: unknown,
  preserveSourceText = false,
): StoryboardDialogueLedgerEntry[] | undefined {
  if (value === undefined || value === null) return undefined
  if (!Array.isArray(value)) throw new Error('阶段1 dialogueLedger 必须是数组。')
  if (value.length > MAX_LEDGER_ENTRIES) throw new Error(`阶段1台词账本超过单集上限（${MAX_LEDGER_ENTRIES}条）。`)
  const seen = new Set<string>()
  return value.map((entry, index) => {
    if (!isRecord(entry)) throw new Error('阶段1台词账本存在无效条目。')
    const id = entry.id === undefined ? dialogueIdOf(index + 1) : normalizeDialogueId(entry.id)
    if (!id) throw new Error('阶段1台词账本编号无效，请使用 D01 格式。')
    if (seen.has(id)) throw new Error(`阶段1台词账本存在重复编号：${id}。`)
    seen.add(id)
    const text = ledgerText(entry.text, preserveSourceText)
    if (!text.trim()) throw new Error(`阶段1台词账本 ${id} 缺少台词原文。`)
    return { id, speaker: cleanPlanText(entry.speaker, 120), text, charCount: countShortDramaDialogueCharacters(text) }
  })
}

/** Each line goes to one segment, in rising order; gaps are allowed. Gives the ids that were allocated. */
export function validateDialogueAllocation(segments: readonly { dialogueIds?: readonly string[] }[]): Set<string> {
  const allocated = new Set<string>()
  let previous = 0
  for (const id of segments.flatMap(({ dialogueIds = [] }) => dialogueIds)) {
    const number = Number(id.slice(1))
    if (allocated.has(id)) throw new Error(`阶段1台词分桶重复分配：${id} 出现在多个视频段。`)
    if (number <= previous) throw new Error(`阶段1台词分桶顺序倒挂：${id} 未按视频段递增分配。`)
    allocated.add(id)
    previous = number
  }
  return allocated
}
