/*
 * Answers two status calls with fixed replies that report no connection, and refuses the other
 * calls under the same root with 503.
 */
import { Refusal } from '../http'
import { type Route, route } from '../route'

const ROOT = '/api/desktop/feishu'
const NO_BRIDGE = '本地云没有连接飞书，需要换用带飞书桥接的云端。'

/** The local cloud has no Feishu application, and does not pretend to. */
export function feishuRoutes(): Route[] {
  const status = { enabled: false, message: NO_BRIDGE, binding: null, latestJob: null }
  const session = { status: 'not_connected', connected: false, permissionStatus: 'not_connected', message: '' }
  // Rejects instead of throwing, so the refusal arrives as a failed promise, like that of an async
  // handler.
  const refuse = () => Promise.reject(new Refusal(503, NO_BRIDGE))
  // The `.*` pattern also covers the two fixed paths, which stand ahead of it.
  return [
    route('GET', `${ROOT}/publishing/status`, ({ answer }) => answer.json(status)),
    route('GET', `${ROOT}/auth/session`, ({ answer }) => answer.json(session)),
    ...(['GET', 'POST', 'PUT', 'DELETE'] as const).map((method) => ({ method, path: `${ROOT}/.*`, handle: refuse })),
  ]
}
