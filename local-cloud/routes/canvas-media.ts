/*
 * Stores and serves canvas media by name under one path. The routes are open, so no account is
 * asked for: the signed address decides, and both handlers call `addresses.check` for their method
 * before they touch `files`. When a file is sent, its content type comes from that same check.
 */
import { CANVAS_MEDIA_PATH } from '@shared/cloud/local-media'
import type { CanvasMedia } from '../canvas/media'
import { Refusal, readBody } from '../http'
import type { Exchange, Route } from '../route'
import { sendStoredFile } from '../stored-file'

const MAX_VIDEO_BYTES = 100_000_000

/** The signature in the address is the right. */
export function canvasMediaRoutes({ files, addresses }: CanvasMedia): Route[] {
  async function send(exchange: Exchange): Promise<void> {
    const { request, params } = exchange
    // A HEAD request lands here as well and is checked as a GET.
    const type = addresses.check('GET', request.path, request.query)
    const file = await files.open(params.name!)
    if (!file) throw new Refusal(404, '云端资源不存在')
    await sendStoredFile(exchange, file, type)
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
