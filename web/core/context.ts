import { createStagedBrowserFiles } from '../files/staged-files'
import type { WebFetch } from '../transport/fetch-json'
import { createWebEvents, type WebEvents } from './events'
import { createLongRequests } from './long-requests'
import { openExternalUrl } from './open-external'
import { createPerformanceEvents } from './performance-events'
import { createWebRequests } from './requests'
import * as results from './results'
import { createSessionScope, type Fence } from './session-scope'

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
