/*
 * Draws the picture for an order, either as a local sample or by way of an image model, behind one
 * interface so that the jobs need not know which. The choice hangs on whether an upstream is
 * given. For a model, the order is sent, tried once more in another size if the refusal names one,
 * and the picture is then taken out of the answer. Failures to send keep their own error, while
 * those after an answer go through lostResult().
 */
import { randomUUID } from 'node:crypto'
import { readJson } from '@main/cloud/answers'
import { findCloudGatewayImagePayload } from '@main/cloud/images/answer'
import { imageForm, isLikelyImageBase64, resolveModelImageBase64 } from '@main/cloud/images/image-data'
import { parsePixelSize } from '@shared/images/sizes'
import { getErrorMessage } from '@shared/logging/error-message'
import { Refusal } from '../http'
import { createMediaLine } from '../media-model'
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

/** Many models draw a few sizes only, and name them in their refusal. The one that comes closest to the asked shape. */
function nearestNamedSize(refusal: string, asked: string): string | undefined {
  // The logarithm puts 2:1 and 1:2 equally far from a square.
  const shapeOf = (size: string) => {
    const { width, height } = parsePixelSize(size)!
    return Math.log(width / height)
  }
  const distanceOf = (size: string) => Math.abs(shapeOf(size) - shapeOf(asked))
  // Edges have three or four digits, and the lookarounds keep a longer number from being cut.
  const named = refusal.match(/(?<!\d)[1-9]\d{2,3}x[1-9]\d{2,3}(?!\d)/g)?.filter((size) => size !== asked) ?? []
  // For 2048x1152, at 0.58, the size 1536x1024 at 0.41 is nearer than 1024x1024 at 0. With no
  // other size named this is undefined.
  return named.sort((a, b) => distanceOf(a) - distanceOf(b))[0]
}

/** Passes orders on to an OpenAI-compatible images endpoint. */
function createModelPainter(upstream: UpstreamOptions): Painter {
  const { model } = upstream
  const line = createMediaLine(upstream, 'image', IMAGE_MODEL_TIMEOUT_MS)

  function send({ prompt, references }: ImageOrder, size: string, signal: AbortSignal): Promise<Response> {
    const fields = { model, prompt, size }
    if (references.length) return line.order('images/edits', { body: imageForm(fields, references) }, signal)
    const headers = { 'Content-Type': 'application/json' }
    return line.order('images/generations', { headers, body: JSON.stringify(fields) }, signal)
  }

  async function paint(order: ImageOrder, signal: AbortSignal) {
    const asked = `${order.width}x${order.height}`
    const response = await send(order, asked, signal).catch((error) => {
      // Only a 400 that names another size earns a second try; if that one fails too, its error
      // goes to the caller.
      const size = error instanceof Refusal && error.status === 400 && nearestNamedSize(error.message, asked)
      if (!size) throw error
      return send(order, size, signal)
    })
    try {
      const answer = await readJson(response)
      const found = findCloudGatewayImagePayload(answer)
      // A successful answer may hold an error instead of a picture, and its message is then passed
      // on.
      if (!found) throw new Error(getErrorMessage(answer, '回答中没有图片'))
      const base64 = await resolveModelImageBase64(found.imageValue, signal)
      if (!isLikelyImageBase64(base64)) throw new Error('回答中没有图片')
      return { bytes: Buffer.from(base64, 'base64'), revisedPrompt: found.revisedPrompt }
    } catch (error) {
      throw line.lostResult(error)
    }
  }

  return { name: model || '自备模型', paint, close: line.close }
}

export function createPainter(upstream?: UpstreamOptions): Painter {
  return upstream ? createModelPainter(upstream) : SAMPLE_PAINTER
}
