import { aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { openChapter, storedBody, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, field } from './harness/home'
import { APP_STORE } from './harness/interface'
import { aDrama, anEpisode, newestReport, reviewOf, startReview, storedReview, suggestion } from './harness/review'
import { card, shows } from './harness/workbench'

const LANGUAGE = 'short-drama-review-language'
const FILMABILITY = 'short-drama-review-filmability'
const DESCRIPTION = '雾港报社记者，追查沉船案十年，左眉有疤，认死理，从不坐夜船。'

test('a second review brings back nothing that was ignored, and the assistant takes no text unasked', async () => {
  const characters = [aCharacter({ name: '林晚', description: DESCRIPTION })]
  const workspace = aPayload({ chapters: [anEpisode(1)], characters }, { projects: [aDrama()] })
  const studio = await openStudio({ workspace })
  const { page, cloud } = studio
  const statuses = () =>
    Object.fromEntries(storedReview(studio, 'c1')?.findings.map(({ title, status }) => [title, status]) ?? [])
  const press = (title: string, name: string) => card(page, title).getByRole('button', { name, exact: true }).click()

  await openChapter(studio, 'c1')
  const late = ['你来晚了1天。', '1天，货就没了。'] as const
  cloud.queueReply(
    LANGUAGE,
    reviewOf(suggestion('太直白', ...late), suggestion('太平', '昨晚还在这里', '昨晚我亲手锁的')),
  )
  cloud.queueReply(FILMABILITY, reviewOf(), reviewOf())
  await startReview(studio, '轻量审阅')
  await press('太平', '采纳')
  await expect.poll(statuses).toMatchObject({ 太平: 'accepted' })
  await card(page, '太直白').getByText('太直白').click()
  await press('太直白', '忽略')
  await expect.poll(statuses).toMatchObject({ 太直白: 'ignored' })
  await typeAtEnd(studio, '汽笛又响了一声。')
  await untilSaved(studio)
  const written = storedBody(studio, 'c1')

  const { batchId } = newestReport(studio) ?? {}
  cloud.queueReply(
    LANGUAGE,
    reviewOf(suggestion('台词在解释', ...late), suggestion('声音太空', '汽笛又响了一声。', '汽笛贴着水面响。')),
  )
  await startReview(studio, '轻量审阅')
  await card(page, '声音太空').waitFor()
  await expect
    .poll(() => newestReport(studio))
    .toMatchObject({ batchId: expect.not.stringMatching(batchId!), state: 'completed' })
  expect(statuses()).toEqual({ 声音太空: 'pending', 太直白: 'ignored' })
  expect(storedBody(studio, 'c1')).toBe(written)

  const call = (name: string, input: object) => ({ name, arguments: input })
  const lighthouse = (type: string) => call('propose_worldview', { type, title: '灯塔', content: `${type}里的灯塔` })
  const update = { match_name: '林晚', description: '她会潜水。', reason: '补一句' }
  cloud.queueReply(
    'global-assistant',
    { toolCalls: [call('propose_character', update), lighthouse('地理'), lighthouse('组织')] },
    '三条待确认。',
  )
  await page.evaluate(`${APP_STORE}.openProject('p1')`)
  await page.getByRole('navigation').getByRole('button', { name: '全局助手', exact: true }).click()
  await field(page, '给全局助手的消息').fill('给林晚补一句：她会潜水')
  await button(page, '发送').click()
  await page.getByRole('dialog', { name: '审阅写回提案' }).getByText('关闭', { exact: true }).click()
  await shows(page, '现有简介')
  await button(page, '全部写回').click()
  await shows(page, '“林晚”现有的内容会被替换')
  await button(page, '替换').click()
  await page.getByText('换下来的内容 1 条').click()
  await button(page, '换回').click()
  await shows(page, '她会潜水。')
  expect(await page.evaluate(`${APP_STORE}.characters[0].description`)).toBe(DESCRIPTION)
  expect(await page.evaluate(`${APP_STORE}.worldviewEntries.map(({ type }) => type)`)).toEqual(['地理', '组织'])
  expect(studio.pageErrors).toEqual([])
})
