import { cloudError } from '@main/cloud/errors'
import { canvasErrorDetail, canvasErrorMessage } from '@shared/canvas/errors/message'
import { CLOUD_IDENTIFIER, matching, PROVIDER_CODE, type ReferenceStage } from '@shared/canvas/errors/node-error'
import { asRecord, finiteNumber, isOneOf, isRecord, parseJson, trimmedList, trimmedText } from '@shared/values'

const STAGE_LABELS: Record<ReferenceStage, string> = {
  'source-lookup': '查找项目素材失败',
  'local-read': '读取本机素材失败',
  'cloud-url': '获取云端素材地址失败',
  upload: '上传参考素材失败',
  'asset-detail': '读取上传后的素材地址失败',
}
const FAILED_STATES = ['failed', 'failure', 'error', 'rejected']

export const RECEIPT_INVALID = 'CLOUD_RECEIPT_INVALID'

/** Why the canvas got no address for a project's medium, and on which step. */
export class MediaReferenceError extends Error {
  readonly code = 'CANVAS_REFERENCE_LOOKUP_FAILED'
  readonly referenceStage: ReferenceStage
  readonly status: number
  readonly httpStatus?: number
  readonly providerCode?: string
  readonly requestId?: string
  errorDetail: string

  /** `status` is what to report where the cause does not say it, `httpStatus` what the cloud has answered. */
  constructor(referenceStage: ReferenceStage, cause: unknown, status = 0, httpStatus = status) {
    const source = asRecord(cause)
    const [code = ''] = trimmedList([source.providerCode, source.code, asRecord(source.cause).code])
    const answered = finiteNumber(source.httpStatus) ?? finiteNumber(source.status) ?? httpStatus
    const cloudStatus = referenceStage === 'local-read' ? 0 : answered
    const label = STAGE_LABELS[referenceStage]
    super(`${label}${cloudStatus ? `（HTTP ${cloudStatus}）` : ''}：${canvasErrorMessage(cause)}`, { cause })

    this.referenceStage = referenceStage
    const isCloudFailure = cloudStatus >= 400 && cloudStatus <= 599
    const ownStatus = status || finiteNumber(source.status) || (code === 'ENOENT' ? 404 : 0)
    this.status = ownStatus || (isCloudFailure ? cloudStatus : 502)
    if (cloudStatus) this.httpStatus = cloudStatus
    this.providerCode = matching(code.toUpperCase(), PROVIDER_CODE)
    this.requestId = matching(trimmedText(source.requestId), CLOUD_IDENTIFIER)
    const identity = this.requestId ? `（请求ID：${this.requestId}）` : ''
    this.errorDetail = `${label}：${canvasErrorDetail(cause)}${identity}`
  }
}

/** Every failure of the work tells at which stage it happened. */
export async function at<T>(stage: ReferenceStage, work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    throw error instanceof MediaReferenceError ? error : new MediaReferenceError(stage, error)
  }
}

/** The object that the cloud has answered. Anything else is a failure of the stage, whatever the status says. */
export async function mediaReferenceResponse(
  response: Response,
  stage: ReferenceStage,
): Promise<Record<string, unknown>> {
  const { ok, status, headers } = response
  const fail = (message: string, fields: { code?: string; requestId?: string }) => {
    const cause = Object.assign(cloudError(message, { code: fields.code }), { requestId: fields.requestId })
    return new MediaReferenceError(stage, cause, ok ? 502 : status, status)
  }
  const text = await response.text().catch((error) => {
    throw new MediaReferenceError(stage, error, ok ? 502 : status, status)
  })
  const headerId = headers.get('x-request-id') ?? undefined
  const answer = parseJson(text)
  if (!isRecord(answer)) {
    const told = ok || /^\s*(?:<|$)/.test(text) ? '' : canvasErrorMessage(text, { detailOnly: true })
    if (told) throw fail(told, { code: 'CLOUD_HTTP_ERROR', requestId: headerId })
    const message = text.trim() ? '云端返回内容不是有效的 JSON 对象。' : '云端返回空响应，未提供具体原因。'
    throw fail(message, { code: RECEIPT_INVALID, requestId: headerId })
  }

  const { success, error, state } = answer
  const isRefused =
    !ok ||
    success === false ||
    isOneOf(answer.status ?? state, FAILED_STATES) ||
    trimmedText(error) !== '' ||
    (isRecord(error) && Object.keys(error).length > 0)
  if (!isRefused) return answer
  const [code] = trimmedList([answer.code, answer.errorCode, asRecord(error).code])
  const [requestId] = trimmedList([answer.requestId, answer.request_id, headerId])
  throw fail(canvasErrorMessage(answer, { detailOnly: true }) || '云端拒绝请求，未提供具体原因。', { code, requestId })
}
