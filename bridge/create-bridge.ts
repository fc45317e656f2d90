import type { PageHost } from '@desktop/wire'
import { HOST_EVENTS, type PlatformApi, REQUEST_CHANNELS, REQUEST_GROUPS } from '@shared/channels'
import { errorMessage } from '@shared/values'

/** One member for every entry of the channel table. A request always answers an envelope. */
export function createBridge(host: PageHost): PlatformApi {
  const requests = Object.entries(REQUEST_CHANNELS).map(([member, { name, fallback }]) => [
    member,
    (request: unknown) =>
      host.invoke(name, request).catch((error: unknown) => ({ success: false, error: errorMessage(error, fallback) })),
  ])
  const byMember = new Map(requests.map(([member, ask]) => [member, ask]))
  const groups = Object.entries(REQUEST_GROUPS).map(([group, members]) => [
    group,
    Object.fromEntries(Object.entries(members).map(([name, member]) => [name, byMember.get(member)])),
  ])
  const events = Object.entries(HOST_EVENTS).map(([member, { name }]) => [
    member,
    (listener: (payload: unknown) => void) => host.on(name, listener),
  ])
  const bridge: PlatformApi = Object.freeze(Object.fromEntries([...requests, ...groups, ...events]))

  // While this is the only listener the interface has not come up and holds nothing, so closing need not wait for it.
  bridge.onFlushRequest(({ requestId }) => {
    if (host.listenerCount(HOST_EVENTS.onFlushRequest.name) === 1) void bridge.confirmFlush({ requestId })
  })
  return bridge
}
