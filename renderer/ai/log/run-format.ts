import { MAX_AI_RUNS_PER_PROJECT } from '@shared/knowledge/ai-runs'
import type { AiRunRecord, AiRunUsage } from '@shared/knowledge/types'
import { formatUsedKnowledge } from '@shared/knowledge/used-knowledge'
import { trimmedText } from '@shared/values'

const TWO = '2-digit'
const TIME_FORMAT = new Intl.DateTimeFormat('zh-CN', { month: TWO, day: TWO, hour: TWO, minute: TWO, second: TWO })
const READING_TOOLS = ['read_project_data', 'read_chapter', 'list_chapters', 'search_project']
const STAGE_LABELS = new Map([
  ['local-preparation', '本地准备'],
  ['stream-processing', '本地流处理'],
  ['model-or-response', '模型/响应'],
])
const SOURCE_LABELS = new Map([
  ['local', '本地'],
  ['network', '网络'],
  ['provider', '供应商'],
])

const FINISH_REASONS = new Map([
  ['length', '达到输出上限'],
  ['content-filter', '被模型服务的内容审核中断'],
])

export const RUN_MARKS = {
  running: { fill: 'busy', tone: 'primary', label: '运行中' },
  success: { fill: 'full', tone: 'success', label: '成功' },
  error: { fill: 'failed', tone: 'danger', label: '失败' },
  canceled: { fill: 'open', tone: 'neutral', label: '已取消' },
} as const

/** A run with the names of what it belongs to. */
export interface LoggedRun {
  run: AiRunRecord
  projectTitle: string
  chapterTitle: string
}

export function formatTime(time = ''): string {
  if (!time) return '未记录'
  const date = new Date(time)
  return Number.isNaN(date.getTime()) ? time : TIME_FORMAT.format(date)
}

export function formatDuration(ms?: number): string {
  if (ms === undefined) return '未记录'
  if (ms < 1000) return `${Math.round(ms)} 毫秒`
  if (ms < 60_000) return `${(ms / 1000).toFixed(1)} 秒`
  return `${Math.floor(ms / 60_000)} 分 ${Math.floor(ms / 1000) % 60} 秒`
}

export function formatTokenUsage({ totalTokens, promptTokens = 0, completionTokens = 0 }: AiRunUsage = {}): string {
  const parts = [
    totalTokens && `总 ${totalTokens} tokens`,
    (promptTokens || completionTokens) && `输入 ${promptTokens} / 输出 ${completionTokens}`,
  ]
  return parts.filter(Boolean).join(' · ') || '未记录 token'
}

function toolReadStats({ toolCalls = [] }: AiRunRecord): { reads: number; hits: number } {
  const reads = toolCalls.filter(({ tool, status }) => status === 'ok' && READING_TOOLS.includes(tool))
  const hits = reads.filter(({ tool, args }) => tool !== 'search_project' || trimmedText(args.query))
  return { reads: reads.length, hits: hits.length }
}

export function diagnosticLabel({ diagnostic }: AiRunRecord): string {
  if (!diagnostic) return ''
  const { stage, source, errorCode = '' } = diagnostic
  const parts = [STAGE_LABELS.get(stage) ?? '未知阶段', SOURCE_LABELS.get(source) ?? '未知来源', errorCode]
  return parts.filter((part) => part !== '').join(' · ')
}

/** A long book has cost more than its last runs tell. */
function isAnyLogFull(runs: readonly AiRunRecord[]): boolean {
  const counts = new Map<string, number>()
  for (const { projectId } of runs) counts.set(projectId, (counts.get(projectId) ?? 0) + 1)
  return [...counts.values()].some((count) => count >= MAX_AI_RUNS_PER_PROJECT)
}

export function summarizeRuns(runs: readonly AiRunRecord[]): string {
  const failed = runs.filter(({ status }) => status === 'error').length
  const tokens = runs.reduce((sum, { usage }) => sum + (usage?.totalTokens ?? 0), 0)
  const parts = [
    `共 ${runs.length} 条`,
    failed && `${failed} 条失败`,
    tokens && `${tokens.toLocaleString('zh-CN')} tokens`,
    isAnyLogFull(runs) && `每部作品只留最近 ${MAX_AI_RUNS_PER_PROJECT} 条`,
  ]
  return parts.filter(Boolean).join(' · ')
}

/** What the detail view lists; facts that the run does not have are left out. */
export function runFacts({ run, projectTitle, chapterTitle }: LoggedRun): [name: string, value: string][] {
  const { reads, hits } = toolReadStats(run)
  const facts: [string, string][] = [
    ['项目', projectTitle],
    ['关联章节', chapterTitle],
    ['模型', run.model],
    ['时间', `${formatTime(run.startedAt)} · ${formatDuration(run.durationMs)}`],
    ['用量', formatTokenUsage(run.usage)],
    ['其中思考', run.usage?.reasoningTokens ? `${run.usage.reasoningTokens} tokens` : ''],
    ['缓存命中', run.usage?.cachedInputTokens ? `${run.usage.cachedInputTokens} tokens` : ''],
    ['使用知识', formatUsedKnowledge(run.usedKnowledge)],
    ['使用技能', run.usedSkills.join('、')],
    ['工具调用', run.toolCalls?.length ? `共 ${run.toolCalls.length} 次 · 读取 ${reads} 次 · 命中 ${hits} 次` : ''],
    ['格式修复', run.repairTriggered ? '回答缺少内容，已让 AI 补过一次' : ''],
    ['结束原因', FINISH_REASONS.get(run.finishReason ?? '') ?? ''],
    ['错误信息', run.error],
    ['原因', run.diagnostic?.reason ?? ''],
    ['诊断', diagnosticLabel(run)],
    ['记录编号', run.id],
  ]
  return facts.filter(([, value]) => value)
}
