import type { MemoryDesktop } from '@desktop/memory/memory-desktop'

/** Each holds a base as large as the library. A page that is dropped loads anew before it can save. */
const MAX_PAGES = 24

interface HostPage {
  id: string
  windowId: string
  /** Its last whole load. Only a save that was built on that one can be measured against it. */
  loadId?: string
  close(): Promise<void>
}

/** The browser's pages, for each of which the host sees a window. */
export function createHostPages(desktop: Pick<MemoryDesktop, 'openWindow'>) {
  /** The one that was used last comes last. */
  const pages = new Map<string, Promise<HostPage>>()

  async function open(id: string): Promise<HostPage> {
    const window = await desktop.openWindow({ path: '/' })
    const page: HostPage = { id, windowId: window.id, close: () => window.destroy() }
    byWindow.set(window.id, id)
    return page
  }
  const byWindow = new Map<string, string>()

  async function close(id: string): Promise<void> {
    const page = await pages.get(id)
    pages.delete(id)
    if (!page) return
    byWindow.delete(page.windowId)
    await page.close()
  }

  return {
    of(id: string): Promise<HostPage> {
      const page = pages.get(id) ?? open(id)
      pages.delete(id)
      pages.set(id, page)
      const [oldest] = pages.keys()
      if (pages.size > MAX_PAGES && oldest !== undefined) void close(oldest)
      return page
    },
    idOf: (windowId?: string) => (windowId === undefined ? undefined : byWindow.get(windowId)),
    close,
  }
}
