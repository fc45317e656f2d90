// The listing site's login window, opened from the page of the daily report.
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { attachDriver } from './harness/driver'
import { button } from './harness/home'
import { startIpSite } from './harness/ip-site'
import { waitUntil } from './waits'

test('the login window stays on the site, and closes by itself once the login is verified', async () => {
  const site = await startIpSite(1)
  const studio = await openStudio({ env: { PLOTVANE_IP_SITE: site.origin, PLOTVANE_CLOUD_IS_OWN: '1' } })
  const { page } = studio
  const profile = join(studio.userDataDir, 'Partitions', 'ip-monitor-reelsheet-v1')
  const success = page.getByText('红果原站登录已验证成功')

  async function openLogin(): Promise<Page> {
    await button(page, '验证原站登录').click()
    const driver = await waitUntil(() => attachDriver(profile, site.origin).catch(() => undefined))
    return driver.page
  }

  await button(page, 'IP 每日监控').click()
  const first = await openLogin()
  await first.getByRole('button', { name: '登录' }).waitFor()
  expect(await first.evaluate('Object.keys(globalThis).filter((key) => /plotVane|desktop|host/i.test(key))')).toEqual(
    [],
  )
  await first.evaluate(`location.href = '${site.origin.replace('127.0.0.1', 'localhost')}/away'`)
  await first.evaluate(`void setTimeout(() => open('/notice'))`)
  await first.waitForURL('**/notice')
  expect(site.requests.map(({ url }) => url)).not.toContain('/away')
  await first.close()
  await button(page, '验证原站登录').and(page.locator(':enabled')).waitFor()
  expect(await success.count()).toBe(0)

  const second = await openLogin()
  await second.getByRole('button', { name: '登录' }).click()
  await success.waitFor()
  await waitUntil(() => second.isClosed())
  expect(studio.pageErrors).toEqual([])
})
