import { readLimitedBody } from '@main/support/download'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { errorMessage, parseJson } from '@shared/values'

const DEFAULT_TIMEOUT_MS = 10_000

/** One endpoint that serves the files of the feed's repository as they are stored there. */
export interface Mirror {
  /** Without a name it is shown by its position. */
  name: string
  /** An address in which `{repo}`, `{branch}` and `{path}` are filled in. */
  pattern: string
}

export interface TrendsSource {
  repo: string
  branch: string
  mirrors: readonly Mirror[]
}

export interface MirrorReadOptions {
  timeoutMs?: number
  /** Begin with the mirror that answered last. */
  preferActiveMirror?: boolean
}

function addressOf({ pattern }: Mirror, { repo, branch }: TrendsSource, path: string): string {
  const values: Record<string, string> = { repo, branch, path }
  const address = pattern.replace(/\{(repo|branch|path)\}/g, (_, name) => values[name] ?? '')
  secureServiceUrl(address, '榜单镜像')
  return address.includes('?') ? address : `${address}?t=${Date.now()}`
}

async function fetchJson(address: string, timeoutMs: number): Promise<unknown> {
  const text = await withTimeoutSignal(timeoutMs, '榜单读取超时，请稍后刷新', async (signal) => {
    const request = { cache: 'no-store', headers: { 'user-agent': 'PlotVane-Desktop' }, signal } as const
    const response = await fetch(address, request).catch((error) => {
      // All that the HTTP client says of a broken connection is "fetch failed".
      throw errorMessage(error) === 'fetch failed' ? new Error('连不上榜单，请检查网络后刷新', { cause: error }) : error
    })
    if (!response.ok) {
      await response.body?.cancel()
      throw new Error(`HTTP ${response.status}`)
    }
    return (await readLimitedBody(response)).toString()
  })
  const data = parseJson(text) ?? undefined
  if (data === undefined) throw new Error('榜单暂时读不出来，请稍后刷新')
  return data
}

export function createMirrorReader(source: TrendsSource) {
  const { mirrors } = source
  /** The mirror that answered last. */
  let activeMirror: Mirror | undefined

  return async function fetchJsonFromMirrors(path: string, options: MirrorReadOptions = {}) {
    const { timeoutMs = DEFAULT_TIMEOUT_MS, preferActiveMirror = true } = options
    const preferred = preferActiveMirror ? activeMirror : undefined
    const order = preferred ? [preferred, ...mirrors.filter((mirror) => mirror !== preferred)] : mirrors
    let failure: unknown
    for (const mirror of order) {
      try {
        const data = await fetchJson(addressOf(mirror, source, path), timeoutMs)
        activeMirror = mirror
        return { data, mirror: mirror.name || `mirror#${mirrors.indexOf(mirror)}` }
      } catch (error) {
        failure = error
      }
    }
    throw failure instanceof Error ? failure : new Error('全部镜像通道均失败')
  }
}
