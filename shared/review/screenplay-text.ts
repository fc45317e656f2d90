// The result of any screenplay task as text for a conversation.

import { type DialogueDiagnosis, PLAIN_REPAIR_REPORT, type ScriptDoctorFinding } from '@shared/ai/tasks/screenplay'
import { withTextMarks } from '@shared/ai/text-marks'
import { asText, isRecord, recordList, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'

type Dimension = DialogueDiagnosis['dimensions'][number]

export const DIALOGUE_DIMENSION_LABELS: Record<string, string> = {
  'voice-print': '声线',
  subtext: '潜台词',
  'conflict-drive': '冲突驱动',
  'genre-voice': '题材语感',
  'information-efficiency': '信息效率',
  rhythm: '节奏',
  'memorable-line': '记忆点',
} satisfies Record<Dimension['id'], string>

export const DIALOGUE_VERDICT_LABELS = {
  pass: '通过',
  issue: '有问题',
  uncertain: '难以判断',
} satisfies Record<Dimension['status'], string>

export const DOCTOR_PRIORITY_LABELS = {
  'must-fix': '必须修改',
  recommended: '建议修改',
  debatable: '可以商榷',
} satisfies Record<ScriptDoctorFinding['priority'], string>

const DISAGREEMENT_LABELS = { high: '大', medium: '中', low: '小' }

/** Stored results may hold words of a model's own, which stay. */
const inWords = (labels: Record<string, string>, value: unknown) => labels[asText(value)] ?? asText(value)

const section = (heading: string, lines: string[]) => [heading, ...lines].join('\n')
const labelled = (label: string, text: string) => text && label + text

function reviewerEntry({ roleId, position, evidenceRefs }: UnknownRecord): string {
  const references = labelled('\n  证据引用：', trimmedList(evidenceRefs).join('；'))
  return `- ${asText(roleId) || '未命名视角'}｜${asText(position)}${references}`
}

export function evidenceText({ sourceText, isUnplaced }: { sourceText?: unknown; isUnplaced?: unknown }): string {
  const quotation = trimmedText(sourceText)
  if (!quotation) return '未提供'
  return isUnplaced ? `${quotation}（正文里没有找到这一句，请自行核对）` : quotation
}

function findingEntry(finding: UnknownRecord, index: number): string {
  const advice =
    trimmedText(finding.replacementText ?? finding.suggestion) || asText(finding.explanation ?? finding.reason)
  return [
    `${index + 1}. ${asText(finding.title) || '未命名问题'}`,
    labelled('｜优先级：', inWords(DOCTOR_PRIORITY_LABELS, finding.priority)),
    labelled('｜分歧：', inWords(DISAGREEMENT_LABELS, finding.disagreementLevel)),
    `\n   证据：${evidenceText(finding)}`,
    `\n   建议：${advice}`,
    labelled('\n   参与视角：', trimmedList(finding.reviewerRoleIds).join('、')),
  ].join('')
}

function dimensionLine({ id, status, note }: UnknownRecord): string {
  const verdict = inWords(DIALOGUE_VERDICT_LABELS, status) || DIALOGUE_VERDICT_LABELS.uncertain
  return `- ${inWords(DIALOGUE_DIMENSION_LABELS, id)}｜${verdict}${labelled('：', asText(note))}`
}

export function formatScreenplayResult(result: unknown): string {
  if (!isRecord(result)) return String(result ?? '')
  const { draftText, revisedText, reportMarkdown, synthesisMarkdown, diffMarkdown, dimensions } = result
  const report = trimmedText(reportMarkdown)
  const reviewers = recordList(result.reviewers).map(reviewerEntry)
  const findings = recordList(result.findings).map(findingEntry)
  const script = trimmedText(draftText ?? revisedText)
  const sections = [
    script ? withTextMarks(script) : trimmedText(reportMarkdown ?? synthesisMarkdown),
    revisedText && report !== PLAIN_REPAIR_REPORT && labelled('修订说明：\n', report),
    labelled('版本差异：\n', trimmedText(diffMarkdown)),
    Array.isArray(dimensions) && section('七维台词诊断：', recordList(dimensions).map(dimensionLine)),
    reviewers.length && section('会诊视角：', reviewers),
    findings.length && section('专项建议：', findings),
  ]
  return sections.filter(Boolean).join('\n\n') || JSON.stringify(result, null, 2)
}
