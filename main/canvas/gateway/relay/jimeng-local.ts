import { writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'

/** To the service that works on the author's own Jimeng account. It writes the whole answer. */
export async function forwardToJimengLocal({ gateway, url, method, body, response }: GatewayExchange): Promise<void> {
  const { handleJimengLocal } = gateway.options
  if (handleJimengLocal) await handleJimengLocal(url, method, body.unread(), response)
  else writeJson(response, 503, { success: false, error: 'JIMENG_LOCAL_NOT_AVAILABLE' })
}
