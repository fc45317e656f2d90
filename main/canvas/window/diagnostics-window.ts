import type { Partition, SiteWindow } from '@desktop/types'
import { logError } from '@main/support/log-error'
import { placeDiagnosticsWindow } from './placement'
import { isTrustedUrl } from './trusted-url'

const PAGE = '/diagnostics'
const PATHS = [PAGE, '/api/diagnostics/export']

/** The second window of a canvas, on a page of its backend that needs nothing of the host. */
export function createDiagnosticsWindow(partition: Partition, getBaseUrl: () => string) {
  let opening: Promise<SiteWindow> | undefined

  async function open(): Promise<SiteWindow> {
    const baseUrl = getBaseUrl()
    const window = await partition.openWindow({
      address: baseUrl + PAGE,
      title: '砚舟画布 · 系统诊断',
      background: '#111827',
      place: placeDiagnosticsWindow,
      mayNavigate: (address) => isTrustedUrl(address.href, baseUrl) && PATHS.includes(address.pathname),
    })
    window.on('closed', () => (opening = undefined))
    window.on('load-failed', () => void window.destroy())
    return window
  }

  return {
    isDiagnosticsPage: (address: string) => isTrustedUrl(address, getBaseUrl()) && new URL(address).pathname === PAGE,
    async show(): Promise<void> {
      opening ??= open()
      try {
        await (await opening).focus()
      } catch (error) {
        opening = undefined
        logError('[tidewren-canvas] diagnostics did not open:', error)
      }
    },
    async close(): Promise<void> {
      const window = await opening?.catch(() => undefined)
      await window?.destroy()
    },
  }
}
