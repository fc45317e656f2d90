import { randomUUID } from 'node:crypto'
import { readErrorText, readJson } from '@main/cloud/answers'
import { findCloudGatewayImagePayload } from '@main/cloud/images/answer'
import { imageForm, isLikelyImageBase64, resolveImageBase64 } from '@main/cloud/images/image-data'
import { createConnectionPool } from '@main/cloud/transport/clients'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { REDACTED, sanitizeLog } from '@shared/logging/redact'
import { asRecord, errorMessage, trimmedText } from '@shared/values'
import { Refusal } from '../http'
import type { UpstreamOptions } from '../writing/upstream'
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

/** An image model is named by itself. Without an address of its own it is asked where the writing model is. */
export function imageUpstreamFromEnvironment(env: NodeJS.ProcessEnv): UpstreamOptions | undefined {
  const model = trimmedText(env.PLOTVANE_IMAGE_MODEL)
  const [url, key] = trimmedText(env.PLOTVANE_IMAGE_URL)
    ? [env.PLOTVANE_IMAGE_URL, env.PLOTVANE_IMAGE_KEY]
    : [env.PLOTVANE_MODEL_URL, env.PLOTVANE_MODEL_KEY]
  return model && trimmedText(url) ? { url: trimmedText(url), key: trimmedText(key), model } : undefined
}

const SAMPLE_PAINTER: Painter = {
  name: '示例',
  paint: async (order) => ({ bytes: await drawSamplePicture(order, randomUUID()) }),
}

function imagesUrl(address: string): string {
  const base = secureServiceUrl(address, '图片模型服务').replace(/\/(?:chat\/completions|images\/generations)$/, '')
  return `${base}${new URL(address).pathname === '/' ? '/v1' : ''}/images`
}

/** Passes orders on to an OpenAI-compatible images endpoint. */
function createModelPainter({ url, key, model }: UpstreamOptions): Painter {
  const endpoint = imagesUrl(url)
  const authorization = key ? { Authorization: `Bearer ${key}` } : undefined
  const pool = createConnectionPool({ headersTimeout: IMAGE_MODEL_TIMEOUT_MS })

  function send({ prompt, width, height, references }: ImageOrder, signal: AbortSignal): Promise<Response> {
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
      const base64 = await resolveImageBase64(found?.imageValue ?? '', signal)
      if (!isLikelyImageBase64(base64)) throw new Error('回答中没有图片')
      return { bytes: Buffer.from(base64, 'base64'), revisedPrompt: found?.revisedPrompt }
    } catch (error) {
      const reason = errorMessage(asRecord(error).cause) || errorMessage(error)
      throw new Refusal(502, sanitizeLog(`图片模型服务调用失败：${key ? reason.replaceAll(key, REDACTED) : reason}`))
    }
  }

  return { name: model || '自备模型', paint, close: pool.close }
}

export function createPainter(upstream?: UpstreamOptions): Painter {
  return upstream ? createModelPainter(upstream) : SAMPLE_PAINTER
}
