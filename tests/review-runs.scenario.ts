import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { deferred } from '@shared/async/waits'
import { aChapter, aPayload, aVolume, aWorkspace } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { WRITING_LINES } from '../local-cloud/routes/models'
import { openStudio, type Studio } from './harness'
import { clickChapter, manuscript, openChapter, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, createBlankDrama, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import {
  aDrama,
  anEpisode,
  chooseReview,
  episodes,
  newestReport,
  reviewOf,
  startReview,
  storedReview,
  suggestion,
} from './harness/review'
import { openTeam } from './harness/team'
import { openWeb } from './harness/web'
import { card, shows } from './harness/workbench'

const KIND = 'short-drama-review-'
const STALL = { stall: 'headers' } as const

const requests = ({ cloud }: Studio, kind = '') =>
  cloud.requestsTo(({ taskType }) => (kind ? taskType === KIND + kind : taskType.startsWith(KIND)))
const kindsOf = (studio: Studio) => requests(studio).map(({ taskType }) => taskType.slice(KIND.length))
const episodeIn = ({ prompt }: { prompt: string }) =>
  Number(/第(\d+)批货/.exec(prompt.split('正式正文：').at(-1) ?? '')?.[1])
const untilEnded = (studio: Studio, state: string) => expect.poll(() => newestReport(studio)?.state).toBe(state)
const useLine = ({ page }: Studio, model: string) =>
  page.evaluate(`${APP_STORE}.updateActiveAiProfileModel('${model}', 'manual')`)

async function openBook(chapters: unknown[]): Promise<Studio> {
  const outlineVolumes = [aVolume({ wordTarget: `${chapters.length}集` })]
  const studio = await openStudio({ workspace: aPayload({ chapters, outlineVolumes }, { projects: [aDrama()] }) })
  await openChapter(studio, 'c1')
  return studio
}

function commonStart(texts: string[]): string {
  const [first = ''] = texts
  const length = [...first].findIndex((character, at) => texts.some((text) => text[at] !== character))
  return first.slice(0, length)
}

test('a deep review shares its prompts’ beginning, survives a crash, and pays for no stage twice', async () => {
  const studio = await openBook(episodes(10))
  const { cloud } = studio
  await useLine(studio, WRITING_LINES.deepSeek)
  // Five lanes: two episodes end, then three wait at their last channel and the later ones at their second.
  const times = <Reply>(count: number, reply: Reply) => Array.from({ length: count }, () => reply)
  let hasCrashed = false
  const stalledFrom = (first: number) => (request: { prompt: string }) =>
    !hasCrashed && episodeIn(request) >= first ? STALL : {}
  cloud.queueReply(`${KIND}language`, ...times(8, stalledFrom(6)))
  cloud.queueReply(`${KIND}filmability`, ...times(5, stalledFrom(3)))
  await chooseReview(studio, '深度审阅', '连续多集')
  await shows(studio.page, '5 路启动，公共前缀落盘后渐进到 10 路')
  await button(studio.page, '开始审阅').click()
  // The second success adds a lane.
  await expect.poll(() => [requests(studio, 'language').length, requests(studio, 'filmability').length]).toEqual([8, 5])

  const range = requests(studio).slice(0, 6)
  expect(kindsOf(studio).slice(0, 7).lastIndexOf('cache-warmup')).toBe(0)
  expect(new Set(kindsOf(studio).slice(0, 6)).size).toBe(6)
  const start = commonStart(range.map(({ prompt }) => prompt))
  expect(start).toContain('作品形式：微短剧剧本（共 10 集，第10集是最后一集）')
  expect(start).toContain('你来晚了10天')
  expect(commonStart(requests(studio, 'story').map(({ prompt }) => prompt))).toContain('雾港来信')

  await studio.killHost()
  hasCrashed = true
  const before = requests(studio).length
  await studio.start()
  await openChapter(studio, 'c9')
  await typeAtEnd(studio, '后来加的话')
  await untilSaved(studio)
  await button(studio.page, '审阅').click()
  await shown(studio.page, '可从本地继续：已保存 5 个范围专项、2 集最终结果、6 集剧情阶段、3 集语言阶段。')
  await button(studio.page, '继续未完成审阅').click()
  await shows(studio.page, '审阅开始后改过正文：第9集：渡口。')
  await button(studio.page, '继续审阅').click()
  await untilEnded(studio, 'completed')
  const resumed = kindsOf(studio).slice(before).sort()
  expect(resumed).toEqual([...times(8, 'filmability'), ...times(5, 'language'), ...times(2, 'story')])
  expect(requests(studio).filter(({ prompt }) => prompt.includes('后来加的话'))).toEqual([])

  const { batchId } = newestReport(studio) ?? {}
  await startReview(studio, '深度审阅')
  await button(studio.page, '重新审阅').click()
  await expect.poll(() => newestReport(studio)?.batchId).not.toBe(batchId)
  await untilEnded(studio, 'completed')
  expect(kindsOf(studio).slice(before + resumed.length)).toEqual(['story', 'language', 'filmability'])
  expect(studio.pageErrors).toEqual([])
})

test('a range that exceeds the model’s window is read in chunks and then combined', async () => {
  const studio = await openBook([1, 2, 3].map((number) => anEpisode(number, `△${'雨'.repeat(3000)}`)))
  const line = studio.cloud.models.llm.find(({ value }) => value === WRITING_LINES.solChat)
  Object.assign(line?.writing ?? {}, { contextWindow: 40_000 })
  await useLine(studio, WRITING_LINES.solChat)
  studio.cloud.queueReply(`${KIND}continuity-ledger`, () => ({}), '抱歉，我无法处理这些内容。')
  await startReview(studio, '深度审阅', '全本')
  await untilEnded(studio, 'partial-failure')
  await shown(studio.page, '模型拒绝了这次请求：抱歉，我无法处理这些内容。')
  await shows(studio.page, '已保存 4 个范围专项')
  await button(studio.page, '继续未完成审阅').click()
  await untilEnded(studio, 'completed')
  const wholeEpisodes = requests(studio, 'continuity-ledger').map(
    ({ prompt }) => prompt.match(/第\d批货/g)?.join() ?? '',
  )
  // The chunk that had been read before the refusal is not paid for again.
  expect(wholeEpisodes).toEqual(['第1批货,第2批货', '第2批货,第3批货', '第2批货,第3批货', ''])
  expect(newestReport(studio)?.emotionRhythm?.ledger).toHaveLength(3)

  // A plan for two episodes needs no others, and knows them as they are called by now.
  await studio.page.evaluate(`${APP_STORE}.updateChapter('c1', { title: '第1集：码头' })`)
  await button(studio.page, '规划创意补设').click()
  await button(studio.page, '生成方案').click()
  await shown(studio.page, '创意补设方案 · 等待批准')
  const [plan] = requests(studio, 'creative-proposal')
  expect(plan?.prompt.match(/第\d批货/g)?.join()).toBe('第1批货,第2批货')
  expect(plan?.prompt).toContain('第3集：渡口')
  expect(plan?.prompt).toContain('第1集：码头')
  expect(plan?.prompt).not.toContain('第1集：渡口')
})

test('a run gives way under pressure, stops for good, and keeps to its own project', async () => {
  const chapters = episodes(10).with(6, aChapter({ id: 'c7', title: '第7集', content: '' }))
  const other = aWorkspace({
    outlineVolumes: [aVolume({ id: 'v2' })],
    chapters: [aChapter({ id: 'd1', volumeId: 'v2', title: '第1集：雪国', content: '<p>雪国的故事</p>' })],
  })
  const workspaces = { p1: aWorkspace({ chapters }), p2: other }
  const studio = await openStudio({
    workspace: aPayload({}, { projects: [aDrama(), aDrama('p2', '雪国列传')], workspaces }),
  })
  const { page, cloud } = studio
  await openChapter(studio, 'c1')
  await startReview(studio, '轻量审阅')
  await untilEnded(studio, 'completed')

  cloud.fault({ taskType: `${KIND}language`, ...STALL, times: 4 })
  const outage = cloud.fault({ taskType: `${KIND}language`, status: 503, times: Number.POSITIVE_INFINITY })
  await startReview(studio, '轻量审阅', '全本')
  await button(page, '重新审阅').click()
  await shows(page, '：AI 上游暂时繁忙或连接中断（第 1 次），5 秒后继续。任务没有总时限。')
  await shows(page, '渐进并行目标 3/5 路')
  await button(page, '停止审阅').click()
  await button(page, '继续未完成审阅').waitFor()
  const sent = requests(studio).length
  await page.getByRole('radio', { name: '本集卡片' }).click()
  await button(page, '抽一个新写法').first().click()
  await shown(page, '这张审阅卡已按要求重新生成，尚未修改正文')
  await untilEnded(studio, 'stopped')
  await page.getByRole('radio', { name: '审阅报告' }).click()
  await expect.poll(() => page.getByText('已取消', { exact: true }).count()).toBe(2)
  expect(kindsOf(studio).slice(sent)).toEqual(['card-inspiration'])
  outage.release()

  const switched = deferred()
  cloud.fault({ taskType: `${KIND}language`, ...STALL, until: switched.promise, times: 5 })
  await button(page, '继续未完成审阅').click()
  await expect.poll(() => requests(studio).length).toBe(sent + 6)
  await page.evaluate("location.hash = '#/projects/p2/chapters/d1'")
  await shows(page, '另一部作品正在审阅')
  switched.resolve()
  await untilEnded(studio, 'completed')
  await shown(page, '本集还没有审阅结果')
  expect(await page.getByText('审阅报告').count()).toBe(0)
  const resumed = requests(studio).slice(sent + 1)
  expect(resumed).toHaveLength(18)
  expect(resumed.filter(({ prompt, body }) => prompt.includes('雪国') || body.projectId !== 'p1').length).toBe(0)
  expect(resumed.at(-1)?.prompt).toContain('雾港来信')
  expect(newestReport(studio)?.completedChapterIds).not.toContain('c7')
  expect(studio.pageErrors).toEqual([])
})

test('later reviews end no stopped deep one, and replace no open card of any episode unasked', async () => {
  const studio = await openBook([anEpisode(1), anEpisode(2)])
  const { page, cloud } = studio
  const held = cloud.fault({ taskType: `${KIND}story`, ...STALL, times: 2 })
  await startReview(studio, '深度审阅', '全本')
  await expect.poll(() => requests(studio, 'story')).toHaveLength(2)
  await button(page, '停止审阅').click()
  await untilEnded(studio, 'stopped')
  held.release()
  await startReview(studio, '轻量审阅')
  await untilEnded(studio, 'completed')

  await studio.reload()
  await openChapter(studio, 'c2')
  await button(page, '审阅').click()
  await shows(page, '有一次深度审阅没有审完。可从本地继续：已保存 5 个范围专项')
  const sent = requests(studio).length
  await button(page, '继续未完成审阅').click()
  await shows(page, '没有审完的分集还有')
  await button(page, '继续审阅').click()
  const unfinished = () => studio.query("SELECT state FROM chapter_review_batches WHERE state <> 'completed'")
  await expect.poll(unfinished).toEqual([])
  expect(kindsOf(studio).slice(sent).sort()).toEqual(
    ['filmability', 'language', 'story'].flatMap((kind) => [kind, kind]),
  )

  await page.getByRole('radio', { name: '本集卡片' }).click()
  const open = button(page, '忽略')
  // Each decision waits until the one before is stored.
  for (let left = await open.count(); left > 0; left--) {
    await expect.poll(() => open.count()).toBe(left)
    await open.first().click()
  }
  await page.getByRole('radio', { name: '审阅报告' }).click()
  await page.getByRole('button', { name: /^各集结果/ }).click()
  await page.getByRole('button', { name: /^第1集：渡口 3 张卡 · 待处理 3/ }).waitFor()
  expect(await page.getByText(/待处理 \d/).count()).toBe(1)
  await chooseReview(studio, '轻量审阅', '全本')
  await field(page, '本轮重点').fill('女主的反击')
  await button(page, '开始审阅').click()
  await shows(page, '所选分集还有')
  await page.getByRole('dialog', { name: '开始范围审阅' }).getByRole('button', { name: '取消' }).click()
  expect(await field(page, '本轮重点').inputValue()).toBe('女主的反击')
  await button(page, '开始审阅').click()
  await button(page, '重新审阅').click()

  // The deep report is no episode's own any more, and its diagnostics are still to be decided.
  await shows(page, '之前的深度审阅还有 1 个跨集问题待决定。')
  await button(page, '打开那份报告').click()
  await page.getByRole('region', { name: '没有来路' }).last().waitFor()
  await clickChapter(studio, '第1集：渡口')
  await button(page, '回到本集最近的审阅').click()
  await shows(page, '之前的深度审阅还有 1 个跨集问题待决定。')
  expect(studio.pageErrors).toEqual([])
})

test('diagnostics are located, dismissed and repaired across episodes; the report is exported', async () => {
  const studio = await openBook([anEpisode(1), anEpisode(2), anEpisode(3)])
  const { page, cloud } = studio
  const diagnostic = (title: string) => page.getByRole('region', { name: title }).last()
  const [cause, fact] = [diagnostic('缺少铺垫'), diagnostic('没有来路')]
  const repairCards = (id: string) => storedReview(studio, id)?.findings.filter((card) => card.repairBundleId)
  async function unfold(entry: typeof cause): Promise<void> {
    const head = entry.getByRole('button').first()
    if ((await head.getAttribute('aria-expanded')) === 'false') await head.click()
  }
  async function propose(): Promise<void> {
    await fact.getByRole('button', { name: '规划创意补设' }).click()
    await button(page, '生成方案').click()
    await shown(page, '创意补设方案 · 等待批准')
  }

  const held = cloud.fault({ taskType: `${KIND}story`, ...STALL, times: 3 })
  await startReview(studio, '深度审阅', '全本')
  await expect.poll(() => requests(studio, 'story')).toHaveLength(3)
  await unfold(cause)
  await cause.getByRole('button', { name: /^第2集/ }).click()
  await manuscript(studio).locator('.chapter-review-diagnostic-evidence').getByText('第2扇铁门').waitFor()
  await cause.getByRole('button', { name: '不是问题', exact: true }).click()
  await page.getByText('其他理由').click()
  expect(await button(page, '确认判定').isDisabled()).toBe(true)
  await field(page, '说明').fill('第三集会交代')
  await page.evaluate(() => history.back())
  await button(page, '留下').click()
  await button(page, '确认判定').click()
  await shown(page, '已记录判定理由')
  held.release()
  await untilEnded(studio, 'completed')
  expect(
    newestReport(studio)
      ?.diagnostics.map(({ status }) => status)
      .sort(),
  ).toEqual(['dismissed', 'open'])

  await page.getByRole('radio', { name: '本集卡片' }).click()
  await button(page, '采纳').first().click()
  await shown(page, '已采纳')
  await page.getByRole('radio', { name: '审阅报告' }).click()
  await unfold(fact)
  await propose()
  await button(page, '拒绝方案').click()
  await shown(page, '方案已拒绝，不会生成正文修改卡')
  const conversions = () => requests(studio, 'diagnostic-conversion')
  expect(conversions()).toEqual([])

  await propose()
  cloud.queueReply(`${KIND}diagnostic-conversion`, { status: 400, body: { error: { message: '内容被拒绝' } } })
  await button(page, '批准方案并生成子卡').click()
  await button(page, '继续生成缺失子卡').click()
  await shown(page, '缺失的分集修改子卡已补齐；仍需逐条采纳才会修改正文')
  expect(conversions().map(episodeIn)).toEqual([1, 2, 1])
  expect(conversions()[0]?.prompt).toMatch(/不得写入当前集的其他分集事实：\n[^\n]*对手认得这件东西/)
  expect(['c1', 'c2', 'c3'].map((id) => repairCards(id)?.length)).toEqual([1, 1, 0])
  expect(storedReview(studio, 'c2')?.findings.filter(({ status }) => status === 'accepted')).toHaveLength(1)

  const [readable, raw] = [join(studio.filesDir, 'report.md'), join(studio.filesDir, 'report.json')]
  await button(page, '下载检查报告').click()
  await studio.choosePath(readable)
  await shown(page, '检查报告已保存。')
  expect(await readFile(readable, 'utf8')).toContain('理由：其他理由 第三集会交代')
  await button(page, '导出原始 JSON').click()
  await studio.choosePath(raw)
  await shown(page, '原始 JSON 报告已保存。')
  const exported = await readFile(raw, 'utf8')
  expect(JSON.parse(exported)).toMatchObject({ moduleType: 'short-drama-review-report' })
  expect(exported).not.toContain('第3批货')

  await unfold(cause)
  await cause.getByRole('button', { name: '重新打开' }).click()
  await cause.getByRole('button', { name: '用现有事实修复' }).click()
  await shown(page, '跨集修复子卡已进入各责任分集的待修改页，尚未修改正文')
  expect(repairCards('c1')).toHaveLength(2)
  await cause.getByRole('button', { name: '重新打开' }).click()
  await cause.getByRole('button', { name: '用现有事实修复' }).waitFor()

  await startReview(studio, '台词医生')
  await button(page, '重新审阅').click()
  await expect.poll(() => newestReport(studio)).toMatchObject({ specialty: 'dialogue-doctor', state: 'completed' })
  // The deep review's report is still the one that the episode opens with.
  await studio.reload()
  await openChapter(studio, 'c2')
  await button(page, '审阅').click()
  await page.getByRole('radio', { name: '审阅报告' }).click()
  await fact.waitFor()

  await page.evaluate(`${APP_STORE}.deleteChapter('c3')`)
  await button(page, '下载检查报告').click()
  const later = join(studio.filesDir, 'later.md')
  await studio.choosePath(later)
  await shown(page, '检查报告已保存。')
  expect(await readFile(later, 'utf8')).toContain('已删除的分集（本次审阅的第 3 集）')

  await page.evaluate(`${APP_STORE}.deleteProject('p1')`)
  for (const table of ['sessions', 'batches', 'checkpoints']) {
    await expect.poll(() => studio.query(`SELECT * FROM chapter_review_${table}`)).toEqual([])
  }
  expect(studio.pageErrors).toEqual([])
})

test('a review that is under way in one tab cannot be continued in another, and each card is decided once for both', async () => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await createBlankDrama(page, '雾港来信')
  await button(page, '继续创作').click()
  await page.locator('.manuscript[contenteditable="true"]').click()
  const lines = ['陈默（平静）：你来晚了一天。', '林晚（低声）：货还在吗？', '△铁门在她身后合上。']
  await page.keyboard.insertText(lines.join('\n'))
  await untilSaved({ page })
  const held = cloud.fault({ taskType: `${KIND}language`, ...STALL, times: 1 })
  // What each card adds leaves the line that it begins with in the text.
  const cards = lines.map((line, at) => suggestion(`补一笔${at}`, line, `${line}雨声盖过了第${at}声汽笛。`))
  cloud.queueReply(`${KIND}language`, reviewOf(...cards))
  cloud.queueReply(`${KIND}filmability`, reviewOf())
  await startReview({ page }, '轻量审阅')
  await expect.poll(() => cloud.requestsTo(({ taskType }) => taskType === `${KIND}language`)).toHaveLength(1)

  const other = await openTab(new URL(page.url()).pathname)
  await other.getByRole('tab', { name: '审阅' }).click()
  await shown(other, '本集还在审阅')
  expect(await button(other, '继续未完成审阅').count()).toBe(0)
  held.release()
  await shows(page, '3 条建议待处理')
  await shows(other, '3 条建议待处理')

  const acceptance = (tab: Page, at: number) =>
    card(tab, `补一笔${at}`).getByRole('button', { name: '采纳', exact: true })
  await acceptance(other, 0).click()
  await shows(page, '2 条建议待处理')
  await acceptance(page, 1).click()
  await shows(other, '1 条建议待处理')
  // Found first: the one that comes later may be taken off the page by the other.
  const both = await Promise.all([page, other].map((tab) => acceptance(tab, 2).elementHandle()))
  await Promise.all(both.map((found) => found?.evaluate((element) => (element as HTMLElement).click())))
  for (const tab of [page, other]) {
    await expect.poll(() => tab.getByText('已采纳', { exact: true }).count()).toBe(3)
    await expect
      .poll(() => tab.locator('.manuscript p').allInnerTexts())
      .toEqual(cards.map((one) => one.replacementText))
  }
  expect(errors).toEqual([])
})
