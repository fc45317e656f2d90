import { deferred } from '@shared/async/waits'
import { aChapter, anOutlineItem, aPayload } from '@shared/testing/builders'
import type { PlotThread } from '@shared/workspace/types'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { clickChapter, openChapter, typeAtEnd } from './harness/chapter-studio'
import { button } from './harness/home'
import { APP_STORE } from './harness/interface'

const LONG_TEXT = '雨'.repeat(6000) + '风'.repeat(4000)
const FOUND = ['没有署名的信', '船夫的旧伤', '空宅里的灯', '少收的船钱', '断剑'].map((title) => ({
  title,
  description: `${title}，正文只提了一句，没有交代来历。`,
  tags: ['悬念', '渡口'],
}))

function aThread(title: string, status: PlotThread['status'], closedInChapterId = ''): PlotThread {
  const time = new Date(0).toISOString()
  return {
    id: title,
    title,
    status,
    description: '',
    openedInChapterId: 'c2',
    tags: [],
    createdAt: time,
    updatedAt: time,
    closedInChapterId,
  }
}

async function choose({ page }: Studio, entry: string): Promise<void> {
  await button(page, '本章提炼').click()
  const option = page.locator('.n-dropdown-option', { hasText: entry })
  await option.click()
  await option.waitFor({ state: 'detached' })
}

test('threads, summary and inspiration go to the chapter that was asked about', async () => {
  const chapters = [
    aChapter({ id: 'c1', title: '第1章：夜渡', content: `<p>${LONG_TEXT}</p>` }),
    aChapter({ id: 'c2', title: '第2章：空宅', content: '<p>门开着。</p>', summary: '旧摘要', outlineItemId: 'o2' }),
    aChapter({ id: 'c3', title: '第3章：留白', content: '' }),
  ]
  const plotThreads = [aThread('断剑', 'open'), aThread('婚书', 'resolved', 'c2'), aThread('旧案', 'resolved')]
  const outlineItems = [anOutlineItem({ id: 'o2', summary: '原定的情节' })]
  const studio = await openStudio({ workspace: aPayload({ chapters, plotThreads, outlineItems }) })
  const { page, cloud } = studio
  const requestOf = (task: string, count = 1) => cloud.waitForRequest(({ taskType }) => taskType === task, count)
  const summaries = () => studio.query("SELECT summary FROM chapters WHERE id = 'c2'")

  await openChapter(studio, 'c3')
  await choose(studio, '识别伏笔')
  await page.getByText('章节暂无正文，无法识别伏笔').waitFor()
  expect(cloud.requests.filter(({ taskType }) => taskType)).toEqual([])

  const release = deferred<void>()
  cloud.queueReply('plot-thread-detect', { json: { entries: FOUND }, stall: 'answer', until: release.promise })
  await clickChapter(studio, '第1章：夜渡')
  await choose(studio, '识别伏笔')
  const { prompt } = await requestOf('plot-thread-detect')
  const [opening, end] = [LONG_TEXT.slice(0, 1500), LONG_TEXT.slice(-4500)]
  expect(prompt).toContain(`${opening}\n\n（中间约 4000 字没有列出）\n\n${end}\n`)
  expect(prompt).toContain('- 断剑\n- 婚书')
  expect(prompt).not.toContain('旧案')
  await clickChapter(studio, '第2章：空宅')
  release.resolve()
  for (const { description } of FOUND.slice(2, 4)) await page.getByText(description).click()
  await button(page, '添加选中（2）').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.evaluate(`${APP_STORE}.updatePlotThread(${APP_STORE}.plotThreads.at(-1).id, { title: '改过的名字' })`)
  cloud.queueReply('plot-thread-detect', { json: { entries: FOUND } })
  await choose(studio, '识别伏笔')
  await button(page, '添加选中（0）').waitFor()
  await button(page, '取消').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.evaluate(
    `${APP_STORE}.updatePlotThread(${APP_STORE}.plotThreads.at(-1).id, { title: '${FOUND[1]?.title}' })`,
  )

  cloud.queueReply('chapter-summarize', ' \n', { text: '半句', cutOff: true }, '她进了空宅。')
  await choose(studio, '生成摘要')
  await page.getByText('AI 返回了空摘要').waitFor()
  await choose(studio, '生成摘要')
  await page.getByText('AI 的摘要没有写完').waitFor()
  expect(summaries()).toEqual([{ summary: '旧摘要' }])
  await page.locator('.manuscript').click()
  await typeAtEnd(studio, '灯还亮着。')
  await choose(studio, '生成摘要')
  expect((await requestOf('chapter-summarize', 3)).prompt).toContain('门开着。灯还亮着。')
  const question = page.getByRole('dialog', { name: '大纲里已有剧情描述' })
  await question.getByText('旧摘要').and(question.getByText('原定的情节')).waitFor()
  await button(page, '保留原来的').click()
  await page.getByText('AI 写的摘要没有保存，可以在“AI 调用记录”里找到').waitFor()

  cloud.queueReply('chapter-summarize', '她推开了门。')
  await choose(studio, '生成摘要')
  await question.waitFor()
  await page.evaluate(`${APP_STORE}.updateChapter('c2', { summary: '我写的摘要' })`)
  await button(page, '换成新的').click()
  await button(question.filter({ hasText: '我写的摘要' }), '保留原来的').click()
  await question.last().waitFor({ state: 'detached' })

  await choose(studio, '剧情转折')
  await page.getByText('已生成 4 张剧情转折灵感卡片').waitFor()
  expect(studio.pageErrors).toEqual([])

  await studio.restart()
  expect(summaries()).toEqual([{ summary: '我写的摘要' }])
  expect(studio.query('SELECT summary FROM outline_items')).toEqual([{ summary: '原定的情节' }])
  expect(studio.query("SELECT title FROM plot_threads WHERE opened_in_chapter_id = 'c1' ORDER BY rowid")).toEqual(
    FOUND.slice(0, 2).map(({ title }) => ({ title })),
  )
  expect(studio.query('SELECT type, source FROM inspiration_entries')).toEqual(
    Array(4).fill({ type: '剧情转折', source: 'ai' }),
  )
})

test('the spiral goes on without its expansion, and can be canceled in it', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const { page, cloud } = studio
  const input = { settings: {}, projectId: 'p1', projectGenre: '悬疑', projectPremise: '她连夜过江。' }
  const takeEvents = () => page.evaluate('spiralEvents.splice(0)')
  await page.evaluate(
    "spiralEvents = [], void plotVane.onSpiralProgress(({ phase, status }) => spiralEvents.push(phase + ' ' + status))",
  )
  const untilExpansion = ['seed running', 'seed done', 'expand running']

  expect(await studio.call('spiralBootstrap', { ...input, projectPremise: '  ' })).toEqual({
    success: false,
    error: '缺少小说简介。',
  })

  cloud.queueReply('spiral-expand', '不是 JSON', '仍然不是')
  expect(await studio.call('spiralBootstrap', input)).toMatchObject({
    result: {
      seed: { protagonist: { name: '示例名称' } },
      expand: { supportingCharacters: [], outlineBeats: [], expandedWorldview: [] },
    },
  })
  await expect.poll(() => page.evaluate('spiralEvents.length')).toBe(6)
  expect(await takeEvents()).toEqual([...untilExpansion, 'expand error', 'validate running', 'validate done'])
  expect(cloud.requests.at(-1)?.prompt).toContain('主角：示例名称')

  cloud.queueReply('spiral-expand', { stall: 'answer' })
  const canceled = studio.call('spiralBootstrap', input)
  await cloud.waitForRequest(({ taskType }) => taskType === 'spiral-expand', 3)
  expect(await studio.call('cancelSpiralBootstrap', undefined)).toEqual({ success: true })
  expect(await canceled).toEqual({ success: false, error: '螺旋生成已取消' })
  expect(await studio.call('cancelSpiralBootstrap', undefined)).toMatchObject({ success: false })
  expect(await takeEvents()).toEqual(untilExpansion)
})
