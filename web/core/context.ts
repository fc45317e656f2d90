import { asList } from '@shared/values'
import { createStagedBrowserFiles } from '../files/staged-files'
import type { WebFetch } from '../transport/fetch-json'
import { createLongRequests } from './long-requests'
import { openExternalUrl } from './open-external'
import { createWebRequests } from './requests'
import * as results from './results'
import { createSessionScope, type Fence, type SessionScope } from './session-scope'

const MAX_EVENTS = 500

/** The timings of this page, for the diagnostics that the author may export. */
function createPerformanceEvents({ isChanging }: Pick<SessionScope, 'isChanging'>) {
  let events: readonly unknown[] = []
  return {
    getPerformanceEvents: () => events,
    recordPerformanceEvents(given: unknown) {
      const added = isChanging() ? [] : asList(given)
      events = [...events, ...added].slice(-MAX_EVENTS)
      return { success: true as const, count: added.length }
    },
  }
}

/** How members that have no channel report to the page's listeners, under the names of the listener members. */
function createWebEvents() {
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  return {
    subscribeWebEvent<Payload>(name: string, listener: (payload: Payload) => void): () => void {
      const entry = (payload: unknown) => listener(payload as Payload)
      const group = listeners.get(name) ?? new Set()
      listeners.set(name, group.add(entry))
      return () => {
        group.delete(entry)
        if (!group.size && listeners.get(name) === group) listeners.delete(name)
      }
    },
    notifyWebEvent(name: string, payload: unknown): void {
      for (const listener of [...(listeners.get(name) ?? [])]) {
        try {
          listener(payload)
        } catch (error) {
          console.error(`[web] ${name} listener failed:`, error)
        }
      }
    },
  }
}

type WebEvents = ReturnType<typeof createWebEvents>

/** The product passes none; tests put their own in place of the page's. */
export interface WebAdapterOptions {
  fetchImpl?: WebFetch
  createEventSource?(address: string): EventSource
  lockManager?: LockManager
  createBroadcastChannel?(name: string): BroadcastChannel
}

type Notify = WebEvents['notifyWebEvent']

/** What every family of members is made from. */
export type WebContext = ReturnType<typeof createWebContext>

export function createWebContext(options: WebAdapterOptions = {}) {
  const scope = createSessionScope()
  const { subscribeWebEvent, notifyWebEvent } = createWebEvents()
  return {
    ...options,
    ...results,
    ...scope,
    ...createWebRequests(scope, options.fetchImpl),
    ...createLongRequests(),
    ...createPerformanceEvents(scope),
    /** The callback may still tell the page how the old session's work has ended. */
    onSessionReset: (callback: (notify: Notify) => void) => scope.onReset(() => callback(notifyWebEvent)),
    subscribe: subscribeWebEvent,
    /** With a fence the page hears it only while that is valid. */
    notify(name: string, payload: unknown, fence?: Fence): void {
      if (!fence || scope.isFenceValid(fence)) notifyWebEvent(name, payload)
    },
    openExternalUrl,
    stagedBrowserFiles: createStagedBrowserFiles(),
  }
}
