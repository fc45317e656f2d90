// How an attempt that did not succeed is ended, and with that whether its unit runs again unasked.

import { NotAcceptedError } from '@main/ai/model/relay/patient-fetch'
import { CONTEXT_BUDGET_EXCEEDED } from '@main/ai/model/tool-agent/request-size'
import { fateOf } from '@shared/ai/fate'
import { refusalIn, refusedBy } from '@shared/ai/refusal'
import { tellsOfBalance } from '@shared/cloud/balance'
import { ContentValidationError, PromptBudgetError } from '@shared/long-text-decomposition/content-errors'
import { formatLongTextSchemaIssues } from '@shared/long-text-decomposition/schema-issues'
import { OUTPUT_BUDGET_EXHAUSTED } from '@shared/long-text-decomposition/vocabulary'
import { asRecord, errorCode, errorMessage } from '@shared/values'
import { z } from 'zod'
import type { LongTextDiagnosticInput, LongTextFailure } from '../store/api'
import { ModelBudgetError } from './budget'

// A diagnostic comes back in the next attempt's prompt.
const MAX_DETAILS = 8
const MAX_DETAIL_LENGTH = 240

export interface AttemptFacts {
  /** The last request was sent, and its reply came to no end. */
  awaitsReply: boolean
  hasSavedSomething: boolean
  /** The last reply, where it is read as a whole. */
  rawText?: string
}

export const failureMessage = (error: unknown): string => errorMessage(error).trim().slice(0, 2000) || '任务执行失败'

function findingOf(error: unknown): Omit<LongTextDiagnosticInput, 'rawText' | 'data'> | undefined {
  if (error instanceof z.ZodError) {
    const details = formatLongTextSchemaIssues(error.issues)
    return {
      phase: 'schema',
      code: 'SCHEMA_VALIDATION_FAILED',
      message: '模型的回答缺少必要的内容，请重试，或换一条写作线路。',
      details,
    }
  }
  if (!(error instanceof ContentValidationError)) return undefined
  const { code, details } = error
  return { phase: code === 'INVALID_JSON' ? 'parse' : 'content', code, message: failureMessage(error), details }
}

function diagnosticOf(error: unknown, { rawText }: AttemptFacts): LongTextDiagnosticInput | undefined {
  const finding = findingOf(error)
  const details = finding?.details?.slice(0, MAX_DETAILS).map((detail) => detail.slice(0, MAX_DETAIL_LENGTH))
  return finding && { ...finding, details, rawText }
}

export function describeFailure(given: unknown, facts: AttemptFacts, isCoordinator: boolean): LongTextFailure {
  const refusal = findingOf(given) && refusalIn(facts.rawText ?? '')
  const error = refusal ? refusedBy(refusal) : given
  const finding = findingOf(error)
  const failure = {
    message: finding?.message ?? failureMessage(error),
    code: finding?.code ?? errorCode(error),
    diagnostic: diagnosticOf(error, facts),
  }

  if (error instanceof NotAcceptedError || (!finding && tellsOfBalance(error))) return { ...failure, interrupted: true }
  // A coordinator's request makes nothing that could be made twice.
  if (facts.awaitsReply && !isCoordinator) return { ...failure, submissionUnknown: true }
  if (failure.message === CONTEXT_BUDGET_EXCEEDED) return { ...failure, retryable: facts.hasSavedSomething }
  const isFinal =
    error instanceof ModelBudgetError ||
    error instanceof PromptBudgetError ||
    failure.code === OUTPUT_BUDGET_EXHAUSTED ||
    fateOf(error) === 'refused' ||
    asRecord(error).statusCode === 404
  return { ...failure, retryable: !isFinal }
}
