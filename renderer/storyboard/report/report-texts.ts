// What the panel says about a soft check.
import { isRemoval, isScriptChange, takesSplit } from '@shared/storyboard/script-changes'
import type {
  StoryboardOptions,
  StoryboardSoftCheckEntry,
  StoryboardSoftCheckIssue,
  StoryboardSoftCheckPhase,
  StoryboardSoftCheckReport,
} from '@shared/storyboard/types'
import { secondsOf } from '../soft-check-runner'

export const CHECK_STATUS_LABELS: Record<StoryboardSoftCheckEntry['status'], string> = {
  checked: '已检查',
  uncertain: '待人工核对',
  'not-applicable': '本段不适用',
}

export const CONFIDENCE_LABELS: Record<StoryboardSoftCheckIssue['confidence'], string> = {
  high: '较明确',
  medium: '待核对',
  estimate: '估算提示',
}

const PHASE_LABELS: Record<StoryboardSoftCheckPhase, string> = {
  review: '独立复核',
  repair: '一次局部修正',
  verify: '修正后独立复查',
}

export const DIMENSION_LABELS: Record<StoryboardSoftCheckEntry['id'], string> = {
  structure: '镜头结构',
  source: '原文对齐',
  continuity: '连续性',
  emotion: '情绪表演',
  modules: '已选规则',
}

export const routeLabel = ({ focusedRoutingEnabled }: StoryboardOptions) =>
  focusedRoutingEnabled ? '聚焦分段（新B）' : '标准整集（原A）'

/** The first that applies; an unfinished check is told before an outdated one. */
export function reportHeading(
  report: StoryboardSoftCheckReport | undefined,
  { running, stale }: { running: boolean; stale: boolean },
): string {
  if (!report) return '尚无软校验记录 · 待人工检查'
  const changes = report.issues.filter(isScriptChange)
  if (changes.length > 0 && !running) {
    const remedy = changes.every(isRemoval) ? '可逐段删去' : '可逐段重修'
    return `正文改过 · 分镜有 ${changes.length} 处还没有跟上，${changes.some(takesSplit) ? '改动较大，要重新拆分' : remedy}`
  }
  if (report.status === 'running') return running ? '正在软校验 · 原分镜已保存' : '软校验尚未完成 · 已保留分镜'
  if (report.status === 'incomplete') return '软校验未完成 · 已保留分镜'
  if (report.status === 'unavailable') return '软校验暂不可用 · 已保留分镜'
  if (report.status === 'canceled') return '软校验已取消 · 已保留分镜'
  if (stale) return '软校验已过期 · 待重新核对'
  if (report.issues.length) return `软校验发现 ${report.issues.length} 项提示 · 待人工核对`
  return '软校验未发现问题 · 待人工体验'
}

/** Empty for a time that cannot be read. */
function checkTime({ checkedAt }: StoryboardSoftCheckReport): string {
  const time = new Date(checkedAt)
  return Number.isNaN(time.getTime()) ? '' : time.toLocaleString('zh-CN', { hour12: false })
}

/** The model that answered last. */
function reviewerLabel({ reviewerRoutes }: StoryboardSoftCheckReport): string {
  const last = reviewerRoutes?.at(-1)
  if (!last) return ''
  const model = last.modelName || last.modelKey.split('::').at(-1) || last.modelKey
  return last.modelProtocol === 'chat-completions' ? `${model} · 审稿兼容通道` : model
}

/** Facts of the run, in the order in which they are read. */
export function reportFacts(
  report: StoryboardSoftCheckReport,
  running: boolean,
  limits: { requestMs: number; totalMs: number },
): string[] {
  const { phase, status, elapsedMs, error, repair } = report
  const time = checkTime(report)
  const reviewer = reviewerLabel(report)
  const isUnderWay = running && status === 'running'
  const caution = `单次最多 ${secondsOf(limits.requestMs)} 秒，整轮最多 ${secondsOf(limits.totalMs)} 秒；失败请求不自动重试。`
  return [
    time && `检查时间：${time}`,
    isUnderWay && `当前阶段：${phase ? PHASE_LABELS[phase] : '准备复核'}。${caution}`,
    reviewer && `复核模型：${reviewer}`,
    !running && elapsedMs !== undefined && `本轮耗时：${secondsOf(elapsedMs)} 秒`,
    error,
    repair.attempted &&
      `局部修正：${repair.applied ? '已应用一次' : '未应用，保留原稿'}${repair.note && `。${repair.note}`}`,
  ].filter((fact): fact is string => !!fact)
}

/** A quote often begins with the mark of the list that its shot is written in. */
export const plainQuote = (quote: string) => quote.replace(/^\s*[-+*]\s+/, '')
