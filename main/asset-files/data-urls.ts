import { sniffImageMime } from '@main/support/media-types'

const IMAGE_DATA_URL = /^data:image\/([a-z0-9.+-]+);base64,/i
const BASE64_DATA_URL = /^data:[^,]*;base64,/i
const SNIFFED_CHARACTERS = 48

/** What the bytes are counts before what the address declares. */
export function imageExtensionFromDataUrl(dataUrl: string): string {
  const text = dataUrl.trim()
  const [head, declared] = IMAGE_DATA_URL.exec(text) ?? []
  if (!head || !declared) throw new Error('图片数据格式无效')
  const sniffed = sniffImageMime(Buffer.from(text.slice(head.length, head.length + SNIFFED_CHARACTERS), 'base64'))
  const subtype = sniffed?.split('/')[1] ?? declared.toLowerCase()
  return subtype === 'jpeg' ? 'jpg' : subtype
}

export function bufferFromDataUrl(dataUrl: string): Buffer {
  const text = dataUrl.trim()
  const head = BASE64_DATA_URL.exec(text)?.[0]
  const bytes = head && Buffer.from(text.slice(head.length), 'base64')
  if (!bytes || bytes.length === 0) throw new Error('图片数据格式无效')
  return bytes
}

/** Typed by its bytes; nothing when they are no image. */
export function imageDataUrlOf(bytes: Buffer): string | undefined {
  const mime = sniffImageMime(bytes)
  return mime && `data:${mime};base64,${bytes.toString('base64')}`
}
