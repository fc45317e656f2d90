import type { PageHost } from '@desktop/wire'
import { HOST_EVENTS, type PlatformApi, REQUEST_CHANNELS, REQUEST_GROUPS } from '@shared/channels'
import { errorMessage } from '@shared/values'

/** One member for every entry of the channel table. A request always answers an envelope. */
export function createBridge(host: PageHost): PlatformApi {
  const requests = Object.entries(REQUEST_CHANNELS).map(([member, { name, fallback }]) => {
    const ask = (request?: unknown) =>
      host.invoke(name, request).catch((error: unknown) => ({ success: false, error: errorMessage(error, fallback) }))
    return [member, ask] as const
  })
  const byMember = new Map<string, (request?: unknown) => Promise<unknown>>(requests)
  const groups = Object.entries(REQUEST_GROUPS).map(([group, members]) => [
    group,
    Object.fromEntries(Object.entries(members).map(([name, member]) => [name, byMember.get(member)])),
  ])
  const jimengLocal = Object.freeze({
    getStatus: byMember.get('getJimengLocalStatus'),
    saveAndValidate: (sessionId: unknown) => byMember.get('saveAndValidateJimengLocal')?.({ sessionId }),
    validate: byMember.get('validateJimengLocal'),
    clear: byMember.get('clearJimengLocal'),
  })
  const events = Object.entries(HOST_EVENTS).map(([member, { name }]) => [
    member,
    (listener: (payload: unknown) => void) => host.on(name, listener),
  ])
  const bridge: PlatformApi = Object.freeze({
    ...Object.fromEntries([...requests, ...groups, ...events]),
    jimengLocal,
  })

  // While this is the only listener the interface has not come up and holds nothing, so closing need not wait for it.
  bridge.onFlushRequest(({ requestId }) => {
    if (host.listenerCount(HOST_EVENTS.onFlushRequest.name) === 1) void bridge.confirmFlush({ requestId })
  })
  return bridge
}
