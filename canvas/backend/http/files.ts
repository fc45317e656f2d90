/*
 * Gives a path its content type, resolves a path so that it stays below a root, and streams a file
 * as an HTTP answer with byte ranges and revalidation. sendFile opens the path it is given without
 * asking where it lies, so confining it is the work of fileWithin beforehand. Both answer a
 * missing file with a value instead of an exception, which lets a caller try another source.
 */
import { open, realpath } from 'node:fs/promises'
import { extname, isAbsolute, join, relative, sep } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { readByteRange } from '@shared/media/byte-range'
import type { Exchange } from './exchange'

const MIME_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.pcm': 'audio/pcm',
  '.mp4': 'video/mp4',
}

export const mimeTypeOf = (path: string) => MIME_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'

/** The file below `root`, wherever links lead; nothing when it lies elsewhere or does not exist. */
export async function fileWithin(root: string, path: string): Promise<string | undefined> {
  try {
    const file = await realpath(join(root, path))
    const inside = relative(await realpath(root), file)
    // Empty means the root itself, which is no file below it. For root /a, the file /a/b/c gives
    // b/c and passes, while a link to /x gives ../x and is refused. On Windows another drive
    // yields an absolute path.
    return inside && !isAbsolute(inside) && !inside.split(sep).includes('..') ? file : undefined
  } catch {
    return undefined
  }
}

/** Answers false, with nothing sent, when there is no such file. */
export async function sendFile({ request, response }: Exchange, path: string) {
  const file = await open(path).catch(() => undefined)
  if (!file) return false
  try {
    const stats = await file.stat()
    if (!stats.isFile()) return false
    const { size, mtimeMs } = stats
    const etag = `"${size.toString(36)}-${Math.trunc(mtimeMs).toString(36)}"`
    response.setHeader('accept-ranges', 'bytes')
    response.setHeader('cache-control', 'private, no-cache')
    response.setHeader('content-type', mimeTypeOf(path))
    response.setHeader('etag', etag)
    const range = readByteRange(request.headers.range, size)
    if (range === false) {
      response.writeHead(416, { 'content-range': `bytes */${size}` }).end()
      return true
    }
    if (!range && request.headers['if-none-match'] === etag) {
      response.writeHead(304).end()
      return true
    }
    // Both ends are inclusive: 1000 bytes give 0 to 999 and a length of 1000. An empty file gives
    // an end of -1 and a length of 0, which is why it ends below without a stream.
    const { start, end } = range ?? { start: 0, end: size - 1 }
    response.setHeader('content-length', end - start + 1)
    if (range) response.setHeader('content-range', `bytes ${start}-${end}/${size}`)
    response.writeHead(range ? 206 : 200)
    // The finally block closes the handle, so the stream must not.
    if (request.method === 'HEAD' || size === 0) response.end()
    else await pipeline(file.createReadStream({ start, end, autoClose: false }), response)
    return true
  } finally {
    await file.close()
  }
}
