import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { anIpRecord } from '@main/ip-monitor/testing'
import type { IpRecord } from '@shared/ip-monitor/record'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, field, shown } from './harness/home'

const numberField = (page: Page, name: string) => page.getByRole('textbox', { name, exact: true })
const rowOf = (page: Page, title: string) => page.getByRole('row').filter({ hasText: title }).first()

async function search(page: Page, text: string): Promise<void> {
  await field(page, '搜索作品').fill(text)
}

const OWN_CLOUD = { env: { PLOTVANE_CLOUD_IS_OWN: '1' } }

test('an author follows the daily report, grades it by own rules and takes it along', async () => {
  const studio = await openStudio(OWN_CLOUD)
  const { page, cloud } = studio
  const released = cloud.fault({ path: '/plotvane/', stall: 'headers' })
  await button(page, 'IP 每日监控').click()
  await shown(page, '正在检查云端 IP 版本…')
  released.release()
  const report = page.getByRole('region', { name: '日报', exact: true })
  await report.getByText('【示例】').first().waitFor()

  const [gone, changed, ...others] = cloud.ipFeed.works()
  const found: IpRecord[] = Array.from({ length: 120 }, (_, index) =>
    anIpRecord(900_000 + index, { title: `夜航 ${index}`, readers: 2000 + index, month: gone!.month }),
  )
  const formula = anIpRecord(900_500, { title: '=1+1', author: '夜航', kind: 'story', readers: 90_000 })
  const works = [{ ...changed!, readers: 123_456 }, ...others, ...found.slice(1), formula]
  cloud.ipFeed.publish(works)
  await button(page, '同步云端日报').click()
  await shown(page, '云端日报已更新')
  await search(page, changed!.title)
  await rowOf(page, '123,456').getByText('变化').waitFor()
  await search(page, gone!.title)
  await shown(page, '没有符合条件的作品')
  await search(page, '夜航')
  await shown(page, '共 120 条')
  await rowOf(page, '夜航 119').getByText('新增').waitFor()
  await button(page, '同步云端日报').click()
  await shown(page, '已是云端最新版本，无需重复下载')

  const { delta } = cloud.ipFeed.publish(works.slice(50))
  cloud.ipFeed.alterByte(delta!.url)
  await button(page, '同步云端日报').click()
  await page.getByRole('alert').getByText('云端 IP 文件校验失败，未修改日报').waitFor()
  const history = page.getByRole('region', { name: '同步记录' }).getByRole('listitem')
  await history.filter({ hasText: '云端 IP 文件校验失败' }).getByText('手动 · 失败').waitFor()
  await shown(page, '共 120 条')

  await rowOf(page, '夜航 119').getByText('B 档', { exact: true }).waitFor()
  await numberField(page, 'A 档至少').fill('900')
  await button(page, '保存规则').click()
  await page.getByRole('alert').getByText('A 档在读数不能低于长篇门槛').waitFor()
  expect(await numberField(page, 'A 档至少').inputValue()).toBe('900')
  await numberField(page, 'A 档至少').fill('2100')
  await numberField(page, '网文至少').fill('2050')
  await button(page, '保存规则').click()
  await shown(page, '监控规则已保存')
  await rowOf(page, '夜航 119').getByText('A 档', { exact: true }).waitFor()

  await button(page, '3').press('Enter')
  await rowOf(page, '夜航 1 ').waitFor()
  await page.locator('.format').click()
  await page.locator('.n-select-menu:visible').getByText('表格 CSV').click()
  await button(page, '导出').press('Enter')
  const path = join(studio.filesDir, 'report.csv')
  expect(await studio.choosePath(path)).toMatch(/IP日报-20\d\d-\d\d-\d\d\.csv$/)
  await shown(page, '已导出全部 120 条筛选结果')
  await page.locator('button:focus').getByText('导出').waitFor()
  const [, ...lines] = (await readFile(path, 'utf8')).split('\r\n')
  expect(lines).toHaveLength(120)
  expect(lines[0]).toContain('夜航 119')
  expect(lines.filter((line) => line.includes(`"'=1+1"`))).toHaveLength(1)
  expect(studio.pageErrors).toEqual([])
})

test('a host that is killed while a snapshot loads keeps the earlier report, and the next sync is complete', async () => {
  const studio = await openStudio(OWN_CLOUD)
  const { cloud } = studio
  const total = cloud.ipFeed.works().length
  const countOf = async () => {
    const answer = await studio.call('queryIpReport', {})
    return answer.success ? answer.result.count : answer.error
  }
  expect(await countOf()).toBe(total)

  const works = Array.from({ length: 40_000 }, (_, index) => anIpRecord(900_000 + index))
  cloud.ipFeed.publish(works, { withoutDelta: true })
  await studio.page.evaluate(`new Promise((resolve) => {
    plotVane.onIpMonitorProgress(({ message, fetched }) => message === '正在载入云端快照…' && fetched > 4000 && resolve())
    void plotVane.ipMonitor.run()
  })`)
  await studio.killHost()
  await studio.start()
  expect(await countOf()).toBe(total)
  expect(await studio.call('runIpMonitor', undefined)).toEqual({ success: true, result: true })
  expect(await countOf()).toBe(works.length)
})
