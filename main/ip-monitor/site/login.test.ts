import { createMemoryPartition } from '@desktop/memory/memory-partition'
import type { SiteCookie } from '@desktop/types'
import { startIpSite } from '@tests/harness/ip-site'
import { waitFor } from '@tests/waits'
import { afterEach, expect, test, vi } from 'vitest'
import { isSiteAddress } from './addresses'
import { ipPageUrl } from './list-api'
import { createSiteRequests } from './requests'
import { createIpSite } from './site'
import { listedWork } from './testing'
import { watchIpLogin } from './watch-login'

const aCookie = (fields: Partial<SiteCookie> = {}): SiteCookie => ({
  name: 'sessionid',
  value: 'member',
  domain: '127.0.0.1',
  path: '/',
  secure: false,
  httpOnly: true,
  sameSite: 'unspecified',
  ...fields,
})

const addressOf = (siteOrigin: string) => ipPageUrl({ siteOrigin, month: '2026-12', page: 1, pageSize: 20 })

afterEach(() => void vi.useRealTimers())

test('a request carries the login, and tells what went wrong', async () => {
  const site = await startIpSite(1)
  const partition = createMemoryPartition('site')
  const { read, cancelAll } = createSiteRequests(partition, site.origin)
  const address = addressOf(site.origin)
  await expect(read(address)).rejects.toThrow('请先点“验证原站登录”完成登录')
  await partition.setCookies([aCookie()])
  expect(JSON.parse(await read(address))).toMatchObject({ code: 0, data: { total: 1 } })
  expect(site.requests.at(-1)?.headers).toMatchObject({
    'playlet-role-type': '3',
    referer: `${site.origin}/page/copyright/ip/list?tab=comic_playlet_ip`,
  })

  for (const [fault, message] of [
    [429, '平台暂时限流'],
    [503, '红果接口暂不可用（HTTP 503）'],
    [302, '连接红果失败'],
  ] as const) {
    site.fault = fault
    await expect(read(address), message).rejects.toThrow(message)
  }
  site.fault = 'hang'
  await expect(createSiteRequests(partition, site.origin, 20).read(address)).rejects.toThrow('请求超过 30 秒')
  const asked = site.requests.length
  const canceled = read(address)
  await waitFor(() => expect(site.requests.length).toBeGreaterThan(asked))
  cancelAll()
  await expect(canceled).rejects.toThrow('请求已取消')

  site.fault = undefined
  site.list.works = [listedWork(1, { book_desc: '长'.repeat(3 * 1024 * 1024) })]
  await expect(read(address)).rejects.toThrow('单页响应过大')
  const strange = [`${site.origin}/other`, address.replace('://', '://me@'), addressOf('https://www.other.example')]
  for (const one of strange) await expect(read(one), one).rejects.toThrow('监控请求地址无效')
})

test('the login window may show the site alone, with "www." and without', () => {
  const allowed = (address: string) => isSiteAddress(address, 'https://www.listing.example')
  expect(['https://www.listing.example/a', 'https://listing.example/b'].filter(allowed)).toHaveLength(2)
  const others = ['http://listing.example/', 'https://me@listing.example/', 'https://a.listing.example/', 'about:blank']
  expect(others.filter(allowed)).toEqual([])
})

async function watchWindow(verify: () => Promise<boolean>) {
  vi.useFakeTimers()
  const partition = createMemoryPartition('site')
  const window = await partition.openWindow({ address: 'https://site.example/', title: '', mayNavigate: () => true })
  const result = watchIpLogin({ window, isOnSite: () => true, loginCookies: () => partition.cookies(), verify })
  return { partition, window, result }
}

test('a login is looked for after every change, a few times more, and again with the next cookie', async () => {
  const checks: number[] = []
  let isLoggedIn = false
  const { partition, window, result } = await watchWindow(async () => {
    checks.push(Date.now() - start)
    if (checks.length === 2) throw new Error('offline')
    // The site may renew a cookie with each answer.
    if (!isLoggedIn && checks.length === 3) await partition.setCookies([aCookie({ value: 'visitor' })])
    return isLoggedIn
  })
  const start = Date.now()
  window.emit('loaded', undefined)
  await vi.advanceTimersByTimeAsync(1500)
  expect(window.page.title).toContain('红果登录尚未验证成功')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(checks).toEqual([400, 1400, 3400, 3800])
  expect(window.page.title).toContain('登录验证成功后自动返回')

  isLoggedIn = true
  await partition.setCookies([aCookie()])
  await vi.advanceTimersByTimeAsync(1000)
  expect(await result).toBe(true)
  expect([checks.length, window.isClosed()]).toEqual([5, true])
})

test('a login page that cannot be loaded closes its window with a reason', async () => {
  const { window, result } = await watchWindow(async () => false)
  window.emit('load-failed', { address: 'https://site.example/', code: 'ERR_CONNECTION_REFUSED' })
  await expect(result).rejects.toThrow('红果登录页加载失败（ERR_CONNECTION_REFUSED），请检查网络后重试')
  expect(window.isClosed()).toBe(true)
})

test('everybody who asks for the login gets the one window', async () => {
  const partition = createMemoryPartition('site')
  const site = createIpSite(partition, 'https://www.listing.example')
  const first = site.openLogin()
  await waitFor(() => expect(partition.windows()).toHaveLength(1))
  const [window] = partition.windows()
  const second = site.openLogin()
  expect(window?.state.focusCount).toBe(1)
  await site.stop()
  expect(await Promise.all([first, second])).toEqual([false, false])
  expect(partition.state.holds).toBe(0)

  partition.state.userAgent = 'Reader/1'
  await expect(site.openLogin()).rejects.toThrow('无法初始化红果登录浏览器，请重启应用')
})
