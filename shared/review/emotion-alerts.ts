// What the emotion ledger of a range suggests looking at again.
import { groupBy } from '@shared/values'
import type { EmotionLedgerEntry } from './types'

/** Fewer episodes than this make no pattern. */
const RUN_LENGTH = 3

const titlesOf = (entries: readonly EmotionLedgerEntry[]) => entries.map(({ chapterTitle }) => chapterTitle).join('、')
const isUnrewarded = ({ rewardStrength }: EmotionLedgerEntry) => rewardStrength === 'none'

function isPlateau(run: readonly EmotionLedgerEntry[]): boolean {
  const intensities = run.map(({ intensity }) => intensity)
  return Math.max(...intensities) - Math.min(...intensities) <= 1 && new Set(run.map(({ phase }) => phase)).size <= 2
}

/** Whether the promised rewards were given is for a reader to say: no ledger words them as the baseline does. */
export function deriveEmotionRhythmAlerts(ledger: readonly EmotionLedgerEntry[]): string[] {
  if (ledger.length < RUN_LENGTH) return []
  const runs = ledger.slice(RUN_LENGTH - 1).map((_, start) => ledger.slice(start, start + RUN_LENGTH))
  const dry = runs.find((run) => run.every(isUnrewarded))
  const flat = runs.find(isPlateau)
  const templates = groupBy(
    ledger,
    ({ phase, rewardKind, rewardStrength }) => `${phase}|${rewardKind}|${rewardStrength}`,
  )
  const repeated = [...templates.values()].find((group) => group.length >= RUN_LENGTH && !group.some(isUnrewarded))
  return [
    dry && `第 ${titlesOf(dry)} 连续无明确情绪回报，请结合题材允许低谷判断。`,
    flat && `第 ${titlesOf(flat)} 强度变化近似平台，需确认是否仍有新的选择、代价或后果。`,
    repeated &&
      `多集重复“${repeated[0]?.rewardKind || '同类回报'}”情绪模板（${titlesOf(repeated)}），请确认每次是否产生新的关系、认知、代价或后果。`,
  ].filter((alert) => typeof alert === 'string')
}
