/*
 * Turns a GET or HEAD request for a path into the whole file, a piece of it, or headers alone.
 * Size, kind and bytes come from one open handle, which the `finally` closes however the answer
 * ends. A path that cannot be opened or is no regular file gives nothing, so the caller decides
 * what a miss means.
 */
import { open } from 'node:fs/promises'
import { extname } from 'node:path'
import type { PageRequest, PageResponse } from './types'

const RANGE_PIECE_BYTES = 1024 * 1024

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.avif': 'image/avif',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.m4a': 'audio/mp4',
  '.ogg': 'audio/ogg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
}

/** Answers a request with a file whose path the caller has checked; nothing when there is no such file. */
export async function serveFile(
  request: Pick<PageRequest, 'method' | 'headers'>,
  path: string,
  extraHeaders: Record<string, string> = {},
): Promise<PageResponse | undefined> {
  if (request.method !== 'GET' && request.method !== 'HEAD') return { status: 405 }
  const file = await open(path).catch(() => undefined)
  if (!file) return undefined
  try {
    const stats = await file.stat()
    if (!stats.isFile()) return undefined
    const headers = {
      'content-type': CONTENT_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
      'x-content-type-options': 'nosniff',
      'accept-ranges': 'bytes',
      ...extraHeaders,
    }
    if (request.method === 'HEAD') return { headers }
    // Only one range with a start is read; `bytes=-500` or a list does not match and gets the
    // whole file.
    const range = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '')
    if (!range) return { headers, body: await file.readFile() }

    // A player asks for "all from here on", and comes back for what a short answer left out.
    const start = Number(range[1])
    // Positions are inclusive: for 3,000,000 bytes, `bytes=0-` ends at min(3000000, 2999999,
    // 1048575) = 1048575, which is exactly one piece.
    const end = Math.min(Number(range[2] || stats.size), stats.size - 1, start + RANGE_PIECE_BYTES - 1)
    // Also met by each range of an empty file, whose end is -1.
    if (start > end) return { status: 416, headers: { 'content-range': `bytes */${stats.size}` } }
    const { buffer } = await file.read({ buffer: Buffer.alloc(end - start + 1), position: start })
    return {
      status: 206,
      headers: { ...headers, 'content-range': `bytes ${start}-${end}/${stats.size}` },
      body: buffer,
    }
  } finally {
    await file.close()
  }
}
