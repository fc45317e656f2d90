// Images as base64, data URLs and file parts.

import { download } from '@main/support/download'
import { sniffGeneratedImageMime } from '@main/support/media-types'
import { retry } from '@shared/async/retry'
import { errorMessage, isOneOf } from '@shared/values'
import { isRetryableCloudImageError, TansyImageRequestError, UnsettledImageOrder } from './errors'

export const IMAGE_DOWNLOAD_TIMEOUT_MS = 60_000
const NOT_FOUND = 404
const DOWNLOAD_TIMED_OUT = '下载图片 URL 超时'
/** A slow line takes long for a large picture. */
const MODEL_IMAGE_TIMEOUT_MS = 10 * 60_000
/** Some models name the address before the picture lies there. */
const FIRST_MINUTE_MS = [1000, 5000, 15_000, 39_000]
/** An hour in all, for which such addresses mostly hold. */
const MODEL_IMAGE_PAUSES_MS = [...FIRST_MINUTE_MS, ...Array<number>(59).fill(60_000)]

/** An image is megabytes long; its beginning tells enough. */
const INSPECTED_LENGTH = 256

export const isHttpUrl = (value: string) => /^https?:\/\//i.test(value)
export const isDataUrl = (value: string) => value.startsWith('data:')

/** Some services break their base64 into lines, or write it in the alphabet of addresses. Nobody could store that. */
function plainBase64(base64: string): string {
  const isPlain = !['\n', '-', '_'].some((mark) => base64.includes(mark))
  return isPlain ? base64 : Buffer.from(base64, 'base64').toString('base64')
}

export const toDataUrl = (mimeType: string, base64: string) => `data:${mimeType};base64,${plainBase64(base64)}`

function sniffBase64(base64: string): string | undefined {
  const head = base64.trimStart().slice(0, INSPECTED_LENGTH)
  return /^[\w+/=\r\n-]+$/.test(head) ? sniffGeneratedImageMime(Buffer.from(head, 'base64')) : undefined
}

export const isLikelyImageBase64 = (base64: string) => sniffBase64(base64) !== undefined
export const inferMimeType = (base64: string) => sniffBase64(base64) ?? 'image/png'

export function mimeTypeOfOutputFormat(format = ''): string {
  const name = format.trim().toLowerCase().replace('jpg', 'jpeg')
  return ['jpeg', 'webp', 'gif'].includes(name) ? `image/${name}` : 'image/png'
}

export function imageBase64FromDataUrl(dataUrl: string): string {
  const text = dataUrl.trim()
  const start = text.indexOf(',') + 1
  if (!isDataUrl(text) || start === 0 || start === text.length) throw new Error('图片线路返回了无效 data URL')
  return text.slice(start)
}

export interface ImagePart {
  blob: Blob
  fileName: string
}

export function imageBlobFromDataUrl(dataUrl = ''): ImagePart {
  const text = dataUrl.trim()
  const [head, declared] = /^data:image\/([a-z0-9.+-]+);base64,/i.exec(text) ?? []
  if (!head || !declared) throw new Error('高清放大原图数据格式无效')
  const bytes = Buffer.from(text.slice(head.length), 'base64')
  if (!bytes.length) throw new Error('高清放大原图为空')
  const subtype = declared.toLowerCase()
  return {
    blob: new Blob([bytes], { type: `image/${subtype}` }),
    fileName: `scene-upscale-source.${subtype === 'jpeg' ? 'jpg' : subtype}`,
  }
}

/** The fields that have a value, then the images: the first as `image`, the others as `laterImageName`. */
export function imageForm(
  fields: Record<string, string | number | null | undefined>,
  images: ImagePart[],
  laterImageName = 'image[]',
): FormData {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) {
    if (value || name === 'prompt') form.append(name, String(value ?? ''))
  }
  for (const [index, { blob, fileName }] of images.entries()) {
    form.append(index === 0 ? 'image' : laterImageName, blob, fileName)
  }
  return form
}

async function fetchImageUrlAsBase64(
  url: string,
  signal?: AbortSignal,
  timeoutMs = IMAGE_DOWNLOAD_TIMEOUT_MS,
): Promise<string> {
  const { bytes, contentType } = await download(url, {
    timeoutMs,
    timeoutMessage: DOWNLOAD_TIMED_OUT,
    signal,
    check({ ok, status, statusText }) {
      if (!ok) throw new TansyImageRequestError(`下载图片 URL 失败：HTTP ${status} ${statusText}`.trim(), { status })
    },
  })
  if (!bytes.length) throw new Error('下载图片 URL 返回空内容')
  const isImage = contentType.startsWith('image/') || sniffGeneratedImageMime(bytes) !== undefined
  if (!isImage) throw new Error(`下载图片 URL 返回的不是图片：${contentType}`)
  return bytes.toString('base64')
}

const isPassingDownloadFailure = (error: unknown) =>
  error instanceof TypeError ||
  errorMessage(error) === DOWNLOAD_TIMED_OUT ||
  isRetryableCloudImageError(error) ||
  (error instanceof TansyImageRequestError && isOneOf(error.status, [408, 425, 429]))

/** The base64 behind a data URL or an address; any other value is taken to be base64 already. */
async function resolveImageBase64(value: string, fetchUrl: (url: string) => Promise<string>): Promise<string> {
  if (isDataUrl(value)) return imageBase64FromDataUrl(value)
  return isHttpUrl(value) ? fetchUrl(value) : value
}

/** What a model has drawn and names once: whoever orders it again pays again, so it is fetched as long as it may lie there. */
export function resolveModelImageBase64(value: string, signal?: AbortSignal): Promise<string> {
  let isNew = true
  const isNotThereYet = (error: unknown) =>
    isNew && error instanceof TansyImageRequestError && error.status === NOT_FOUND
  const isPassing = (error: unknown) => isPassingDownloadFailure(error) || isNotThereYet(error)
  function fetchUrl(url: string, attempt: number): Promise<string> {
    isNew = attempt < FIRST_MINUTE_MS.length
    return fetchImageUrlAsBase64(url, signal, MODEL_IMAGE_TIMEOUT_MS)
  }
  return resolveImageBase64(value, (url) =>
    retry((attempt) => fetchUrl(url, attempt), { pauses: MODEL_IMAGE_PAUSES_MS, isPassing, signal }),
  )
}

/** What the cloud has drawn and keeps. It is paid for, so only an address that refuses it ends the order. */
export async function resolveDrawnImageBase64(value: string, signal?: AbortSignal): Promise<string> {
  try {
    return await resolveImageBase64(value, (url) => fetchImageUrlAsBase64(url, signal))
  } catch (error) {
    signal?.throwIfAborted()
    const isBroken = error instanceof TypeError
    const message = isBroken ? '下载图片时连接失败或中断，请检查网络后重试。' : errorMessage(error)
    throw isPassingDownloadFailure(error) ? new UnsettledImageOrder(message, { cause: error }) : error
  }
}
