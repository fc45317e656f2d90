import type { WebOriginOptions } from '@shared/external-jobs/web-origin'
import { isAllowedWebAddress, parseOrigin } from '@shared/external-jobs/web-origin'

/** The partition of the windows on the web origin. The host's requests to its backend carry the cookies in it. */
export const WEB_ORIGIN_PARTITION = 'persist:web-origin'

/** The only web pages that may use this machine are those of the one origin. */
export const webOriginOptions = (origin: string): WebOriginOptions => ({
  allowedOrigins: [origin],
  allowLoopbackHttp: origin.startsWith('http:'),
})

/** The web edition that the main window shows in place of the studio's own interface. */
export function readWebOrigin({ PLOTVANE_WEB_ORIGIN }: NodeJS.ProcessEnv): string | undefined {
  const given = PLOTVANE_WEB_ORIGIN?.trim()
  if (!given) return undefined
  const origin = parseOrigin(given)?.origin
  if (origin && isAllowedWebAddress(origin, webOriginOptions(origin))) return origin
  console.warn('[plan-a] PLOTVANE_WEB_ORIGIN 只能是 https 来源，或带端口的 http://127.0.0.1；已忽略')
  return undefined
}
