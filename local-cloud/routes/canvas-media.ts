import { readByteRange } from '@shared/media/byte-range'
import { CANVAS_MEDIA_PATH, type CanvasMedia } from '../canvas/media'
import { Refusal, readBody } from '../http'
import type { Exchange, Route } from '../route'

const MAX_VIDEO_BYTES = 100_000_000

/** The signature in the address is the right. */
export function canvasMediaRoutes({ files, addresses }: CanvasMedia): Route[] {
  async function send({ request, params, answer }: Exchange): Promise<void> {
    const type = addresses.check('GET', request.path, request.query)
    const file = await files.open(params.name!)
    if (!file) throw new Refusal(404, '云端资源不存在')
    const { size } = file
    const range = readByteRange(request.headers.range, size)
    if (range === false) return answer.stream(416, type, [], { 'content-range': `bytes */${size}` })
    const { start, end } = range ?? { start: 0, end: size - 1 }
    const headers = {
      'accept-ranges': 'bytes',
      'content-length': end - start + 1,
      ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
    }
    const content = request.method === 'HEAD' ? [] : file.read(start, end + 1)
    await answer.stream(range ? 206 : 200, type, content, headers)
  }

  async function receive({ request, params, body, answer }: Exchange): Promise<void> {
    addresses.check('PUT', request.path, request.query)
    await files.write(params.name!, await readBody(body, MAX_VIDEO_BYTES))
    await answer.json({})
  }

  const path = `${CANVAS_MEDIA_PATH}/:name`
  return [
    { method: 'GET', path, open: true, handle: send },
    { method: 'HEAD', path, open: true, handle: send },
    { method: 'PUT', path, open: true, streamed: true, handle: receive },
  ]
}
