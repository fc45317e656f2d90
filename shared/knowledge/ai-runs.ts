import {
  asRecord,
  asText,
  choice,
  idText,
  isRecord,
  numberInRange,
  recordList,
  scalarTextList,
  storedId,
  toIsoTimestamp,
  trimmedText,
  type UnknownRecord,
  withUnknownMembers,
} from '@shared/values'
import {
  AI_RUN_FAILURE_SOURCES,
  AI_RUN_STATUSES,
  type AiRunDiagnostic,
  type AiRunKnowledge,
  type AiRunOutput,
  type AiRunRecord,
  type AiRunUsage,
  KNOWLEDGE_DOCUMENT_SOURCE_TYPES,
} from './types'

export const MAX_AI_RUNS_PER_PROJECT = 200
export const MAX_OUTPUT_MEDIA = 16
const MAX_USED_SKILLS = 12
const MAX_SNIPPET_KEYWORDS = 12

const optionalText = (value: unknown) => (typeof value === 'string' ? value : undefined)

function normalizeUsage(usage: UnknownRecord): AiRunUsage {
  return {
    promptTokens: numberInRange(usage.promptTokens, 0),
    completionTokens: numberInRange(usage.completionTokens, 0),
    totalTokens: numberInRange(usage.totalTokens, 0),
    reasoningTokens: numberInRange(usage.reasoningTokens, 0),
    cachedInputTokens: numberInRange(usage.cachedInputTokens, 0),
  }
}

function normalizeOutput(output: UnknownRecord): AiRunOutput {
  return {
    text: optionalText(output.text),
    structuredJson: optionalText(output.structuredJson),
    expiresAt: optionalText(output.expiresAt),
    media: recordList(output.media)
      .map((media) => ({
        kind: choice(media.kind, ['video', 'audio'], 'image'),
        url: trimmedText(media.url),
        mimeType: optionalText(media.mimeType)?.trim(),
        posterUrl: optionalText(media.posterUrl)?.trim(),
        title: optionalText(media.title)?.trim(),
      }))
      .filter((media) => media.url)
      .slice(0, MAX_OUTPUT_MEDIA),
  }
}

function normalizeDiagnostic(run: UnknownRecord): AiRunDiagnostic {
  const { stage, source, errorName, errorCode, statusCode, fate, reason } = run
  return {
    stage: asText(stage),
    source: choice(source, AI_RUN_FAILURE_SOURCES, 'unknown'),
    errorName: optionalText(errorName),
    errorCode: typeof errorCode === 'number' ? errorCode : optionalText(errorCode),
    statusCode: numberInRange(statusCode, 0),
    fate: optionalText(fate),
    reason: optionalText(reason),
  }
}

function isReferenceType(value: unknown): value is `reference-${string}` {
  return asText(value).startsWith('reference-')
}

function normalizeUsedKnowledge(entry: UnknownRecord): AiRunKnowledge {
  const { sourceType } = entry
  return withUnknownMembers(entry, {
    documentId: idText(entry.documentId),
    title: trimmedText(entry.title) || '未命名知识片段',
    sourceType: isReferenceType(sourceType)
      ? sourceType
      : choice(sourceType, KNOWLEDGE_DOCUMENT_SOURCE_TYPES, 'reference-chunk'),
    sourceLabel: trimmedText(entry.sourceLabel),
    snippet: trimmedText(entry.snippet),
    keywords: scalarTextList(entry.keywords, MAX_SNIPPET_KEYWORDS),
  })
}

/** Members that are not named here, such as the tool calls, pass unchanged. */
export function normalizeAiRun(value: unknown): AiRunRecord {
  const run = asRecord(value)
  return withUnknownMembers(run, {
    id: storedId(run.id, 'ai-run'),
    task: asText(run.task),
    projectId: idText(run.projectId),
    provider: asText(run.provider),
    model: asText(run.model),
    status: choice(run.status, AI_RUN_STATUSES, 'success'),
    startedAt: toIsoTimestamp(run.startedAt),
    finishedAt: run.finishedAt ? toIsoTimestamp(run.finishedAt) : undefined,
    durationMs: numberInRange(run.durationMs, 0),
    usage: isRecord(run.usage) ? normalizeUsage(run.usage) : undefined,
    repairTriggered: Boolean(run.repairTriggered),
    error: trimmedText(run.error),
    responsePreview: trimmedText(run.responsePreview),
    output: isRecord(run.output) ? normalizeOutput(run.output) : undefined,
    diagnostic: isRecord(run.diagnostic) ? normalizeDiagnostic(run.diagnostic) : undefined,
    usedKnowledge: recordList(run.usedKnowledge).map(normalizeUsedKnowledge),
    usedSkills: scalarTextList(run.usedSkills, MAX_USED_SKILLS),
  })
}

export function normalizeAiRuns(value: unknown): AiRunRecord[] {
  return recordList(value).map(normalizeAiRun)
}
