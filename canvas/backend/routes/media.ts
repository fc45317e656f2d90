/*
 * Serves a medium from this machine, or relays it from the cloud while it is not here. serveMedium
 * locates the path and takes the first way that applies: data URL, file, cloud stream for playback
 * paths, else 404. This order relies on sendFile having sent nothing when it answers false.
 */
import { pipeline } from 'node:stream/promises'
import type { Backend } from '../backend'
import { isMediaPath } from '../http/access'
import { type Exchange, HttpError } from '../http/exchange'
import { sendFile } from '../http/files'
import { thumbnailOf } from '../library/thumbnails'

const PLAYBACK = '/output/managed-seedance/'
const COPIED_HEADERS = ['content-type', 'content-length', 'content-range', 'accept-ranges', 'etag', 'last-modified']

function sendDataUrl({ response }: Exchange, dataUrl: string): void {
  // For data:image/png;base64,AAAA the head yields image/png, and AAAA after the comma is decoded.
  const [head = '', text = ''] = dataUrl.split(',', 2)
  response.setHeader('content-type', /^data:([^;]+)/i.exec(head)?.[1] ?? 'application/octet-stream')
  response.setHeader('cache-control', 'private, no-cache')
  response.end(Buffer.from(text, 'base64'))
}

/** A video plays from the cloud until it has arrived. */
async function playFromCloud({ gateway }: Backend, { method, url, request, response, hungUp }: Exchange) {
  const { range } = request.headers
  const headers = range ? { range } : undefined
  const answer = await gateway.request(url.pathname, { method, headers, signal: hungUp })
  // A 416 is passed on, so that the player learns that its range was refused.
  if (answer.status >= 400 && answer.status !== 416) throw await gateway.failure(answer)
  for (const name of COPIED_HEADERS) {
    const value = answer.headers.get(name)
    if (value) response.setHeader(name, value)
  }
  // Not to be stored, because the same address is answered from the local file once that exists.
  response.writeHead(answer.status, { 'cache-control': 'no-store' })
  if (answer.body && method === 'GET') await pipeline(answer.body, response)
  else response.end()
}

/** The image itself where no smaller one can be made of it. */
async function smallFileOf({ media, diagnostics }: Backend, file: string): Promise<string> {
  try {
    const source = await media.locate(await thumbnailOf(media, file))
    return source && 'file' in source ? source.file : file
  } catch (error) {
    // A failed reduction is recorded but does not cost the author the picture.
    diagnostics.record('缩小图片', error)
    return file
  }
}

/** With `?small` an image comes in the size of a card. Answers false for a path that names no medium. */
export async function serveMedium(backend: Backend, exchange: Exchange): Promise<boolean> {
  const { pathname } = exchange.url
  if (!isMediaPath(pathname)) return false
  const source = await backend.media.locate(pathname)
  if (source && 'dataUrl' in source) {
    sendDataUrl(exchange, source.dataUrl)
    return true
  }
  // Data URLs have been answered above, so the small size applies to files only.
  const file = source && exchange.url.searchParams.has('small') ? await smallFileOf(backend, source.file) : source?.file
  if (file && (await sendFile(exchange, file))) return true
  if (!pathname.startsWith(PLAYBACK)) throw new HttpError(404, '素材不存在或已被移走')
  await playFromCloud(backend, exchange)
  return true
}
