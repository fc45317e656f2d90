import { withTimeoutSignal } from '@main/support/timeout-signal'
import { isSameAccount } from '@shared/cloud/scope'
import type { PublicSession } from '@shared/cloud/types'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, errorMessage, parseJson, trimmedText } from '@shared/values'
import { cloudError } from '../errors'
import { findCloudGatewayImagePayload, normalizeCloudGatewayGenerateResponse } from './answer'
import { type MediaCatalogSource, resolveGraphCloudImageDimensions } from './dimensions'
import {
  failedImageOrder,
  isLoginLost,
  isRetryableCloudImageError,
  isUntakenOrder,
  TansyImageRequestError,
  UnsettledImageOrder,
} from './errors'
import { imageBlobFromDataUrl, isHttpUrl, isLikelyImageBase64, resolveDrawnImageBase64 } from './image-data'
import { createOrderIds } from './order-ids'
import { type ImageTaskResults, isRecoverableDesktopImageSubmission } from './recoverable/results'
import {
  CLOUD_IMAGE_GATEWAY_TIMEOUT_MS,
  editForm,
  generateBody,
  type Submission,
  upscaleForm,
  upscaleOrder,
} from './request-bodies'
import type { RuntimeImageLines } from './runtime/lines'
import { type CloudImageRequestBody, DEFAULT_IMAGE_SIZE, IMAGE_GATEWAY_PATH } from './types'

const WILL_BE_COLLECTED = '任务若已提交，软件会在云端成功后自动补领图片。'
const UPSCALE_NAME = '云端高清放大线路'
const ROUTE_NAMES = { generate: '云端GPT 作图专线 V2 ', edit: '云端图生图' }

interface Dependencies extends MediaCatalogSource {
  ensureSession(): Promise<PublicSession>
  /** Who is signed in, without a request. */
  readAccount(): Promise<PublicSession | null>
  results: Pick<ImageTaskResults, 'resolveRecoverableDesktopImageResponse'>
  runtimeLines: RuntimeImageLines
}

/** Answers a successful response or throws; after an abort, with the signal's reason. */
export type ImageGatewayFetch = (
  settings: { imageModel?: string },
  request: CloudImageRequestBody,
  signal?: AbortSignal,
) => Promise<Response>

export type ImageGateway = ReturnType<typeof createImageGateway>

/** Where no answer has come, the cloud may still carry the order out. */
function withoutAnswer(error: unknown, name: string, timeoutMessage: string): unknown {
  // All that the HTTP client says of a broken connection is "fetch failed".
  const isBrokenConnection = error instanceof TypeError && error.cause
  const message = isBrokenConnection
    ? `${name}请求失败：与云端的连接失败或中断，请检查网络后重试。`
    : errorMessage(error)
  const isUnsettled = isBrokenConnection || message === timeoutMessage
  return isUnsettled ? new UnsettledImageOrder(message, { cause: error }) : error
}

/** The cloud's answer, parsed: the one that it gave at once, or the result of the task that it accepted. */
async function submit(
  { cloudFetch, results, readAccount }: Dependencies,
  route: keyof typeof ROUTE_NAMES,
  { request, session }: Submission,
  body: string | FormData,
  callerSignal?: AbortSignal,
  orderId = request.recoveryContext?.clientTaskId,
): Promise<{ answer: unknown; asSent?: () => Response }> {
  const { recoveryContext, cloudTaskId } = request
  const headers = {
    ...(typeof body === 'string' && { 'Content-Type': 'application/json' }),
    Accept: 'application/json',
    ...(orderId && { 'Idempotency-Key': orderId }),
  }
  const options = { longImageTransport: true, billingProjectId: recoveryContext?.projectId }
  let isAccepted = false

  async function exchange(signal: AbortSignal) {
    const collect = async (submission: unknown) => {
      isAccepted = true
      return {
        answer: await results.resolveRecoverableDesktopImageResponse(submission, request, signal),
      }
    }
    if (cloudTaskId) return collect({ async: true, taskId: cloudTaskId })
    const response = await cloudFetch(
      `${IMAGE_GATEWAY_PATH}/${route}`,
      { method: 'POST', headers, body, signal },
      options,
    )
    if (!response.ok) throw await failedImageOrder(`${ROUTE_NAMES[route]}请求失败`, response)
    const text = await response.text()
    const answer = parseJson(text) ?? text
    const { status } = response
    if (isRecoverableDesktopImageSubmission(status, answer)) return collect(answer)
    const type = response.headers.get('content-type') ?? 'application/json'
    return { answer, asSent: () => new Response(text || null, { status, headers: { 'Content-Type': type } }) }
  }

  const timeoutMessage = `${ROUTE_NAMES[route]}请求超时；${WILL_BE_COLLECTED}`
  return withTimeoutSignal(CLOUD_IMAGE_GATEWAY_TIMEOUT_MS, timeoutMessage, exchange, callerSignal).catch(
    async (error) => {
      if (callerSignal?.aborted || isLoginLost(error)) throw error
      // To anybody else the cloud refuses the picture, which is no word on the order.
      if (isAccepted && !isSameAccount(session, await readAccount())) {
        throw cloudError('登录的账号已变化，图片完成后会在原账号登录时补领。', {
          code: 'AUTH_LOGIN_REQUIRED',
          cause: error,
        })
      }
      throw withoutAnswer(error, ROUTE_NAMES[route], timeoutMessage)
    },
  )
}

/** Has the picture in place of its address, whose download belongs to the order. Any other answer stays as it is. */
async function withPicture(response: Response, signal?: AbortSignal): Promise<Response> {
  const answer = parseJson(await response.clone().text())
  const found = findCloudGatewayImagePayload(answer)
  if (!found || !isHttpUrl(found.imageValue) || asRecord(answer).success === false) return response
  try {
    const imageBase64 = await resolveDrawnImageBase64(found.imageValue, signal)
    const { revisedPrompt } = found
    return isLikelyImageBase64(imageBase64) ? Response.json({ imageBase64, revisedPrompt }) : response
  } catch (error) {
    signal?.throwIfAborted()
    if (error instanceof UnsettledImageOrder) throw error
    return response
  }
}

/** After the cloud's edit has failed: the configured lines, and after a server's failure the default text line. */
async function editThroughRuntimeLines(
  lines: RuntimeImageLines,
  { session, request }: Submission,
  serverError: unknown,
  signal?: AbortSignal,
) {
  try {
    return await lines.requestEditViaRuntimeImageLines(session, request, signal)
  } catch (runtimeError) {
    signal?.throwIfAborted()
    const failures = [serverError, runtimeError]
    if (failures.some(isRetryableCloudImageError)) {
      try {
        return await lines.requestEditViaSelectedResponsesLine(session, request, signal)
      } catch (error) {
        signal?.throwIfAborted()
        failures.push(error)
      }
    }
    const [server, runtime] = failures.map((error) => errorMessage(error, '未知错误'))
    const message = `TANSY 云端图生图失败：${server}；runtime 图片线路失败：${runtime}`
    throw new TansyImageRequestError(message, { isUntaken: failures.every(isUntakenOrder) })
  }
}

export function createImageGateway(dependencies: Dependencies) {
  const underOrderId = createOrderIds()

  async function prepare(
    imageModel: string | undefined,
    request: CloudImageRequestBody,
    options: { defaultSize?: string; signal?: AbortSignal },
  ): Promise<Submission> {
    const model = trimmedText(imageModel)
    const dimensions = await resolveGraphCloudImageDimensions(dependencies, request, { ...options, model })
    return { request, model, dimensions, session: await dependencies.ensureSession() }
  }

  const duskmereImageGatewayFetch: ImageGatewayFetch = async ({ imageModel }, request, signal) => {
    signal?.throwIfAborted()
    const submission = await prepare(imageModel, request, { defaultSize: DEFAULT_IMAGE_SIZE, signal })
    const body = generateBody(submission)
    async function send(orderId?: string): Promise<Response> {
      const { answer, asSent } = await submit(dependencies, 'generate', submission, body, signal, orderId)
      try {
        const result = await normalizeCloudGatewayGenerateResponse(answer, request, signal)
        // An answer of an unknown shape is left to the caller's own parser.
        return result || !asSent ? Response.json(result ?? answer) : asSent()
      } catch (error) {
        signal?.throwIfAborted()
        const reason = getErrorMessage(error)
        console.warn('[image-gateway] cloud returned an unusable generated image payload:', reason)
        const message = `云端GPT 作图专线 V2 显示生成成功，但返回的图片无法被桌面端下载保存：${reason}`
        throw error instanceof UnsettledImageOrder ? new UnsettledImageOrder(message) : new Error(message)
      }
    }
    const isFoundAgain = request.recoveryContext || request.cloudTaskId
    return isFoundAgain ? send() : underOrderId([submission.session.user.id, body], send)
  }

  const duskmereImageEditGatewayFetch: ImageGatewayFetch = async ({ imageModel }, request, signal) => {
    signal?.throwIfAborted()
    const references = (request.imageDataUrls ?? []).map(imageBlobFromDataUrl)
    if (!references.length) throw new Error('图生图请求缺少参考图片。')
    const submission = await prepare(imageModel, request, { signal })
    try {
      const { answer } = await submit(dependencies, 'edit', submission, editForm(submission, references), signal)
      const result = await normalizeCloudGatewayGenerateResponse(answer, request, signal)
      if (!result) throw new Error('云端图生图成功，但没有返回可保存的图片数据。')
      return Response.json(result)
    } catch (error) {
      signal?.throwIfAborted()
      // What may still come is collected later. Another line would draw, and charge for, a second picture.
      const isCollected = error instanceof UnsettledImageOrder && request.recoveryContext
      if (isCollected || isLoginLost(error)) throw error
      if (!dependencies.runtimeLines.isConfigured)
        throw new TansyImageRequestError(errorMessage(error), { isUntaken: isUntakenOrder(error) })
      return Response.json(await editThroughRuntimeLines(dependencies.runtimeLines, submission, error, signal))
    }
  }

  /** The answer is left to the caller's own parser. */
  const duskmereImageUpscaleGatewayFetch: ImageGatewayFetch = async (_settings, request, callerSignal) => {
    callerSignal?.throwIfAborted()
    const order = upscaleOrder(request)
    const body = upscaleForm(order)
    const timeoutMessage = '云端高清放大线路请求超时，请稍后重试。'

    async function send(orderId: string): Promise<Response> {
      const headers = { Accept: 'application/json', 'Idempotency-Key': orderId }
      async function exchange(signal: AbortSignal): Promise<Response> {
        const path = `${IMAGE_GATEWAY_PATH}/upscale`
        const init = { method: 'POST', headers, body, signal }
        const response = await dependencies.cloudFetch(path, init, { longImageTransport: true })
        if (!response.ok) throw await failedImageOrder(`${UPSCALE_NAME}请求失败`, response)
        // The connection can still break while the picture arrives.
        return new Response(await response.arrayBuffer(), { headers: response.headers })
      }
      const response = await withTimeoutSignal(
        CLOUD_IMAGE_GATEWAY_TIMEOUT_MS,
        timeoutMessage,
        exchange,
        callerSignal,
      ).catch((error) => {
        throw callerSignal?.aborted ? error : withoutAnswer(error, UPSCALE_NAME, timeoutMessage)
      })
      return withPicture(response, callerSignal)
    }
    return underOrderId([(await dependencies.readAccount())?.user.id, order], send)
  }

  return { duskmereImageGatewayFetch, duskmereImageEditGatewayFetch, duskmereImageUpscaleGatewayFetch }
}
