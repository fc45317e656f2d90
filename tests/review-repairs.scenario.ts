import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aPayload } from '@shared/testing/builders'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { clickChapter, openChapter, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, shown } from './harness/home'
import { aDrama, episodes, newestReport, reviewOf, startReview, storedReview, suggestion } from './harness/review'
import { card, shows } from './harness/workbench'

const KIND = 'short-drama-review-'

const statuses = (studio: Studio) =>
  Object.fromEntries(storedReview(studio, 'c2')?.findings.map(({ title, status }) => [title, status]) ?? [])
const press = ({ page }: Studio, title: string, name: string) =>
  card(page, title).getByRole('button', { name, exact: true }).click()
const choose = ({ page }: Studio, view: string) => page.getByRole('radio', { name: view }).click()
const rewritten = async (studio: Studio) => {
  const answer = await studio.call('listOutdated', { projectId: 'p1' })
  return answer.success && answer.reviews
}

test('a card is told from the text after an undo, a rewriting, a restart and a corrected file', async () => {
  const chapters = episodes(2)
  const studio = await openStudio({ workspace: aPayload({ chapters }, { projects: [aDrama()] }) })
  const { cloud } = studio
  await openChapter(studio, 'c2')
  const cards = reviewOf(
    suggestion('太长', '第2批货，昨晚还在这里。', '第2批货呢？'),
    suggestion('太白', '你来晚了2天。', '你来晚了2天。货没了。'),
  )
  const ofSecond = ({ prompt }: { prompt: string }) =>
    prompt.split('正式正文：').at(-1)?.includes('第2批货') ? cards : reviewOf()
  cloud.queueReply(`${KIND}language`, ofSecond, ofSecond)
  cloud.queueReply(`${KIND}filmability`, reviewOf(), reviewOf())
  await startReview(studio, '轻量审阅', '全本')
  await expect.poll(() => newestReport(studio)?.state).toBe('completed')
  await choose(studio, '本集卡片')
  await press(studio, '太长', '采纳')
  await expect.poll(() => statuses(studio)).toEqual({ 太长: 'accepted', 太白: 'pending' })

  await studio.restart()
  await openChapter(studio, 'c2')
  await button(studio.page, '审阅').click()
  await press(studio, '太白', '采纳')
  for (const [key, status] of [
    ['', 'accepted'],
    ['Control+z', 'pending'],
    ['Control+y', 'accepted'],
  ] as const) {
    if (key) await studio.page.keyboard.press(key)
    await expect.poll(() => statuses(studio)).toEqual({ 太长: 'accepted', 太白: status })
    await untilSaved(studio)
    await expect.poll(() => rewritten(studio)).toEqual([])
  }

  // Without its new sentence the line is the old one, until the author has another.
  await studio.page.keyboard.press('Control+End')
  for (const _ of '货没了。') await studio.page.keyboard.press('Backspace')
  await expect.poll(() => statuses(studio).太白).toBe('pending')
  await typeAtEnd(studio, '货早就沉了。')
  await expect.poll(() => statuses(studio).太白).toBe('stale')
  await studio.restart()
  const { page } = studio
  await openChapter(studio, 'c2')
  await button(page, '审阅').click()
  await shown(page, '没有待处理的建议了')
  expect(await rewritten(studio)).toEqual(['c2'])

  await clickChapter(studio, '第1集：渡口')
  await choose(studio, '审阅报告')
  await shown(page, '没有待处理的修改卡了')
  const file = join(studio.filesDir, '客户改稿.txt')
  const texts = chapters.map(({ title, content }) => `${title}\n${getPlainTextFromEditorContent(content)}`)
  await writeFile(file, texts.join('\n\n').replaceAll('手电', '手电筒'))
  await studio.chooseFiles([file], () => button(page, '导入正文').click())
  await page.getByRole('dialog').getByText('覆盖导入').first().click()
  await button(page, '确认导入').click()
  await shown(page, '到各集里处理修改卡')
  await clickChapter(studio, '第2集：渡口')
  await choose(studio, '本集卡片')
  await shown(page, '2 条建议待处理')
  await shows(page, '第2集的审阅早于现在的正文')
  expect(studio.pageErrors).toEqual([])
})

test('a problem of two episodes is repaired by one request for the one without a card, and stays so', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: episodes(2) }, { projects: [aDrama()] }) })
  const { page, cloud } = studio
  const conversions = () => cloud.requestsTo(({ taskType }) => taskType === `${KIND}diagnostic-conversion`)
  const repairs = (id: string) =>
    storedReview(studio, id)?.findings.filter((one) => one.crossChapter ?? one.repairBundleId).length
  await openChapter(studio, 'c1')
  const repairTargets = [1, 2].map((number) => ({
    chapterId: `c${number}`,
    role: 'setup',
    strategy: 'add-reaction',
    purpose: '补一个反应',
    anchorText: `陈默（平静）：你来晚了${number}天。`,
  }))
  const problem = {
    ...{ severity: 'warning', category: 'continuity', title: '转变缺少铺垫', explanation: '没有来由' },
    chapterIds: ['c1', 'c2'],
    evidence: ['你来晚了1天。', '你来晚了2天。'],
    causalRepair: { eventChapterId: 'c2', eventEvidence: '你来晚了2天。', missingLinks: ['trigger'], repairTargets },
  }
  cloud.queueReply(`${KIND}character-motivation`, { json: { findings: [problem] } })
  cloud.queueReply(`${KIND}continuity-ledger`, { json: { findings: [] } })
  const ofFirst = ({ prompt }: { prompt: string }) =>
    prompt.split('正式正文：').at(-1)?.includes('第1批货') ? {} : reviewOf()
  cloud.queueReply(`${KIND}story`, ofFirst, ofFirst)
  await startReview(studio, '深度审阅', '全本')
  await expect.poll(() => newestReport(studio)?.state).toBe('completed')
  expect(['c1', 'c2'].map(repairs)).toEqual([1, 0])
  await button(page, '用现有事实修复').click()
  await shown(page, '跨集修复子卡已进入各责任分集的待修改页，尚未修改正文')
  expect([conversions().length, ...['c1', 'c2'].map(repairs)]).toEqual([1, 1, 1])
  expect(conversions()[0]?.prompt).toContain('第2批货')

  await startReview(studio, '深度审阅')
  await button(page, '重新审阅').click()
  await expect.poll(() => newestReport(studio)).toMatchObject({ scope: 'chapter', state: 'completed' })
  expect(repairs('c1')).toBe(1)
  expect(studio.pageErrors).toEqual([])
})
