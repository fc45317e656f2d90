import { aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { clickChapter, manuscript, openChapter, storedBody, typeAtEnd } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { aDrama, anEpisode, newestReport, reviewOf, startReview, storedReview, suggestion } from './harness/review'
import { card, choosePanel, shows } from './harness/workbench'

const LANGUAGE = 'short-drama-review-language'
const TWICE = '林晚（急）：快走！'

const reviewRequests = ({ cloud }: Studio) => cloud.requestsTo(({ taskType }) => /review|screenplay/.test(taskType))
const statuses = (studio: Studio) =>
  Object.fromEntries(storedReview(studio, 'c1')?.findings.map(({ title, status }) => [title, status]) ?? [])
const press = ({ page }: Studio, title: string, name: string) =>
  card(page, title).getByRole('button', { name, exact: true }).click()

test('a light review gives cards that change the text only when accepted, and never lose it', async () => {
  const episode = anEpisode(1, TWICE, '△警笛由远及近。', TWICE)
  const studio = await openStudio({ workspace: aPayload({ chapters: [episode] }, { projects: [aDrama()] }) })
  const { cloud } = studio
  let { page } = studio
  await openChapter(studio, 'c1')
  cloud.queueReply(
    LANGUAGE,
    reviewOf(
      suggestion('台词太平', '你来晚了1天。', '货？你该问问你父亲。'),
      suggestion('重复的催促', '快走！', '跟紧我！'),
      suggestion('凭空的引文', '我从没说过这句话', '我不认'),
      suggestion('两行都散', '扫过空货架。\n林晚（压低声音）：第1批货', '照见空货架。\n林晚（低声）：第1批货'),
      suggestion('铺垫', '昨晚还在这里', '是我亲手锁进来的', { crossChapter: { globalFindingId: 'x', role: 'setup' } }),
    ),
  )
  cloud.queueReply('short-drama-review-filmability', reviewOf())
  await button(page, '审阅').click()
  await shows(page, '未找到深度审阅基线。')
  await button(page, '开始审阅').click()
  await card(page, '重复的催促').getByText('正文中存在多个相同原文，前后文无法唯一定位').waitFor()
  await expect.poll(() => newestReport(studio)?.state).toBe('completed')
  expect(reviewRequests(studio).map(({ taskType }) => taskType)).toEqual([LANGUAGE, 'short-drama-review-filmability'])
  const unplaced = { 重复的催促: 'stale', 凭空的引文: 'stale' }
  expect(statuses(studio)).toEqual({ 台词太平: 'pending', 铺垫: 'pending', 两行都散: 'pending', ...unplaced })
  const unpaid = reviewRequests(studio).length
  await card(page, '重复的催促').getByText('重复的催促').click()
  await press(studio, '重复的催促', '抽一个新写法')
  await page.getByText('正文中存在多个相同原文，前后文无法唯一定位').nth(1).waitFor()
  expect(reviewRequests(studio)).toHaveLength(unpaid)

  await press(studio, '台词太平', '采纳')
  await expect.poll(() => statuses(studio).台词太平).toBe('accepted')
  await press(studio, '两行都散', '采纳')
  await expect.poll(() => statuses(studio).两行都散).toBe('accepted')
  const accepted = episode.content
    .replace('你来晚了1天。', '货？你该问问你父亲。')
    .replace('扫过空货架。</p><p>林晚（压低声音）', '照见空货架。</p><p>林晚（低声）')
  expect(storedBody(studio, 'c1')).toBe(accepted)

  studio.alter("CREATE TRIGGER full_disk BEFORE UPDATE ON chapters BEGIN SELECT RAISE(ABORT, '磁盘已满'); END")
  await press(studio, '铺垫', '采纳')
  await shows(page, '本地保存失败，已恢复原文：')
  await manuscript(studio).locator('.chapter-review-deletion').getByText('昨晚还在这里').waitFor()
  studio.alter('DROP TRIGGER full_disk')
  await press(studio, '铺垫', '采纳')
  await expect.poll(() => statuses(studio).铺垫).toBe('accepted')
  expect(studio.query('SELECT content FROM chapter_versions')).toEqual([{ content: episode.content }])

  for (const status of ['pending', 'accepted', 'pending']) {
    await page.keyboard.press(status === 'accepted' ? 'Control+y' : 'Control+z')
    await expect.poll(() => statuses(studio).铺垫).toBe(status)
  }
  const wordy = { title: '铺垫', explanation: '说得更满', replacementText: '长'.repeat(42) }
  cloud.queueReply('short-drama-review-card-inspiration', { json: { suggestion: wordy } })
  await press(studio, '铺垫', '抽一个新写法')
  await shown(page, '这张审阅卡已按要求重新生成，尚未修改正文')
  await shows(page, '改后仍有 46 字的连续台词')
  await card(page, '凭空的引文').getByText('凭空的引文').click()
  await press(studio, '凭空的引文', '忽略')
  await expect.poll(() => statuses(studio).凭空的引文).toBe('ignored')
  const asLeft = storedReview(studio, 'c1')

  await studio.restart()
  page = studio.page
  await openChapter(studio, 'c1')
  await button(page, '审阅').click()
  await card(page, '台词太平').getByText('已采纳').waitFor()
  expect(storedBody(studio, 'c1')).toBe(accepted)

  const sent = reviewRequests(studio).length
  cloud.queueReply(LANGUAGE, '{"foo":1}')
  await startReview(studio, '轻量审阅')
  await shows(page, '当前分集还有 1 项待处理。')
  await button(page, '重新审阅').click()
  await shown(page, '执行失败')
  await shows(page, '无法编译为本地逐集审阅结果')
  expect(reviewRequests(studio)).toHaveLength(sent + 1)
  expect(storedReview(studio, 'c1')).toEqual(asLeft)

  studio.alter("UPDATE chapter_review_sessions SET review_json = '{}'")
  await studio.reload()
  await openChapter(studio, 'c1')
  await button(page, '审阅').click()
  await shown(page, '本地审阅记录已损坏，请重新审阅')
  cloud.queueReply(LANGUAGE, reviewOf(suggestion('台词太满', '货？你该问问你父亲。', '问你父亲。')))
  await startReview(studio, '轻量审阅')
  await card(page, '台词太满').waitFor()
  await expect.poll(() => statuses(studio)).toMatchObject({ 台词太满: 'pending' })
  await expect.poll(() => page.getByText('本地审阅记录已损坏').count()).toBe(0)
  expect(studio.pageErrors).toEqual([])
})

test('the dialogue doctor adds cards; the script doctor reports and revises beside the text', async () => {
  const tooLong = `外婆（叹气）：${'话'.repeat(50)}`
  const chapters = [anEpisode(1, TWICE, TWICE, tooLong), anEpisode(2), anEpisode(3)]
  const studio = await openStudio({ workspace: aPayload({ chapters }, { projects: [aDrama()] }) })
  const { page, cloud } = studio
  await openChapter(studio, 'c1')
  cloud.queueReply(LANGUAGE, reviewOf(suggestion('台词太平', '你来晚了1天。', '晚了。')))
  cloud.queueReply('short-drama-review-filmability', reviewOf())
  await startReview(studio, '轻量审阅')
  await press(studio, '台词太平', '采纳')
  await card(page, '台词太平').getByText('已采纳').waitFor()

  const findings = [
    { title: '催得太空', sourceText: TWICE, replacementText: '林晚：跟紧我！', reason: '没有信息' },
    { title: '外婆话长', sourceText: tooLong, replacementText: '外婆（叹气）：回家吧。', reason: '一口气说不完' },
  ]
  const diagnosis = { json: { specialty: 'dialogue-diagnostic', dimensions: [], findings, reportMarkdown: '报告' } }
  const byEpisode = ({ prompt }: { prompt: string }) => (prompt.includes(tooLong) ? diagnosis : {})
  cloud.queueReply('screenplay-review', byEpisode, byEpisode, byEpisode)
  await startReview(studio, '台词医生', '全本')
  await expect.poll(() => newestReport(studio)).toMatchObject({ specialty: 'dialogue-doctor', state: 'completed' })
  expect(statuses(studio)).toEqual({ 台词太平: 'accepted', 外婆话长: 'pending' })
  expect(storedReview(studio, 'c3')?.findings).toHaveLength(1)
  const asked = reviewRequests(studio).findLast(({ prompt }) => prompt.includes(tooLong))
  expect(asked?.prompt).toMatch(/lengthCandidates.*"speaker":\s*"外婆"/s)
  await page.getByRole('radio', { name: '本集卡片' }).click()
  await shows(page, '相同原文出现 2 次，无法安全确定修改位置。')

  await clickChapter(studio, '第2集：渡口')
  const finding = { priority: 'must-fix', title: '开场太慢', explanation: '冲突来得晚', suggestion: '先亮钥匙' }
  const closing = JSON.stringify({ findings: [{ ...finding, sourceText: '你来晚了2天。' }] })
  cloud.queueReply('screenplay-review', `## 会诊\n\n台词尚可，结构松散。\n\n\`\`\`json\n${closing}\n\`\`\``)
  await startReview(studio, '剧本医生')
  await shown(page, '剧本医生结果已保存到独立剧本产物')
  await page.getByRole('checkbox', { name: '开场太慢', checked: true }).waitFor()
  await page.getByText('冲突来得晚').waitFor()
  await button(page, '按所选建议生成修订版本').click()
  await shown(page, '修订版本已保存为新的 screenplay artifact，正式正文未改变')
  expect(storedBody(studio, 'c2')).toBe(chapters[1]?.content)
  await button(page, '完成').click()

  await startReview(studio, '剧本医生')
  await button(page, '按所选建议生成修订版本').waitFor()
  await button(page, '完成').click()
  await manuscript(studio).click()
  await typeAtEnd(studio, '灯灭')
  await button(page, '剧本医生结果').click()
  await button(page, '按所选建议生成修订版本').click()
  await shown(page, '当前正文已发生变化，上一份专项建议已过期；请重新运行专项审阅')
  await button(page, '完成').click()

  await button(page, '返回工作台').click()
  await choosePanel(page, '全局助手')
  await shows(page, '【独立剧本专项审阅 · 剧本医生】')
  cloud.queueReply('global-assistant-proposal', { json: { notes: ['都是正文的问题'] } })
  await button(page, '生成写回提案').click()
  await shows(page, '都是正文的问题')
  await field(page, '给全局助手的消息').fill('/SKILL screenplay-script-doctor 第一集')
  await button(page, '发送').click()
  await shows(page, '证据：△林晚推开第1扇铁门，手电扫过空货架。')

  const artifacts = () =>
    studio.query('SELECT id FROM screenplay_artifacts UNION SELECT id FROM screenplay_artifact_versions')
  expect(artifacts()).not.toEqual([])
  await page.evaluate(`${APP_STORE}.deleteProject('p1')`)
  await expect.poll(artifacts).toEqual([])
  expect(studio.pageErrors).toEqual([])
})
