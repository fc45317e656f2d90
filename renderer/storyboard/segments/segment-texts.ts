import { EMOTION_IMPACT_ROUTE, STORYBOARD_MODULES } from '@shared/storyboard/catalog'
import type { ResolvedSegmentRepairScope } from '@shared/storyboard/repair-scope'
import { isScriptChange } from '@shared/storyboard/script-changes'
import type { StoryboardRouteId, StoryboardSoftCheckReport } from '@shared/storyboard/types'

export interface ReviewState {
  checking: boolean
  stale: boolean
  report?: Pick<StoryboardSoftCheckReport, 'status' | 'error' | 'issues'>
}

export const isReviewComplete = ({ report, checking, stale }: ReviewState) =>
  report?.status === 'completed' && !checking && !stale

/** Empty when the review is complete. */
export function reviewNotice(state: ReviewState): string {
  if (state.checking) return '正在软校验，分镜原稿已保存。'
  if (isReviewComplete(state)) return ''
  if (state.stale) return '检查结果已过期，当前分镜待重新复核。'
  if (state.report?.issues.some(isScriptChange)) return '正文在这份分镜之后改过。有提示的几段还没有跟上，其余不用动。'
  return `软校验尚未完成，分镜原稿已保存。${state.report?.error || '可继续查看或编辑，或重新软校验。'}`
}

export function issueCountLabel(count: number, state: ReviewState): string {
  if (count) return `${count} 项提示`
  if (isReviewComplete(state)) return '未见提示'
  return state.checking ? '复核中' : '待复核'
}

function moduleName(id: StoryboardRouteId): string {
  if (id === EMOTION_IMPACT_ROUTE) return '极端情绪冲击'
  return STORYBOARD_MODULES.find((module) => module.id === id)?.label.split(/[／·]/, 1)[0] ?? id
}

/** What the rewrite of a segment will load. */
export function repairScopeLabel({ modules, useWuxi, droppedWuxi }: ResolvedSegmentRepairScope): string {
  const loading = droppedWuxi ? '跳过武戏加速' : '按段加载'
  return [...modules.map(moduleName), useWuxi ? '武戏增强' : loading].join(' · ')
}
