import { randomUUID } from 'node:crypto'
import { writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import type { GatewayMemory } from '../memory'
import { MANAGED_IMAGE_OUTPUT_CACHE_MAX_BYTES, MANAGED_IMAGE_OUTPUT_CACHE_TTL_MS } from './limits'
import type { DecodedImage } from './types'

type Outputs = GatewayMemory['managedImageOutputsByPath']

/** The oldest go first. The newest stays, however large it is. */
export function pruneManagedImageOutputs(outputs: Outputs, now = Date.now()): void {
  for (const [path, { createdAt }] of outputs) {
    if (now - createdAt > MANAGED_IMAGE_OUTPUT_CACHE_TTL_MS) outputs.delete(path)
  }
  let size = [...outputs.values()].reduce((sum, { bytes }) => sum + bytes.length, 0)
  for (const [path, { bytes }] of outputs) {
    if (size <= MANAGED_IMAGE_OUTPUT_CACHE_MAX_BYTES || outputs.size === 1) break
    outputs.delete(path)
    size -= bytes.length
  }
}

/** Keeps an image until the canvas has fetched it, and answers where. */
export function rememberManagedImageOutput(outputs: Outputs, taskId: string, image: DecodedImage): string {
  const token =
    taskId
      .trim()
      .replace(/[^A-Za-z\d-]/g, '-')
      .slice(0, 128) || `canvas-image-${randomUUID()}`
  const path = `/output/managed-image/${token}/result.${image.extension}`
  outputs.delete(path)
  outputs.set(path, { ...image, taskId: token, createdAt: Date.now() })
  pruneManagedImageOutputs(outputs)
  return path
}

/** Single images that the gateway holds. */
export async function handleManagedImageOutput({ gateway, method, url, response }: GatewayExchange): Promise<void> {
  const outputs = gateway.memory.managedImageOutputsByPath
  pruneManagedImageOutputs(outputs)
  const output = outputs.get(url.pathname)
  if (!output) return writeJson(response, 404, { success: false, error: 'MANAGED_IMAGE_OUTPUT_NOT_FOUND' })
  response.writeHead(200, {
    'cache-control': 'private, no-store',
    'content-length': output.bytes.length,
    'content-type': output.mimeType,
    'x-tansy-image-task-id': output.taskId,
  })
  response.end(method === 'HEAD' ? undefined : output.bytes)
}
