import { isOneOf } from '@shared/values'
import type { WebContext } from './core/context'
import type { WebMembers } from './members'

const REPORTS_PER_WINDOW = 10
const REPORT_WINDOW_MS = 60_000

export function createShellMembers(context: WebContext) {
  const { request, openExternalUrl, recordPerformanceEvents, failed } = context
  const reports = { windowStart: Number.NEGATIVE_INFINITY, count: 0 }

  function mayReport(): boolean {
    const now = Date.now()
    if (now - reports.windowStart >= REPORT_WINDOW_MS) Object.assign(reports, { windowStart: now, count: 0 })
    return reports.count < REPORTS_PER_WINDOW && Boolean(++reports.count)
  }

  return {
    openExternalUrl: (address) => openExternalUrl(address).then(() => ({ success: true as const }), failed),
    recordPerformanceEvents: async (events) => recordPerformanceEvents(events),
    /** No message and no stack leaves the page: they can hold what the author writes. */
    async reportRendererError({ kind, name, code }) {
      if (!mayReport()) return { success: true }
      const isCode = typeof code === 'string' && /^[A-Z0-9_.:-]{1,80}$/.test(code)
      await request('/api/vq-web/telemetry/renderer-error', 'POST', {
        kind: isOneOf(kind, ['renderer-error', 'renderer-unhandled-rejection']) ? kind : 'renderer-error',
        name: /^[A-Za-z][A-Za-z0-9]{0,39}$/.test(name) ? name : 'Error',
        ...(isCode && { code }),
      })
      return { success: true }
    },
  } satisfies WebMembers
}
