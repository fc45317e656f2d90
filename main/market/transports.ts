import type { DesktopServices } from '@desktop/types'
import { download } from '@main/support/download'
import { errorCode } from '@shared/values'

const TIMEOUT_MS = 45_000
const SETTLE_MS = 2200
const TIMED_OUT = '页面加载超时'

const USER_AGENT =
  'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36'
const MOBILE_USER_AGENT =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 16_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/16.0 Mobile/15E148 Safari/604.1'

const PAGE = 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8'
const JSON_DATA = 'application/json,text/plain,*/*'

const userAgentOf = (mobile: boolean) => (mobile ? MOBILE_USER_AGENT : USER_AGENT)

interface TransportOptions {
  renderHtml: DesktopServices['renderHtml']
  /** Ends what is under way, and lets nothing new begin. */
  signal: AbortSignal
}

export type PageTransports = ReturnType<typeof createPageTransports>

/** Reads outside pages: nothing is cached, and nothing is tried twice. */
export function createPageTransports({ renderHtml, signal }: TransportOptions) {
  async function get(address: string, userAgent: string, accept: string): Promise<string> {
    const { origin, host } = new URL(address)
    const headers = { 'User-Agent': userAgent, Referer: origin, Accept: accept }
    const check = ({ ok, status }: Response) => {
      if (!ok) throw new Error(`HTTP ${status}`)
    }
    const time = { timeoutMs: TIMEOUT_MS, timeoutMessage: TIMED_OUT, pausesMs: [] }
    const request = download(address, { headers, check, signal, ...time })
    const { bytes } = await request.catch((error) => {
      // All that the HTTP client says of a broken connection is "fetch failed".
      const code = errorCode(error?.cause)
      throw code ? new Error(`无法连接 ${host}（${code}）`, { cause: error }) : error
    })
    return bytes.toString()
  }

  return {
    signal,
    fetchText: (address: string, mobile = false) => get(address, userAgentOf(mobile), PAGE),
    async fetchJson(address: string, query: Record<string, string> = {}): Promise<unknown> {
      const url = new URL(address)
      for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
      return JSON.parse(await get(url.href, USER_AGENT, JSON_DATA))
    },
    /** The page as it stands once its own scripts have built it. */
    fetchRenderedHtml: (address: string, mobile = false) =>
      renderHtml(address, { userAgent: userAgentOf(mobile), settleMs: SETTLE_MS, timeoutMs: TIMEOUT_MS, signal }),
  }
}
