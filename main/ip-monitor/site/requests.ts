import { fetchInPartition } from '@desktop/partition-fetch'
import type { Partition } from '@desktop/types'
import { readLimitedBody } from '@main/support/download'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { businessLoginAddress, isListAddress, loginStatusAddress } from './addresses'
import { SITE_FAILURES } from './failures'
import { ipMonitorSource } from './list-api'

const REQUEST_LIMIT_MS = 30_000
const MAX_PAGE_BYTES = 8 * 1024 * 1024

interface SiteRequestOptions {
  signal?: AbortSignal
  maxBytes?: number
}

function assertAnswered({ ok, status, body }: Response): void {
  if (status === 401 || status === 403) throw new Error('请先点“验证原站登录”完成登录，再同步')
  if (status === 429) throw new Error(SITE_FAILURES.rateLimited)
  if (!ok) throw new Error(`红果接口暂不可用（HTTP ${status}），请稍后重试`)
  if (!body) throw new Error('接口未返回内容')
}

/** Requests with the login of the site's partition. Hold the partition meanwhile. */
export function createSiteRequests(partition: Partition, siteOrigin: string, limitMs = REQUEST_LIMIT_MS) {
  let inFlight = new AbortController()
  const headers = {
    accept: 'application/json, text/plain, */*',
    'agw-js-conv': 'str',
    'playlet-author-type': '1',
    'playlet-role-type': '3',
    referer: ipMonitorSource(siteOrigin),
  }
  const loginAddresses = [loginStatusAddress(siteOrigin), businessLoginAddress(siteOrigin)]

  return {
    /** Answers the text of a page of the list or of a question about the login, and reads no other address. */
    async read(address: string, { signal, maxBytes = MAX_PAGE_BYTES }: SiteRequestOptions = {}): Promise<string> {
      if (!isListAddress(address, siteOrigin) && !loginAddresses.includes(address)) throw new Error('监控请求地址无效')
      const canceled = signal ? AbortSignal.any([signal, inFlight.signal]) : inFlight.signal
      async function receive(within: AbortSignal): Promise<string> {
        const response = await fetchInPartition(partition, address, { headers, signal: within })
        assertAnswered(response)
        const bytes = await readLimitedBody(response, { maxBytes, tooLargeMessage: '单页响应过大，已停止同步' })
        return bytes.toString('utf8')
      }
      try {
        return await withTimeoutSignal(limitMs, SITE_FAILURES.timedOut, receive, canceled)
      } catch (error) {
        if (canceled.aborted) throw new Error(SITE_FAILURES.canceled, { cause: error })
        // With these `fetch` tells of every fault of the network, and of a refused redirect.
        throw error instanceof TypeError ? new Error(SITE_FAILURES.unreachable, { cause: error }) : error
      }
    },
    cancelAll(): void {
      inFlight.abort()
      inFlight = new AbortController()
    },
  }
}
