import { createHash, timingSafeEqual } from 'node:crypto'
import { asText, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import type { Route } from '../route'

const digest = (text: string) => createHash('sha256').update(text).digest()

/** The lines that the studio may call by itself. They hold keys, so without a token nobody reads them. */
export function runtimeConfigRoutes(configs: UnknownRecord, token = ''): Route[] {
  return [
    {
      method: 'GET',
      path: '/api/desktop/runtime-config',
      open: true,
      async handle({ request: { headers }, answer }) {
        const sent = asText(headers['x-desktop-config-token'])
        if (!token || !timingSafeEqual(digest(sent), digest(token))) throw new Refusal(403, '配置读取令牌无效')
        const etag = `"${digest(JSON.stringify(configs)).toString('base64url')}"`
        if (headers['if-none-match'] === etag) return answer.stream(304, 'application/json', [], { etag })
        await answer.json({ configs }, 200, { etag })
      },
    },
  ]
}
