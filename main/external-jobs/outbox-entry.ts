import {
  EXECUTION_MODES,
  OUTBOX_STATES,
  type PlanADiagnostic,
  type PlanAFencingToken,
  type PlanAInputMetadata,
  type PlanAOutboxResult,
  type PlanAProcessOutcome,
  type PlanAPublicOutboxEntry,
} from '@shared/external-jobs/types'
import { isOneOf, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import type { PlanAOrder } from './types'

const MAX_TOKEN_LENGTH = 512

/** What the journal keeps of an output. */
export interface PlanAOutboxEntry extends Omit<PlanAPublicOutboxEntry, 'cancelled'> {
  fencingToken: PlanAFencingToken
  outputPath: string
  sha256: string
  /** The job was cancelled before its commit was sent. */
  cancelled?: boolean
  inputs: PlanAInputMetadata[]
  processOutcome: PlanAProcessOutcome
}

export function publicOutboxEntry(entry: PlanAOutboxEntry): PlanAPublicOutboxEntry {
  const { fencingToken, outputPath, sha256, inputs, processOutcome, cancelled = false, ...shown } = entry
  return { ...shown, cancelled }
}

export function outcomeOf({ cancelled, state, mediaId, operationId }: PlanAOutboxEntry): PlanAOutboxResult {
  return { state: cancelled ? 'cancelled' : state, mediaId, operationId }
}

export function isFencingToken(value: unknown): value is PlanAFencingToken {
  return Number.isSafeInteger(value) || (hasText(value) && value.length <= MAX_TOKEN_LENGTH)
}

export function hasText(value: unknown): value is string {
  return trimmedText(value) !== ''
}

const isTime = (value: unknown) => typeof value === 'string' && !Number.isNaN(Date.parse(value))
const hasTimes = ({ createdAt, updatedAt }: UnknownRecord) => isTime(createdAt) && isTime(updatedAt)

export function isValidOrder(order: unknown): order is PlanAOrder {
  if (!isRecord(order)) return false
  const { projectId, nodeId, jobId, operationId, fencingToken, executionMode, trace } = order
  const areNamed = [projectId, nodeId, jobId, operationId].every(hasText)
  const isTraced = trace === undefined || typeof trace === 'string'
  return areNamed && isTraced && isFencingToken(fencingToken) && isOneOf(executionMode, EXECUTION_MODES)
}

export function isValidOutboxEntry(entry: unknown): entry is PlanAOutboxEntry {
  if (!isRecord(entry)) return false
  const { entryId, operationId, projectId, nodeId, jobId, outputPath, mimeType, state, byteSize, cancelled } = entry
  return (
    [entryId, operationId, projectId, nodeId, jobId, outputPath, mimeType].every(hasText) &&
    isFencingToken(entry.fencingToken) &&
    Number.isSafeInteger(byteSize) &&
    Number(byteSize) > 0 &&
    typeof entry.sha256 === 'string' &&
    /^[\da-f]{64}$/i.test(entry.sha256) &&
    isOneOf(entry.executionMode, EXECUTION_MODES) &&
    isOneOf(state, OUTBOX_STATES) &&
    (cancelled === undefined || typeof cancelled === 'boolean') &&
    (state !== 'uploaded_pending_commit' || hasText(entry.mediaId)) &&
    Array.isArray(entry.inputs) &&
    isRecord(entry.processOutcome) &&
    hasTimes(entry)
  )
}

export function isValidDiagnostic(diagnostic: unknown): diagnostic is PlanADiagnostic {
  if (!isRecord(diagnostic)) return false
  const { executionMode, phase, failureClassification, terminalState, sanitizedDetail } = diagnostic
  return (
    isOneOf(executionMode, EXECUTION_MODES) &&
    [phase, failureClassification, terminalState].every(hasText) &&
    typeof sanitizedDetail === 'string' &&
    Array.isArray(diagnostic.inputs) &&
    isRecord(diagnostic.remoteIds) &&
    isRecord(diagnostic.processOutcome) &&
    hasTimes(diagnostic)
  )
}
