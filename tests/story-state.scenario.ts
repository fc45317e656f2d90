import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button, createBlankProject } from './harness/home'
import { APP_STORE } from './harness/interface'
import { openTeam, shareWork } from './harness/team'
import { openWeb } from './harness/web'
import { card, choosePanel, openPanel, save, shows } from './harness/workbench'

const WRITING = '/api/desktop/writing/llm'

const chapters = Array.from({ length: 12 }, (_, index) =>
  aChapter({ id: `c${index}`, title: `第${index + 1}章`, content: `<p>${'林晚沿着堤岸往前走。'.repeat(8)}</p>` }),
)

/** In each chapter she gets to the pier of its number. */
const arrivalAt = (pier: number) => ({
  json: { characters_updated: [{ character_id: '林晚', changes: { location: { to: `${pier}号码头` } } }] },
})

async function startBackfill(studio: Studio): Promise<void> {
  await openPanel(studio, '雾港来信', '故事状态')
  await button(studio.page, '从已有章节补录状态').click()
  await shows(studio.page, '将对 12 个已有章节逐章调用 AI 提取状态变更并写入状态库。')
  await save(studio.page, '开始补录')
}

test('the state is filled from the written chapters, once, and is then audited', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const { cloud } = studio
  let { page } = studio
  await openPanel(studio, '雾港来信', '故事状态')
  await shows(page, '还没有记下任何状态')
  await button(page, '开始审计').click()
  await save(page, '取消')

  const held = cloud.fault({ path: WRITING, stall: 'headers' })
  for (let pier = 1; pier <= 12; pier++) cloud.queueReply('*', pier === 3 ? { text: '恕难从命' } : arrivalAt(pier))
  await startBackfill(studio)
  await button(page, '补录中 1/12').waitFor()
  await choosePanel(page, '大纲')
  await choosePanel(page, '故事状态')
  await button(page, '补录中 1/12').click()
  await shows(page, '上一次状态补录还在进行中，请稍候。')
  expect(await studio.call('backfillProjectState', { settings: {}, projectId: 'p1' })).toMatchObject({
    error: expect.stringContaining('还在进行中'),
  })
  held.release()
  await shows(page, '状态补录完成：11 / 12 章成功，1 章跳过。')
  await page.getByRole('region', { name: '角色状态' }).getByText('12号码头').waitFor()
  expect(cloud.requestsTo(WRITING)).toHaveLength(12)
  await button(page, '从已有章节补录状态').click()
  await shows(page, '《第3章》现在的正文还没有补录，其余的不用再读。继续要付约 1 次 AI 调用的费用')
  await page.keyboard.press('Escape')
  // As a teammate's text does, while the panel stays open.
  await page.evaluate(`${APP_STORE}.updateChapter('c4', { content: '<p>${'她没有上船。'.repeat(10)}</p>' })`)
  const oneSentenceMore = `<p>${'林晚沿着堤岸往前走。'.repeat(8)}灯灭了。</p>`
  await page.evaluate(`${APP_STORE}.updateChapter('c6', { content: '${oneSentenceMore}' })`)
  await button(page, '从已有章节补录状态').click()
  await shows(page, '《第3章》等 3 个章节现在的正文还没有补录，其余')
  await shows(page, '《第3章》等 3 个章节现在的正文还没有补录。')
  await page.keyboard.press('Escape')

  cloud.queueReply('story-deep-audit', { text: '## 总评\n\n线索收得住。<script>alert(1)</script>' })
  await button(page, '开始审计').click()
  await shows(page, '一致性审计完成，报告已归档。')
  expect((await cloud.waitForRequest(WRITING, 13)).prompt).toMatch(/## 当前世界状态（来自结构化状态库）.*林晚/s)
  cloud.queueReply('story-deep-audit', { text: '  ' })
  await button(page, '开始审计').click()
  await page.locator('.n-message--error-type').waitFor()

  await studio.restart()
  page = studio.page
  await openPanel(studio, '雾港来信', '故事状态')
  await card(page, '一致性审计报告·第 12 章节点').click()
  await page.getByRole('dialog').getByText('<script>alert(1)</script>').waitFor()
  expect([studio.query('SELECT id FROM knowledge_documents').length, studio.pageErrors]).toEqual([1, []])
})

test('a back-fill announces as many calls as it makes: a notice to the readers needs none', async () => {
  const [first, notice, second] = chapters
  const studio = await openStudio({
    workspace: aPayload({ chapters: [first!, { ...notice!, title: '求月票' }, second!] }),
  })
  await openPanel(studio, '雾港来信', '故事状态')
  await button(studio.page, '从已有章节补录状态').click()
  await shows(studio.page, '将对 2 个已有章节逐章调用 AI')
  studio.cloud.queueReply('*', arrivalAt(1), arrivalAt(2))
  await save(studio.page, '开始补录')
  await shows(studio.page, '状态补录完成：3 / 3 章成功')
  expect(studio.cloud.requestsTo(WRITING)).toHaveLength(2)
})

test('a back-fill is shown after a reload and can be stopped, then goes on where it was, and what it had found before the host was killed stays', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  for (const pier of [1, 2, 3, 4]) studio.cloud.queueReply('*', arrivalAt(pier))
  studio.cloud.queueReply('*', { ...arrivalAt(5), stall: 'headers' })
  await startBackfill(studio)
  await studio.cloud.waitForRequest(WRITING, 5)
  await studio.page.reload()
  await openPanel(studio, '雾港来信', '故事状态')
  await button(studio.page, '补录中 5/12').waitFor()
  await button(studio.page, '停止 状态补录').click()

  studio.cloud.queueReply('*', arrivalAt(5), { ...arrivalAt(6), stall: 'headers' })
  await button(studio.page, '从已有章节补录状态').click()
  await shows(studio.page, '《第5章》等 8 个章节现在的正文还没有补录，其余')
  await save(studio.page, '继续补录')
  await studio.cloud.waitForRequest(WRITING, 7)
  await studio.killHost()
  await studio.start()
  await openPanel(studio, '雾港来信', '故事状态')
  await shows(studio.page, '5号码头')
  await button(studio.page, '从已有章节补录状态').waitFor()
})

test('a volume is planned on knowing who has died, and which thread of the author a chapter has closed', async () => {
  const thread = { title: '铜钟', description: '钟里没有钟舌。', openedInChapterId: '', tags: [] }
  const plotThreads = [{ ...thread, id: 't', status: 'open' as const }]
  const characters = [aCharacter({ id: 'luo', name: '罗七' })]
  const studio = await openStudio({ workspace: aPayload({ chapters: chapters.slice(0, 2), characters, plotThreads }) })
  const { page, cloud } = studio
  const died = { characters_updated: [{ character_id: '罗七', changes: { physical_state: '死亡' } }] }
  cloud.queueReply('*', { json: died }, { json: { foreshadowing_delta: { resolved: [{ id: '铜钟' }] } } })
  await studio.call('backfillProjectState', { projectId: 'p1', settings: {} })
  expect(cloud.requestsTo(WRITING)[0]?.prompt).toContain('- 铜钟: 钟里没有钟舌。')
  await openPanel(studio, '雾港来信', '大纲')
  await button(page, 'AI 补全分卷').click()
  const { prompt } = await cloud.waitForRequest(WRITING, 3)
  expect(prompt).toContain('罗七: 位置[未知], 身体[死亡]')
  expect(prompt).toContain('铜钟：钟里没有钟舌。（AI 从前文读出：已在《第2章》收尾）')
})

test('the copy of a work has its state, and so has the team that it joins', async () => {
  const { cloud, addStudio } = await openTeam()
  const owner = await addStudio({ workspace: aPayload({ chapters: chapters.slice(0, 2) }) })
  const teammate = await addStudio()
  for (const pier of [1, 2]) cloud.queueReply('*', arrivalAt(pier))
  await owner.call('backfillProjectState', { projectId: 'p1', settings: {} })
  const projectId = await owner.page.evaluate<string>(`${APP_STORE}.duplicateProjectAsLocal('p1')`)
  await owner.page.evaluate(`${APP_STORE}.persistWorkspace()`)
  await shareWork(owner, [teammate], 'team', projectId)

  for (const { page } of [owner, teammate]) {
    await page.evaluate(`${APP_STORE}.openProject('${projectId}')`)
    await choosePanel(page, '故事状态')
    await page.getByRole('region', { name: '角色状态' }).getByText('2号码头').waitFor()
  }
  expect(cloud.requestsTo(WRITING)).toHaveLength(2)
})

test('in a browser, too, a page that was loaded again shows the back-fill and stops it', async () => {
  const { cloud, openBrowser } = await openWeb(await openTeam())
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '长夜')
  await button(page, '继续创作').click()
  await page.getByRole('textbox', { name: '正文', exact: true }).click()
  await page.keyboard.insertText('林晚沿着堤岸往前走。'.repeat(8))
  await page.locator('footer').getByText('已保存').waitFor()
  await page.evaluate(`${APP_STORE}.openProject(${APP_STORE}.selectedProjectId)`)
  await choosePanel(page, '故事状态')
  cloud.fault({ path: WRITING, stall: 'headers' })
  await button(page, '从已有章节补录状态').click()
  await save(page, '开始补录')
  const request = await cloud.waitForRequest(WRITING)
  await page.reload()
  await button(page, '补录中 1/1').waitFor()
  await button(page, '停止补录').click()
  await button(page, '从已有章节补录状态').waitFor()
  expect([await request.ended, errors]).toEqual([{ closedByClient: true }, []])
})
