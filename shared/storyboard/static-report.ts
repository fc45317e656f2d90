// What the rules find in a storyboard, before any model has read it.
import { errorMessage, nowIso } from '@shared/values'
import { checkedSourceOf, hashStoryboardCheckText } from './check-text'
import { collectStoryboardStaticIssues } from './static-check'
import type { StoryboardOptions, StoryboardSoftCheckIssue, StoryboardSoftCheckReport } from './types'

export interface CheckedTexts {
  /** The episode's formal text. */
  source: string
  /** The storyboard. */
  output: string
  options: StoryboardOptions
  /** The model line to ask. */
  modelKey: string
  /** The storyboard before its first repair. */
  originalOutput?: string
}

export function createStoryboardStaticReport({
  source,
  output,
  options,
  modelKey,
  originalOutput,
}: CheckedTexts): StoryboardSoftCheckReport {
  let issues: StoryboardSoftCheckIssue[] = []
  let error = ''
  try {
    issues = collectStoryboardStaticIssues(output, options)
  } catch (cause) {
    error = errorMessage(cause, '规则检查未完成，保留分镜供人工核对。')
  }
  return {
    version: 1,
    status: error ? 'unavailable' : 'running',
    phase: 'review',
    checkedAt: nowIso(),
    ...checkedSourceOf(source),
    outputHash: hashStoryboardCheckText(output),
    modelKey,
    requestedModelKey: modelKey,
    reviewerRunIds: [],
    reviewerRoutes: [],
    checks: [],
    issues,
    initialIssues: issues,
    initialIssueCount: issues.length,
    repair: { attempted: false, applied: false, note: '规则检查已保存，正在后台轻量复核。' },
    ...(originalOutput !== undefined && { originalOutput }),
    ...(error && { error }),
  }
}

/** For a storyboard that no model reviews unless the author asks for it. */
export function createFinalStaticReport(texts: CheckedTexts): StoryboardSoftCheckReport {
  const report = createStoryboardStaticReport(texts)
  if (report.status !== 'running') return report
  const note = '已完成规则检查；自动后台软校验已关闭，可手动重新软校验。'
  return { ...report, status: 'incomplete', repair: { ...report.repair, note } }
}
