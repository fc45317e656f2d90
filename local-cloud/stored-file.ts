/*
 * Answers with a whole stored file, one byte range of it, or 416 for a range that cannot be
 * served; a HEAD request gets the headers without the bytes.
 */
import type { OutgoingHttpHeaders } from 'node:http'
import { readByteRange } from '@shared/media/byte-range'
import type { StoredFile } from './file-store'
import type { Exchange } from './route'

/** The whole file, or the piece that a player asks for. */
export async function sendStoredFile(
  { request, answer }: Pick<Exchange, 'request' | 'answer'>,
  { size, read }: StoredFile,
  type: string,
  headers: OutgoingHttpHeaders = {},
): Promise<void> {
  const range = readByteRange(request.headers.range, size)
  if (range === false) return answer.stream(416, type, [], { 'content-range': `bytes */${size}` })
  const { start, end } = range ?? { start: 0, end: size - 1 }
  // The end given to read is exclusive: bytes 200 to 299 become read(200, 300), with a length of
  // 100.
  await answer.stream(range ? 206 : 200, type, request.method === 'HEAD' ? [] : read(start, end + 1), {
    ...headers,
    'accept-ranges': 'bytes',
    'content-length': end - start + 1,
    ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
  })
}
