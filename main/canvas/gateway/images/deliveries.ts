import { pipeline } from 'node:stream/promises'
import { discardBody } from '@main/cloud/answers'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { contentTypeOf } from '@main/support/download'
import { getErrorMessage } from '@shared/logging/error-message'
import { asList, asRecord, asText } from '@shared/values'
import { answerUnlessBegun, writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { MANAGED_CLOUD_IMAGE_OUTPUT_ROUTE } from '../paths'
import { deliveryPaths, isImageSize, libraryImagePath } from './delivery'
import { MANAGED_IMAGE_OUTPUT_MAX_BYTES } from './limits'
import { IMAGE_TARGET_TYPE } from './target'
import type { ManagedCloudImageDelivery } from './types'

const MAX_REPORT_BYTES = 8192
const DOWNLOAD_FAILED = 'CANVAS_MANAGED_IMAGE_DOWNLOAD_FAILED'

function findOutput({ gateway, projectId, url }: GatewayExchange) {
  const [, token = '', index = ''] = MANAGED_CLOUD_IMAGE_OUTPUT_ROUTE.exec(url.pathname) ?? []
  const delivery = gateway.memory.managedCloudImageDeliveries.get(token)
  // Compared as a whole, so that "01" and another extension lead nowhere.
  const isKnown = delivery?.projectId === projectId && deliveryPaths(token, delivery)[Number(index)] === url.pathname
  return isKnown ? { delivery, index: Number(index) } : undefined
}

/** Passes the image on and fails unless it is exactly as long as it should be. */
async function* counted(body: AsyncIterable<Uint8Array>, expected: number | undefined, onComplete: () => void) {
  let size = 0
  for await (const chunk of body) {
    size += chunk.length
    if (size > MANAGED_IMAGE_OUTPUT_MAX_BYTES) throw new Error('CANVAS_MANAGED_IMAGE_TOO_LARGE')
    yield chunk
  }
  if (size === 0 || (expected !== undefined && size !== expected)) {
    throw new Error('CANVAS_MANAGED_IMAGE_DOWNLOAD_INCOMPLETE')
  }
  // Before the answer ends: the canvas may report the image the moment that it has it.
  onComplete()
}

/** Hands an image on from the cloud. */
async function streamOutput(exchange: GatewayExchange, delivery: ManagedCloudImageDelivery, index: number) {
  const { gateway, method, response, hungUp } = exchange
  const { mimeType, sizeBytes } = delivery.outputs[index]!
  const path = `${IMAGE_GATEWAY_PATH}/tasks/${encodeURIComponent(delivery.cloudTaskId)}/result?index=${index}`
  const init = { headers: { Accept: 'image/*' }, signal: hungUp }
  const answer = await gateway.options.cloudFetch(path, init, { longImageTransport: true })
  const { ok, status, headers, body } = answer
  if (!ok || !body) {
    await discardBody(answer)
    return writeJson(response, status >= 400 ? status : 502, { success: false, error: DOWNLOAD_FAILED })
  }
  // The body arrives decoded, so the length of a compressed one says nothing.
  const declared = headers.has('content-encoding') ? null : headers.get('content-length')
  const length = declared === null ? sizeBytes : Number(declared)
  const isLengthValid = length === undefined || (isImageSize(length) && length === (sizeBytes ?? length))
  if (contentTypeOf(answer) !== mimeType || !isLengthValid) {
    await discardBody(answer)
    return writeJson(response, 502, { success: false, error: 'CANVAS_MANAGED_IMAGE_DOWNLOAD_INVALID' })
  }
  response.writeHead(200, {
    'cache-control': 'private, no-store',
    'content-type': mimeType,
    ...(length !== undefined && { 'content-length': length }),
    'x-vq-canvas-cloud-gateway': '1',
  })
  if (method === 'HEAD') {
    await discardBody(answer)
    response.end()
    return
  }
  await pipeline(
    counted(body, length, () => delivery.downloaded.add(index)),
    response,
  )
}

/** Images that lie in the cloud. */
export async function handleManagedCloudImageOutput(exchange: GatewayExchange): Promise<void> {
  const { gateway, response, hungUp } = exchange
  const found = findOutput(exchange)
  if (!found) return writeJson(response, 404, { success: false, error: 'MANAGED_IMAGE_OUTPUT_NOT_FOUND' })
  found.delivery.createdAt = Date.now()
  try {
    await streamOutput(exchange, found.delivery, found.index)
  } catch (error) {
    if (!hungUp.aborted) gateway.options.onDiagnostic(`managed image output: ${getErrorMessage(error)}`)
    answerUnlessBegun(response, 503, { success: false, error: DOWNLOAD_FAILED, retryable: true })
  }
}

/** The canvas has copied all images of a delivery into its library, so that nobody need look for them any more. */
export async function handleManagedImageDelivered({
  gateway,
  projectId,
  body,
  response,
}: GatewayExchange): Promise<void> {
  const refuse = (error: string) => writeJson(response, 400, { success: false, error })
  try {
    const report = asRecord(await body.json(MAX_REPORT_BYTES))
    const token = asText(report.token)
    const delivery = gateway.memory.managedCloudImageDeliveries.get(token)
    const resultUrls = asList(report.resultUrls)
    const isIdentified =
      delivery?.projectId === projectId &&
      report.projectId === delivery.libraryProjectId &&
      report.count === delivery.outputs.length &&
      resultUrls.length === delivery.outputs.length
    if (!isIdentified) return refuse('CANVAS_MANAGED_IMAGE_DELIVERY_INVALID')

    const { cloudTaskId: taskId, libraryProjectId, targetId, outputs, downloaded } = delivery
    const expected = deliveryPaths(token, delivery).map((path) => libraryImagePath(libraryProjectId, path))
    if (downloaded.size < outputs.length || expected.some((path, index) => path !== resultUrls[index])) {
      return refuse('CANVAS_MANAGED_IMAGE_DELIVERY_INCOMPLETE')
    }
    if (!delivery.claimed) {
      await gateway.options.cloudImages.markRecoverableDesktopImageTaskClaimed({
        taskId,
        projectId,
        targetType: IMAGE_TARGET_TYPE,
        targetId,
        outputCount: outputs.length,
      })
      delivery.claimed = true
    }
    writeJson(response, 200, { success: true })
  } catch (error) {
    gateway.options.onDiagnostic(`managed image delivery: ${getErrorMessage(error)}`)
    const payload = { success: false, error: 'CANVAS_MANAGED_IMAGE_DELIVERY_FAILED', retryable: true }
    answerUnlessBegun(response, 503, payload)
  }
}
