import type { FusionEpisodeGroup, FusionEpisodeSlot, FusionSourceSnapshot } from '@shared/fusion/types'

export const REVIEW_STATUS_LABELS: Record<FusionEpisodeGroup['reviewStatus'], string> = {
  idle: '未生成',
  running: '正在生成',
  ready: '待确认',
  approved: '已确认',
  stale: '待更新',
}

type Progress = { fill: 'open' | 'half' | 'most' | 'full'; label: string }

export function outlineProgress({ draft, dirty }: FusionEpisodeSlot): Progress {
  if (!draft) return { fill: 'open', label: '未生成' }
  if (dirty) return { fill: 'half', label: '待更新' }
  return draft.status === 'confirmed' ? { fill: 'full', label: '已确认' } : { fill: 'most', label: '候选' }
}

export function scriptProgress({ scriptDraft }: FusionEpisodeSlot): Progress {
  if (!scriptDraft) return { fill: 'open', label: '未生成' }
  if (scriptDraft.status === 'stale') return { fill: 'half', label: '待更新' }
  return scriptDraft.status === 'confirmed' ? { fill: 'full', label: '已确认' } : { fill: 'most', label: '候选' }
}

/** Which episodes of the group a block reaches. Only a card counts in episodes of this project. */
export function coverageLabel(
  { startEpisode, endEpisode }: FusionEpisodeGroup,
  { cardId, startUnit, endUnit }: FusionSourceSnapshot,
  unit: string,
): string {
  if (!cardId) return '全组参考'
  const first = Math.max(startEpisode, startUnit || startEpisode)
  const last = Math.min(endEpisode, endUnit || endEpisode)
  if (first > last) return '范围不在本组'
  return first === last ? `第${first}${unit}` : `第${first}-${last}${unit}`
}
