import type {
  PlanADiagnostic,
  PlanAExecutionMode,
  PlanAFailureClassification,
  PlanAPhase,
  PlanARemoteIds,
  PlanATerminalState,
} from '@shared/external-jobs/types'
import { nowIso } from '@shared/values'
import { makeInputMetadata, normalizeProcessOutcome, sanitizePlanADiagnosticText } from './diagnostic-text'
import { MAX_INPUTS } from './limits'

const MAX_ID_LENGTH = 256

export interface DiagnosticFacts {
  executionMode: PlanAExecutionMode
  phase: PlanAPhase
  failureClassification: PlanAFailureClassification
  ids?: PlanARemoteIds
  /** A text, or the error that says it. */
  detail: unknown
  inputs?: readonly unknown[]
  /** Also the error of a process that has failed. */
  processOutcome?: unknown
  terminalState?: PlanATerminalState
}

export function diagnostic(facts: DiagnosticFacts): PlanADiagnostic {
  const { executionMode, phase, failureClassification, ids = {}, detail, inputs = [], processOutcome } = facts
  const { terminalState = failureClassification === 'none' ? 'completed' : 'failed' } = facts
  const createdAt = nowIso()
  return {
    executionMode,
    phase,
    failureClassification,
    inputs: inputs.slice(0, MAX_INPUTS).map(makeInputMetadata),
    remoteIds: remoteIds(ids),
    processOutcome: normalizeProcessOutcome(processOutcome),
    terminalState,
    sanitizedDetail: sanitizePlanADiagnosticText(detail),
    createdAt,
    updatedAt: createdAt,
  }
}

function remoteIds(ids: PlanARemoteIds): PlanARemoteIds {
  const { projectId, nodeId, jobId, fencingToken, operationId, upstreamTaskId, mediaId } = ids
  const known = { projectId, nodeId, jobId, fencingToken, operationId, upstreamTaskId, mediaId }
  return Object.fromEntries(
    Object.entries(known).map(([name, id]) => [
      name,
      typeof id === 'string' ? sanitizePlanADiagnosticText(id, MAX_ID_LENGTH) : id,
    ]),
  )
}
