import { fateOf } from '@shared/ai/fate'
import { withoutTextMarks } from '@shared/ai/text-marks'
import type { AiSettingsInput } from '@shared/ai/types'
import type { AiRunDiagnostic, AiRunKnowledge, AiRunMeta, AiRunStage, AiRunUsage } from '@shared/knowledge/types'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, asText, dropUndefined, errorMessage, isOneOf, nowIso, trimmedText } from '@shared/values'
import { normalizeAiRunOutput } from './run-output'

const MAX_USED_KNOWLEDGE = 16
const MAX_PREVIEW_LENGTH = 240
const MAX_ERROR_NAME_LENGTH = 100
const PLAIN_CODE = /^[\w.:-]{1,100}$/

const NETWORK_CODES = [
  'ECONNABORTED',
  'ECONNREFUSED',
  'ECONNRESET',
  'EHOSTUNREACH',
  'ENETUNREACH',
  'ENOTFOUND',
  'ETIMEDOUT',
  'EAI_AGAIN',
]

export interface RunFacts {
  task: string
  projectId: string
  chapterId?: string
  clientKey?: string
  settings: Pick<AiSettingsInput, 'provider' | 'model' | 'writingRuntime'>
  status: AiRunMeta['status']
  startedAt: string
  /** Now, when absent. */
  finishedAt?: string
  usage?: AiRunUsage
  usedKnowledge?: AiRunKnowledge[]
  usedSkills?: string[]
  repairTriggered?: boolean
  replyText?: string
  error?: string
  output?: unknown
  diagnostic?: AiRunDiagnostic
}

export function buildRunMeta(facts: RunFacts): AiRunMeta {
  const { settings, startedAt, finishedAt = nowIso() } = facts
  const durationMs = Date.parse(finishedAt) - Date.parse(startedAt)
  return dropUndefined<AiRunMeta>({
    task: facts.task,
    projectId: facts.projectId,
    chapterId: facts.chapterId || undefined,
    clientKey: facts.clientKey || undefined,
    provider: asText(settings.provider),
    model: asText(settings.model),
    modelName: settings.writingRuntime?.modelName,
    modelProtocol: settings.writingRuntime?.protocol,
    status: facts.status,
    startedAt,
    finishedAt,
    durationMs: Number.isNaN(durationMs) ? undefined : Math.max(0, durationMs),
    usage: facts.usage,
    usedKnowledge: facts.usedKnowledge?.slice(0, MAX_USED_KNOWLEDGE) ?? [],
    usedSkills: facts.usedSkills ?? [],
    repairTriggered: facts.repairTriggered ?? false,
    error: facts.error ?? '',
    responsePreview: sanitizeLog(withoutTextMarks(trimmedText(facts.replyText)), MAX_PREVIEW_LENGTH),
    output: normalizeAiRunOutput(facts.output),
    diagnostic: facts.diagnostic,
  })
}

/** Where and why a run failed, in words that hold nothing of the provider's reply. */
export function buildAiRunDiagnostic(error: unknown, stage: AiRunStage): AiRunDiagnostic {
  const failure = asRecord(error)
  const cause = asRecord(failure.cause)
  const code = failure.code ?? cause.code
  const status = failure.statusCode ?? failure.status ?? cause.statusCode ?? cause.status
  const errorCode = typeof code === 'number' || (typeof code === 'string' && PLAIN_CODE.test(code)) ? code : undefined
  const statusCode = typeof status === 'number' ? status : undefined
  const errorName = error instanceof Error ? error.name.slice(0, MAX_ERROR_NAME_LENGTH) : ''

  let source: AiRunDiagnostic['source'] = stage === 'model-or-response' ? 'unknown' : 'local'
  if (statusCode || 'responseBody' in failure) source = 'provider'
  else if (isOneOf(errorCode, NETWORK_CODES)) source = 'network'
  // Whether it has cost nothing shows in the rest of the record.
  const told = fateOf(error)
  const fate = told === 'untaken' ? undefined : told
  return dropUndefined<AiRunDiagnostic>({
    stage,
    source,
    errorName: errorName || undefined,
    errorCode,
    statusCode,
    fate,
    reason: (fate === 'unusable' && sanitizeLog(errorMessage(failure.cause), MAX_PREVIEW_LENGTH)) || undefined,
  })
}
