import { randomUUID } from 'node:crypto'
import { readErrorText, readJson } from '@main/cloud/answers'
import { findCloudGatewayImagePayload } from '@main/cloud/images/answer'
import { imageForm, isLikelyImageBase64, resolveModelImageBase64 } from '@main/cloud/images/image-data'
import { createConnectionPool } from '@main/cloud/transport/clients'
import { mediaEndpoint, mediaModelFailure } from '../media-model'
import type { UpstreamOptions } from '../writing/upstream-options'
import type { ImageOrder } from './order'
import { drawSamplePicture } from './sample-picture'

const IMAGE_MODEL_TIMEOUT_MS = 540_000

export interface Painting {
  bytes: Buffer
  revisedPrompt?: string
}

export interface Painter {
  /** Who draws, as the model list and a result's trace tell it. */
  name: string
  paint(order: ImageOrder, signal: AbortSignal): Promise<Painting>
  close?(): Promise<void>
}

const SAMPLE_PAINTER: Painter = {
  name: '示例',
  paint: async (order) => ({ bytes: await drawSamplePicture(order, randomUUID()) }),
}

/** Passes orders on to an OpenAI-compatible images endpoint. */
function createModelPainter(upstream: UpstreamOptions): Painter {
  const { key, model } = upstream
  const authorization = key ? { Authorization: `Bearer ${key}` } : undefined
  const pool = createConnectionPool({ headersTimeout: IMAGE_MODEL_TIMEOUT_MS })

  async function send({ prompt, width, height, references }: ImageOrder, signal: AbortSignal): Promise<Response> {
    const endpoint = mediaEndpoint(upstream, 'images', '图片模型服务')
    const fields = { model, prompt, size: `${width}x${height}` }
    if (references.length) {
      const body = imageForm(fields, references)
      return pool.fetch(`${endpoint}/edits`, { method: 'POST', headers: authorization, body, signal })
    }
    const headers = { ...authorization, 'Content-Type': 'application/json' }
    return pool.fetch(`${endpoint}/generations`, { method: 'POST', headers, body: JSON.stringify(fields), signal })
  }

  async function paint(order: ImageOrder, signal: AbortSignal) {
    try {
      const response = await send(order, signal)
      if (!response.ok) throw new Error(`HTTP ${response.status} ${await readErrorText(response)}`)
      const found = findCloudGatewayImagePayload(await readJson(response))
      const base64 = await resolveModelImageBase64(found?.imageValue ?? '', signal)
      if (!isLikelyImageBase64(base64)) throw new Error('回答中没有图片')
      return { bytes: Buffer.from(base64, 'base64'), revisedPrompt: found?.revisedPrompt }
    } catch (error) {
      throw mediaModelFailure(error, '图片模型服务', key)
    }
  }

  return { name: model || '自备模型', paint, close: pool.close }
}

export function createPainter(upstream?: UpstreamOptions): Painter {
  return upstream ? createModelPainter(upstream) : SAMPLE_PAINTER
}
