import { CONNECTION_CODES, causeChain, connectionErrorFields } from '@shared/canvas/errors/connection'
import { canvasErrorDetail, canvasErrorMessage } from '@shared/canvas/errors/message'
import { CLOUD_IDENTIFIER, matching, PROVIDER_CODE, REFERENCE_STAGES } from '@shared/canvas/errors/node-error'
import { asRecord, dropUndefined, isOneOf } from '@shared/values'
import { GENERATION_STAGES } from '../failure-details'

const REFERENCE_KINDS = ['image', 'video', 'audio', 'other'] as const
const MODEL_ID = /^desktop-[a-z\d][\w./:@+-]{0,190}$/i

const known = <T>(value: unknown, choices: readonly T[]) => (isOneOf(value, choices) ? value : undefined)

function httpStatus(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isInteger(value) && value >= 100 && value <= 599 ? value : undefined
}

/** What a failed generation tells of itself: where it stopped, and by which reference, model or task. */
export function generationFailureFields(error: unknown, status = 0) {
  const source = asRecord(error)
  const statuses = [source.httpStatus, source.statusCode, source.status, status]
  const { referenceIndex } = source
  return dropUndefined({
    errorMessage: canvasErrorMessage(error),
    errorDetail: canvasErrorDetail(error),
    httpStatus: httpStatus(statuses.find((value) => typeof value === 'number' && value !== 0)),
    generationStage: known(source.generationStage, GENERATION_STAGES),
    referenceStage: known(source.referenceStage, REFERENCE_STAGES),
    referenceIndex: Number.isInteger(referenceIndex) && Number(referenceIndex) > 0 ? referenceIndex : undefined,
    referenceKind: known(source.referenceKind, REFERENCE_KINDS),
    cloudTaskId: matching(source.cloudTaskId, CLOUD_IDENTIFIER),
    modelId: matching(source.modelId, MODEL_ID),
    providerCode: matching(
      source.providerCode ?? source.errorCode ?? source.diagnosticCode ?? source.code,
      PROVIDER_CODE,
    ),
  })
}

/** The kind of the failure, for diagnostics. It holds no text of the error. */
export function imageGenerationErrorFields(error: unknown) {
  const connection = connectionErrorFields(error)
  let status: number | undefined
  for (const link of causeChain(error)) {
    status = httpStatus(link.status) ?? status
    const codes = [link.diagnosticCode, link.code, link.errorCode, link.message, link.error]
    const errorCode = codes.find((code) => isOneOf(code, CONNECTION_CODES))
    if (errorCode) return dropUndefined({ ...connection, status, errorCode })
  }
  return dropUndefined({ ...connection, status, errorCode: connection.errorCode ?? 'IMAGE_GENERATION_UNCLASSIFIED' })
}
