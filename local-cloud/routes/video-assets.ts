// The check of pictures for the video line. No provider stands behind it, so only tests get verdicts.
import { randomUUID } from 'node:crypto'
import { trimmedText } from '@shared/values'
import { type Exchange, type Route, route } from '../route'

export interface AssetVerdict {
  status: 'ACTIVE' | 'FAILED' | 'PROCESSING'
  errorMessage?: string
}

/** Each verdict answers one request, a new picture or a question about its state. */
export function videoAssetRoutes(verdicts: AssetVerdict[]): Route[] {
  function check({ request, answer }: Exchange) {
    const verdict = verdicts.shift()
    if (!verdict) return answer.json({ message: '本地云没有连接 Seedance，无法校验素材' }, 501)
    return answer.json({ data: { assetId: trimmedText(request.body.assetId) || `asset-${randomUUID()}`, ...verdict } })
  }

  return [route('POST', '/api/desktop/seedance/assets', check)]
}
