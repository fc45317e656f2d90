import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { asRecord, asText } from '@shared/values'
import type { App } from 'vue'

const WINDOW_MS = 60_000
const MAX_REPORTS_PER_WINDOW = 10

type ErrorKind = 'renderer-error' | 'renderer-unhandled-rejection'

/** Only a name and a code leave the page: a message or a stack could quote the author's text. */
export function describeRendererError(kind: ErrorKind, error: unknown) {
  const name = asText(asRecord(error).name)
  const code = asText(asRecord(error).code)
  return {
    kind,
    name: /^[A-Za-z][A-Za-z0-9]{0,39}$/.test(name) ? name : 'Error',
    ...(/^[A-Z0-9_.:-]{1,80}$/.test(code) && { code }),
  }
}

export function installRendererErrorReporting(app: App): void {
  let windowOpenedAt = Date.now()
  let count = 0

  async function report(kind: ErrorKind, error: unknown) {
    if (Date.now() - windowOpenedAt >= WINDOW_MS) {
      windowOpenedAt = Date.now()
      count = 0
    }
    if (count >= MAX_REPORTS_PER_WINDOW) return
    count++
    try {
      await getPlatformBridgeOrNull()?.reportRendererError?.(describeRendererError(kind, error))
    } catch {
      // A report that fails must not become the next report.
    }
  }

  app.config.errorHandler = (error) => {
    console.error(error)
    void report('renderer-error', error)
  }
  window.addEventListener('error', ({ error, message }) => {
    // The browser's way to say that a layout takes one more frame. It would crowd out the real ones.
    if (!message.startsWith('ResizeObserver loop')) void report('renderer-error', error)
  })
  window.addEventListener('unhandledrejection', (event) => void report('renderer-unhandled-rejection', event.reason))
}
