// The kinds of review, and what the dialog tells of them before one starts.
import { isGpt56SolModel } from '@shared/ai/model-families'
import { executionChecksOf } from '@shared/review/batch-report'
import { describeLanePlan } from '@shared/review/concurrency'
import type { ShortDramaReviewBatchReport } from '@shared/review/types'
import type { ReviewScope } from '@shared/review/vocabulary'

export const REVIEW_TYPES = [
  { id: 'light', name: '轻量审阅', note: '台词、文字和可拍性。适合每写完一集就过一遍。' },
  { id: 'deep', name: '深度审阅', note: '另查剧情、动机、伏笔和情绪；多集时找出跨集问题。' },
  { id: 'dialogue-doctor', name: '台词医生', note: '只看台词，从七个维度给出可直接采纳的改法。' },
  { id: 'script-doctor', name: '剧本医生', note: '多个视角会诊本集结构，出一份独立报告。' },
] as const

export type ReviewType = (typeof REVIEW_TYPES)[number]['id']

export function describePlan(type: ReviewType, scope: ReviewScope, episodeCount: number, model: string): string {
  const lanes = describeLanePlan(model, episodeCount)
  const isGpt56 = isGpt56SolModel(model)
  const perEpisode = `逐集 HIGH、最多 24 条；关键跨集因果修复集${isGpt56 ? '保持 HIGH' : '使用既有深度档位'}`
  return {
    'script-doctor': '当前集独立结构会诊，检查剧情结构、人物动机和关键证据；结果保存为独立剧本报告，不自动修改正文',
    'dialogue-doctor': `${lanes}，逐集检查声线、潜台词、冲突驱动、题材语感、信息效率、节奏与记忆点；结果进入右栏逐卡处理`,
    light: `${lanes}，逐集 HIGH 检查台词与文字、调度与可拍性；不重新通读剧情与跨集逻辑`,
    deep: scope === 'chapter' ? perEpisode : `${isGpt56 ? 'HIGH' : '既有深度档位'} 全局通读 + ${lanes}；${perEpisode}`,
  }[type]
}

export function describeBaseline(report: ShortDramaReviewBatchReport | null): string {
  if (!report) return '未找到深度审阅基线。轻量审阅仍会使用项目概览、人物关系、硬约束、相邻集和当前正文运行。'
  if (report.schemaVersion === 1) {
    return '只找到旧版深度审阅；其覆盖状态未经独立任务验证，本轮不会作为可信基线。轻量审阅仍可运行。'
  }
  const checks = executionChecksOf(report).filter(({ method }) => method === 'ai')
  const done = checks.filter(({ status }) => status === 'completed')
  const coverage = `覆盖 ${report.completedChapterIds.length}/${report.chapterIds.length} 集`
  return `已找到深度基线：${coverage}，${done.length}/${checks.length} 个 AI 专项完成。未驳回诊断只作提示，只有已批准事实会作为授权设定。`
}
