/*
 * Answers the canvas's calls for its catalogue, uploads, asset addresses and speech. Upload and
 * lookup share `uploads`, which is asked per account: the `assetId` that an upload answers with is
 * the id for a later lookup, and the lookup gives an address instead of bytes.
 */
import { asRecord, type UnknownRecord } from '@shared/values'
import { readSpeechOrder, type Speaker } from '../audio/speaker'
import type { CanvasUploads } from '../canvas/uploads'
import { Refusal } from '../http'
import { type Exchange, type Route, route } from '../route'
import type { Account } from '../state'

const CANVAS_API = '/api/desktop/canvas-pro/api'
const MAX_UPLOAD_BYTES = 300 * 1024 * 1024

export function canvasRoutes(catalog: UnknownRecord, uploads: CanvasUploads, speaker: Speaker): Route[] {
  async function upload({ request, answer }: Exchange, account: Account) {
    const file = request.form.get('file')
    // A form field can also be absent or plain text, and neither has bytes to store.
    if (!(file instanceof Blob)) throw new Refusal(400, '缺少上传文件')
    if (!request.headers['x-seedance-local-project-id']) throw new Refusal(400, '缺少项目 ID')
    const { id: assetId } = await uploads.add(account.id, file.type, Buffer.from(await file.arrayBuffer()))
    await answer.json({ success: true, assetId })
  }

  function locate({ params, answer }: Exchange, account: Account) {
    const found = uploads.find(account.id, params.id)
    if (!found) throw new Refusal(404, '素材不存在')
    return answer.json({ success: true, objectUrl: uploads.addressOf(found) })
  }

  async function speak({ request: { body }, answer }: Exchange) {
    // The later spread wins, so a field inside `requestBody` replaces one of the same name beside
    // it: `{ a: 1, requestBody: { a: 2 } }` is read with `a` as 2.
    const order = readSpeechOrder({ ...body, ...asRecord(body.requestBody) })
    if (!order.prompt) throw new Refusal(400, '缺少 text_prompt')
    const wav = await speaker.speak(order, answer.signal)
    await answer.json({ success: true, audio: wav.toString('base64'), mimeType: 'audio/wav' })
  }

  return [
    route('GET', `${CANVAS_API}/config`, ({ answer }) => answer.json(catalog)),
    { method: 'POST', path: `${CANVAS_API}/upload`, maxBytes: MAX_UPLOAD_BYTES, handle: upload },
    route('GET', `${CANVAS_API}/v2/assets/:id`, locate),
    route('POST', `${CANVAS_API}/v2/proxy/audio`, speak),
  ]
}
