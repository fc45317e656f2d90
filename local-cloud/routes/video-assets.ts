// The check of pictures for the video line. No provider stands behind it, so only tests get verdicts.
import { randomUUID } from 'node:crypto'
import { LOCAL_MEDIA_ORIGIN } from '@shared/cloud/local-media'
import { trimmedText } from '@shared/values'
import { Refusal } from '../http'
import type { Exchange, Route } from '../route'

export interface AssetVerdict {
  status: 'ACTIVE' | 'FAILED' | 'PROCESSING'
  errorMessage?: string
}

const CANVAS_API = '/api/desktop/canvas-pro/api'

/** Each verdict answers one request, an upload or a question about its state. */
export function videoAssetRoutes(verdicts: AssetVerdict[]): Route[] {
  const uploads = new Set<string>()

  function upload({ request, answer }: Exchange) {
    if (!(request.form.get('file') instanceof Blob)) throw new Refusal(400, '缺少上传文件')
    if (!request.headers['x-seedance-local-project-id']) throw new Refusal(400, '缺少项目 ID')
    const assetId = randomUUID()
    uploads.add(assetId)
    return answer.json({ assetId })
  }

  function locate({ params: { id = '' }, answer }: Exchange) {
    if (!uploads.has(id)) throw new Refusal(404, '素材不存在')
    return answer.json({ objectUrl: `${LOCAL_MEDIA_ORIGIN}/${id}` })
  }

  function check({ request, answer }: Exchange) {
    const verdict = verdicts.shift()
    if (!verdict) return answer.json({ message: '本地云没有连接 Seedance，无法校验素材' }, 503)
    return answer.json({ data: { assetId: trimmedText(request.body.assetId) || `asset-${randomUUID()}`, ...verdict } })
  }

  return [
    { method: 'POST', path: `${CANVAS_API}/upload`, handle: upload },
    { method: 'GET', path: `${CANVAS_API}/v2/assets/:id`, handle: locate },
    { method: 'POST', path: '/api/desktop/seedance/assets', handle: check },
  ]
}
