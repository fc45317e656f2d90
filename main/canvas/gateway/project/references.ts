import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, asText, trimmedText } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'

const MAX_REQUEST_BYTES = 4096
const ASSET_ID = /^[\w:-]{1,512}$/

export async function listManagedAssets({ gateway, projectId, response }: GatewayExchange): Promise<void> {
  if (!projectId) return writeJson(response, 503, { error: '当前项目资产列表不可用，请重新打开画布' })
  try {
    const { getManagedAssets, getChapterIds } = gateway.options
    writeJson(response, 200, { assets: getManagedAssets(projectId), chapterIds: getChapterIds(projectId) })
  } catch (error) {
    gateway.options.onDiagnostic(`managed assets: ${getErrorMessage(error)}`)
    writeJson(response, 503, { error: '读取当前项目资产失败，请稍后重试' })
  }
}

/** What a storyboard's cards show by now. */
export async function readStoryboardContext({ gateway, projectId, url, response }: GatewayExchange): Promise<void> {
  const documentId = url.searchParams.get('documentId') ?? ''
  writeJson(response, 200, await gateway.options.getStoryboardContext(projectId, documentId))
}

/** The bytes of an asset on this machine, or where they lie. */
export async function resolveLocalReference({ gateway, projectId, body, response }: GatewayExchange): Promise<void> {
  try {
    const assetId = asText(asRecord(await body.json(MAX_REQUEST_BYTES)).assetId)
    if (!projectId || !ASSET_ID.test(assetId)) {
      return writeJson(response, 400, { success: false, error: 'CANVAS_REFERENCE_SOURCE_REQUIRED' })
    }
    writeJson(response, 200, { source: await gateway.options.resolveLocalAssetSource(assetId, projectId) })
  } catch (error) {
    gateway.options.onDiagnostic(`local reference: ${getErrorMessage(error)}`)
    writeJson(response, 400, { success: false, error: 'CANVAS_LOCAL_REFERENCE_INVALID' })
  }
}

/** The address of an asset's copy in the cloud, which is uploaded first where there is none. */
export async function resolveCloudReference(exchange: GatewayExchange): Promise<void> {
  const { gateway, projectId, body, response } = exchange
  try {
    const source = trimmedText(asRecord(await body.json()).source)
    if (!source || !projectId) {
      return writeJson(response, 400, { success: false, error: 'CANVAS_REFERENCE_SOURCE_REQUIRED' })
    }
    const url = await gateway.options.resolveExistingReference(source, projectId)
    if (url) writeJson(response, 200, { success: true, reused: true, url })
    else writeJson(response, 404, { success: false, error: 'CANVAS_REFERENCE_NOT_CLOUD_BACKED' })
  } catch (error) {
    answerFailure(exchange, 'reference lookup', error, {
      fallbackCode: 'CANVAS_REFERENCE_LOOKUP_FAILED',
      fallbackMessage: '参考图读取失败。',
    })
  }
}
