import { type EventMember, type EventOf, HOST_EVENTS, type PlatformApi, REQUEST_CHANNELS } from '@shared/channels'
import { onTestFinished, vi } from 'vitest'

export interface FakeBridge {
  /** Plays the host's part in an event. */
  emit<M extends EventMember>(member: M, payload: EventOf<M>): void
}

/** Stands in for the host during one test. A request that `members` does not serve fails with its fallback text. */
export function installFakeBridge(members: Partial<PlatformApi> = {}): FakeBridge {
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const requests = Object.entries(REQUEST_CHANNELS).map(([member, { fallback }]) => [
    member,
    async () => ({ success: false, error: fallback }),
  ])
  const events = Object.keys(HOST_EVENTS).map((member) => {
    const subscribed = new Set<(payload: unknown) => void>()
    listeners.set(member, subscribed)
    const subscribe = (listener: (payload: unknown) => void) => {
      subscribed.add(listener)
      return () => subscribed.delete(listener)
    }
    return [member, subscribe]
  })
  vi.stubGlobal('plotVane', { ...Object.fromEntries([...requests, ...events]), ...members })
  onTestFinished(() => void vi.unstubAllGlobals())

  return {
    emit(member, payload) {
      for (const listener of listeners.get(member) ?? []) listener(payload)
    },
  }
}
