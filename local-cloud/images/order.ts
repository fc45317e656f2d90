/*
 * Turns a recorded request into one plain order, with the pixel size worked out and the pictures
 * gathered, whichever way the fields were sent. Missing or unfit input is thrown as a Refusal with
 * status 400, before a task is made of the order. The painter reads the prompt, size and
 * references, while the jobs keep the target and the idempotency key with the task.
 */
import { type ImagePart, imageBlobFromDataUrl } from '@main/cloud/images/image-data'
import { DEFAULT_IMAGE_SIZE } from '@main/cloud/images/types'
import { parsePixelSize, resolveLandscapeImagePixelSize } from '@shared/images/sizes'
import { errorMessage, trimmedList, trimmedText } from '@shared/values'
import { Refusal } from '../http'
import type { RecordedRequest } from '../recorder'

const MAX_EDGE = 4096

export type ImageOrder = ReturnType<typeof readImageOrder>

function readReferences({ body, form }: RecordedRequest): ImagePart[] {
  const files = [...form.getAll('image'), ...form.getAll('image[]')].filter((part) => typeof part !== 'string')
  try {
    const inline = trimmedList(body.imageDataUrls).map(imageBlobFromDataUrl)
    return [...files.map((blob) => ({ blob, fileName: blob.name })), ...inline]
  } catch (error) {
    throw new Refusal(400, errorMessage(error))
  }
}

/** The canvas sends a mere ratio as the size. */
function readPixelSize(size: string, aspectRatio: string) {
  // A size of '9:16' becomes the ratio for the default size, and a separate aspectRatio is then
  // ignored.
  const [named, ratio] = size.includes(':') ? ['', size] : [size, aspectRatio]
  return parsePixelSize(resolveLandscapeImagePixelSize(named || DEFAULT_IMAGE_SIZE, ratio))
}

/** What a generate, edit or upscale request asks for, whether it came as JSON or as a form. */
export function readImageOrder(request: RecordedRequest, { needsImage }: { needsImage: boolean }) {
  // JSON wins over the form, which is asked only if the body has null or nothing under that name.
  const field = (name: string) => trimmedText(request.body[name] ?? request.form.get(name))
  const references = readReferences(request)
  const pixels = readPixelSize(field('size'), field('aspectRatio'))
  if (!field('prompt')) throw new Refusal(400, '缺少图片提示词')
  if (needsImage && !references.length) throw new Refusal(400, '缺少原图')
  // An edge of exactly 4096 still passes.
  if (!pixels || Math.max(pixels.width, pixels.height) > MAX_EDGE) throw new Refusal(400, '不支持的图片尺寸')
  return {
    prompt: field('prompt'),
    ...pixels,
    references,
    idempotencyKey: trimmedText(request.headers['idempotency-key']),
    target: {
      projectId: field('projectId'),
      targetType: field('targetType'),
      targetId: field('targetId'),
      requestKind: field('requestKind'),
      clientTaskId: field('clientTaskId'),
    },
  }
}
