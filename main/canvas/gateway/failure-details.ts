import type { MediaKind } from '@main/canvas/media-fetch/media-kinds'
import { connectionErrorFields } from '@shared/canvas/errors/connection'
import type { ReferenceStage, SubmissionState } from '@shared/canvas/errors/node-error'
import { asRecord, errorMessage, finiteNumber, isOneOf } from '@shared/values'

/** The connection was never made, so nothing has left this machine. */
const NEVER_SENT = ['ECONNREFUSED', 'EAI_AGAIN', 'EHOSTUNREACH', 'ENETUNREACH', 'ENOTFOUND', 'UND_ERR_CONNECT_TIMEOUT']

export const GENERATION_STAGES = ['model-prepare', 'reference-resolve', 'cloud-submit', 'cloud-result'] as const
export type GenerationStage = (typeof GENERATION_STAGES)[number]

export interface FailureDetails {
  /** Whether the cloud may have begun. */
  submissionState?: SubmissionState
  /** What the author calls the reference that is to blame. */
  referenceName?: string
  referenceStage?: ReferenceStage
  /** From 1. */
  referenceIndex?: number
  referenceKind?: MediaKind
  generationStage?: GenerationStage
  cloudTaskId?: string
  modelId?: string
}

/** The same failure with more to tell. What it tells itself counts first. */
export function withDetails(error: unknown, details: FailureDetails): Error {
  return Object.assign(new Error(errorMessage(error), { cause: error }), details, asRecord(error))
}

/** Of an order that has left: the cloud has said no, or never got it past the login, or nobody knows. */
export function submissionStateAfter(error: unknown): SubmissionState {
  const status = finiteNumber(asRecord(error).status) ?? 0
  const isRefused = status >= 400 && status < 500 && status !== 408 && status !== 409
  const { errorKind, errorCode } = connectionErrorFields(error)
  const hasNeverLeft = errorKind === 'authentication' || isOneOf(errorCode, NEVER_SENT)
  return isRefused || hasNeverLeft ? 'not-submitted' : 'unknown'
}
