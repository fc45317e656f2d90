import { sha256Of } from '@main/support/file-digests'
import { bareMimeType } from '@main/support/media-types'
import { isProjectId } from '@shared/projects/id'
import { asList, asRecord, asText, type UnknownRecord } from '@shared/values'
import type { GatewayContext } from '../exchange'
import { managedImageExtension } from './decode'
import { MANAGED_IMAGE_OUTPUT_CACHE_TTL_MS, MANAGED_IMAGE_OUTPUT_MAX_BYTES } from './limits'
import type { ManagedCloudImageDelivery } from './types'

const MAX_DELIVERIES = 512
const MAX_OUTPUTS = 16

export const isImageSize = (size: unknown) =>
  Number.isSafeInteger(size) && Number(size) >= 1 && Number(size) <= MANAGED_IMAGE_OUTPUT_MAX_BYTES

type DeliveryIdentity = Pick<ManagedCloudImageDelivery, 'cloudTaskId' | 'projectId' | 'libraryProjectId' | 'targetId'>

function readOutput(value: unknown, position: number): ManagedCloudImageDelivery['outputs'][number] {
  const { index, mimeType: declared, sizeBytes } = asRecord(value)
  const mimeType = bareMimeType(asText(declared))
  const extension = managedImageExtension(mimeType)
  if (index !== position || !extension || (sizeBytes !== undefined && !isImageSize(sizeBytes))) {
    throw new Error('CANVAS_MANAGED_IMAGE_OUTPUTS_INVALID')
  }
  return { mimeType, extension, ...(sizeBytes !== undefined && { sizeBytes: Number(sizeBytes) }) }
}

export const deliveryPaths = (token: string, { outputs }: Pick<ManagedCloudImageDelivery, 'outputs'>): string[] =>
  outputs.map(({ extension }, index) => `/output/managed-cloud-image/${token}/${index}/result.${extension}`)

/** Where the canvas library has to keep the copy of an output. */
export function libraryImagePath(libraryProjectId: string, outputPath: string): string {
  const name = sha256Of(outputPath).slice(0, 32)
  return `/library/media/${libraryProjectId}/images/vq-image-${name}${outputPath.slice(outputPath.lastIndexOf('.'))}`
}

/**
 * Opens the way to images that the cloud has stored, and answers what the canvas is told of them.
 * Nothing when the payload tells of no stored images.
 */
export function rememberManagedCloudImageDelivery(
  { memory, token: sessionToken }: GatewayContext,
  payload: UnknownRecord,
  identity: DeliveryIdentity,
): UnknownRecord | undefined {
  const { cloudImageOutputs, imageBase64, imageUrl, url, ...facts } = payload
  if (!Array.isArray(cloudImageOutputs)) return undefined
  const { cloudTaskId, projectId, libraryProjectId, targetId } = identity
  const count = cloudImageOutputs.length
  if (!cloudTaskId || !isProjectId(libraryProjectId) || count < 1 || count > MAX_OUTPUTS) {
    throw new Error('CANVAS_MANAGED_IMAGE_OUTPUTS_INVALID')
  }
  const outputs = asList(cloudImageOutputs).map(readOutput)

  const deliveries = memory.managedCloudImageDeliveries
  const now = Date.now()
  for (const [token, { createdAt }] of deliveries) {
    if (now - createdAt > MANAGED_IMAGE_OUTPUT_CACHE_TTL_MS) deliveries.delete(token)
  }
  // The same images have the same paths as long as the gateway runs, and no other gateway knows them.
  const identityText = [sessionToken, projectId, libraryProjectId, targetId, cloudTaskId].join('\0')
  const token = sha256Of(identityText)
  if (!deliveries.has(token)) {
    if (deliveries.size >= MAX_DELIVERIES) throw new Error('CANVAS_MANAGED_IMAGE_DELIVERY_LIMIT')
    deliveries.set(token, { ...identity, outputs, downloaded: new Set(), createdAt: now, claimed: false })
  }
  const resultUrls = deliveryPaths(token, { outputs })
  const [first] = resultUrls
  return {
    ...facts,
    url: first,
    imageUrl: first,
    resultUrl: first,
    resultUrls,
    managedImageDelivery: { token, projectId: libraryProjectId, count },
  }
}
