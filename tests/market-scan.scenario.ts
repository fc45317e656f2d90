// From a rank list to the analysis of a book, over made-up sites that the real browser has to render.
import { aPayload } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import { expect, onTestFinished, test } from 'vitest'
import { openStudio } from './harness'
import { desktopBox } from './harness/driver'
import { button } from './harness/home'
import { startNovelSites } from './harness/novel-sites'
import { choosePanel, openPanel, save, shows } from './harness/workbench'
import { waitFor } from './waits'

const CHAPTER = 'market-chapter-deconstruct'
const OPENING = 'market-novel-deconstruct'
const TABLES = ['novels', 'scan_runs', 'rank_items', 'chapters', 'deconstructions']

const chaptersOf = (count: number) => Array.from({ length: count }, (_, at) => `第${at + 1}次，灯在水上亮了起来。`)

test('an author scans a list, takes a book apart, and gets back what a crash cut off', async () => {
  const sites = await startNovelSites()
  onTestFinished(sites.close)
  sites.books = { 11: { title: '灯船' }, 21: { title: '夜渡', chapters: chaptersOf(5) } }
  sites.rank = ['11', '12', '13']
  const studio = await openStudio({ workspace: aPayload(), env: sites.env })
  const { cloud } = studio
  const address = () => studio.page.getByLabel('榜单或作品链接')
  const press = (name: string) => button(studio.page, name).click()
  const row = (title: string) => studio.page.getByRole('listitem').filter({ hasText: title })
  const chapterStates = () => studio.query('SELECT chapter_index AS at, status FROM market_chapters ORDER BY id')
  const chapterReads = () => sites.requests.filter((request) => /chapter|reader/.test(request))

  await openPanel(studio, '雾港来信', '市场扫榜')
  await address().fill('https://evil.example/?qidian.com/rank/')
  await press('扫榜')
  await shows(studio.page, '请提供起点或番茄的榜单链接')
  await studio.page.getByLabel('榜单取前几本').fill('2')
  await address().fill(sites.rankUrl('qidian'))
  await press('扫榜')
  await shows(studio.page, '榜单加载完成，选择单本书开始拆书')
  await row('灯船').waitFor()
  expect(await row('起点书籍').count()).toBe(1)
  expect([chapterReads(), cloud.requestsTo(({ taskType }) => taskType === CHAPTER)]).toEqual([[], []])

  sites.rank = ['21']
  await address().fill(sites.rankUrl('fanqie'))
  await press('扫榜')
  sites.faults = { '/reader/21000002': 500 }
  await row('夜渡').getByRole('button', { name: '拆书' }).click()
  await choosePanel(studio.page, '作品概览')
  await waitFor(() => expect(cloud.requestsTo(({ taskType }) => taskType === OPENING)).toHaveLength(1))
  await choosePanel(studio.page, '市场扫榜')
  await shows(studio.page, '单本拆书完成')
  await studio.page.getByRole('button', { name: /^夜渡/ }).click()
  await shows(studio.page, '4 章有正文，1 章下载失败')
  await shows(studio.page, '开篇钩子')
  expect(asRecord(cloud.requestsTo(({ taskType }) => taskType === OPENING)[0]).prompt).toContain('前 4 章的细纲')
  const runs = studio.query<{ task: string }>("SELECT task FROM ai_runs WHERE project_id = 'p1'")
  expect(runs.map(({ task }) => task).sort()).toEqual([CHAPTER, CHAPTER, CHAPTER, CHAPTER, OPENING])

  sites.faults = {}
  sites.requests.length = 0
  const cut = { text: '{"genre":"仙侠","openingHook":"灯在水上', cutOff: true }
  cloud.queueReply(OPENING, cut, cut)
  await press('重试')
  await shows(studio.page, '重试拆书完成')
  await shows(studio.page, 'AI 的回答没有写完，内容可能不完整，请检查后再用')
  expect(chapterReads()).toEqual(['fanqie /reader/21000002'])
  const paid = () => cloud.requestsTo(({ taskType }) => taskType === CHAPTER).length
  expect(paid()).toBe(5)
  await press('拆书')
  await shows(studio.page, '《夜渡》已经拆完')
  await save(studio.page, '取消')
  sites.books['21'] = { title: '夜渡', chapters: chaptersOf(6) }
  await studio.page.getByLabel('拆前几章').fill('6')
  await press('拆书')
  await shows(studio.page, '6 章有正文')
  await shows(studio.page, '重试拆书完成')
  expect(paid()).toBe(6)
  await studio.page.getByLabel('拆前几章').fill('5')

  await press('返回书目')
  sites.books['23'] = { title: '潮信', chapters: chaptersOf(3) }
  cloud.queueReply(CHAPTER, { text: '{"summary":"灯在水上","nodes":[]}' }, { text: '{"summary":"', stall: 'body' })
  const before = paid()
  await address().fill(sites.bookUrl('fanqie', '23'))
  await address().press('Enter')
  await waitFor(() => expect(paid()).toBe(before + 2))
  await studio.page.getByRole('button', { name: '停止 拆书' }).first().click()
  await shows(studio.page, '拆书已停止。拆好的章节都在，再拆这本书会接着做。')
  await press('重试')
  await shows(studio.page, '重试拆书完成')
  expect(paid()).toBe(before + 4)

  sites.books['22'] = { title: '盐路', chapters: chaptersOf(3) }
  sites.faults = { '/reader/22000002': 'hang' }
  await press('返回书目')
  await address().fill(sites.bookUrl('fanqie', '22'))
  await address().press('Enter')
  await shows(studio.page, '正在下载《盐路》前 5 章')
  await waitFor(() => expect(chapterReads().at(-1)).toContain('22000002'))
  await studio.closeWindow()
  await desktopBox(studio.page).getByText('“市场扫榜拆书：开篇”正在进行，还没有收到结果').waitFor()
  await studio.pressInBox('返回')
  await studio.killHost()
  sites.faults = {}
  sites.requests.length = 0
  await studio.start()
  await openPanel(studio, '雾港来信', '市场扫榜')
  await row('盐路').getByText('未下载完').waitFor()
  const interrupted = "SELECT error FROM market_scan_runs WHERE status = 'error'"
  expect(studio.query(interrupted)).toEqual([{ error: '任务已停止' }, { error: '任务被中断，请重试' }])
  await row('盐路').getByRole('button', { name: '重试' }).click()
  await shows(studio.page, '重试拆书完成')
  expect(chapterReads()).toHaveLength(2)
  expect(chapterStates().every(({ status }) => status === 'downloaded')).toBe(true)

  expect(await studio.call('deleteLocalProject', { projectId: 'p1' })).toMatchObject({ success: true })
  expect(TABLES.flatMap((name) => studio.query(`SELECT * FROM market_${name}`))).toEqual([])
  expect(studio.pageErrors).toEqual([])
})
