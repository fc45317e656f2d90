import { asList } from '@shared/values'
import type { SessionScope } from './session-scope'

const MAX_EVENTS = 500

/** The timings of this page, for the diagnostics that the author may export. */
export function createPerformanceEvents({ isChanging }: Pick<SessionScope, 'isChanging'>) {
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
