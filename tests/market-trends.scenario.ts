import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { sampleTrendsFiles } from '@local-cloud/trends/feed'
import { asRecord, recordList } from '@shared/values'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { button, shown } from './harness/home'

const LISTS = 'api/female-new/lastest/all.json'
const REVIEW = '<img src=x onerror="document.title=1">\n又**粗**又细'

/** The sample lists, in which the first category has this review. */
function listsWithMarkup() {
  const lists = asRecord(sampleTrendsFiles().get(LISTS))
  const [first, ...others] = recordList(lists.categories)
  return { ...lists, categories: [{ ...first, trend: { summary: REVIEW } }, ...others] }
}

async function reopen(page: Page): Promise<void> {
  await button(page, '返回我的作品').click()
  await button(page, '番茄风向标').click()
}

test('the trend boards are read once, and stay readable when the feed is gone', async () => {
  const studio = await openStudio({
    env: { PLOTVANE_CLOUD_IS_OWN: '1' },
    cloud: {
      routes: [
        { method: 'GET', path: `/trends/${LISTS}`, open: true, handle: ({ answer }) => answer.json(listsWithMarkup()) },
      ],
    },
  })
  const { page, cloud } = studio
  await button(page, '番茄风向标').click()
  await shown(page, '镜像 · 本地云（示例）')
  const ranks = page.getByRole('region', { name: '分类榜' })
  await ranks.getByText('<img src=x onerror="document.title=1">').waitFor()
  expect(await ranks.locator('strong').allTextContents()).toEqual(['粗'])
  expect(await ranks.locator('img').count()).toBe(0)

  await button(page, '豪门总裁').click()
  const book = ranks.getByRole('listitem').filter({ hasText: '【示例】联姻对象是甲方' })
  expect(await book.getByRole('button', { name: '访问原文' }).isDisabled()).toBe(true)
  await page.getByRole('tab', { name: '近 30 天' }).click()
  await page.getByText('【示例】近 30 天').waitFor()

  const requests = cloud.requestsTo('/trends').length
  await reopen(page)
  await ranks.waitFor()
  await shown(page, '缓存 · 本地云（示例）')
  expect(cloud.requestsTo('/trends')).toHaveLength(requests)

  const cache = join(studio.userDataDir, 'data', 'fanqie-trends-cache')
  for (const name of await readdir(cache)) {
    const record = JSON.parse(await readFile(join(cache, name), 'utf8'))
    await writeFile(join(cache, name), JSON.stringify({ ...record, fetchedAt: 1 }))
  }
  cloud.fault({ path: '/trends', status: 503, times: Number.POSITIVE_INFINITY })
  await reopen(page)
  await ranks.waitFor()
  expect(cloud.requestsTo('/trends').length).toBeGreaterThan(requests)
  await shown(page, '缓存 · 本地云（示例）')

  await page.getByRole('button', { name: '男频新书榜' }).click()
  await page.getByText('加载榜单「男频新书榜」失败：HTTP 503').waitFor()
  await button(page, '重试').waitFor()
  await rm(cache, { recursive: true })
  await button(page, '刷新榜单').click()
  await shown(page, '“女频新书榜”暂无数据')
  await page.getByRole('button', { name: '男频新书榜' }).click()
  await shown(page, '“男频新书榜”暂无数据')
  expect(studio.pageErrors).toEqual([])
})
