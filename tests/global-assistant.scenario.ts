import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { deferred } from '@shared/async/waits'
import { aChapter, aCharacter, anOutlineItem, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button, field } from './harness/home'
import { APP_STORE } from './harness/interface'

const CHAT = 'global-assistant'
const PROPOSAL = 'global-assistant-proposal'

const thread = (page: Page) => page.getByRole('log')
const review = (page: Page) => page.getByRole('dialog', { name: '审阅写回提案' })
const closeReview = (page: Page) => review(page).getByText('关闭', { exact: true }).click()
const shows = (page: Page, text: string) => page.getByText(text).first().waitFor()
const goTo = (page: Page, panel: string) =>
  page.getByRole('navigation').getByRole('button', { name: panel, exact: true }).click()
const requests = ({ cloud }: Studio, task: string) => cloud.requestsTo(({ taskType }) => taskType === task)
const call = (name: string, input: object) => ({ name, arguments: input })

async function openAssistant({ page }: Studio, projectId = 'p1'): Promise<void> {
  await page.evaluate(`${APP_STORE}.openProject('${projectId}')`)
  await goTo(page, '全局助手')
}

async function ask(page: Page, text: string): Promise<void> {
  await field(page, '给全局助手的消息').fill(text)
  await button(page, '发送').click()
}

test('a turn stays with its session, whatever is shown and however it ends', async () => {
  const projects = [aProject(), aProject({ id: 'p2', title: '盐路' })]
  const studio = await openStudio({
    workspace: aPayload({}, { projects, workspaces: { p1: aWorkspace(), p2: aWorkspace() } }),
  })
  const { page, cloud } = studio
  const stored = (projectId: string) =>
    JSON.stringify(studio.query('SELECT * FROM global_assistant_sessions WHERE project_id = ?', projectId))
  const rest = deferred()
  const begun = { chunkSize: 4, afterChunks: 2 }
  cloud.queueReply(
    CHAT,
    { ...begun, text: '雾港只有一条船，入夜就停航。', stall: 'body', until: rest.promise },
    '盐路通了。',
  )
  await openAssistant(studio)
  await ask(page, '记下雾港')
  await thread(page).getByText('雾港只有').waitFor()
  await button(page, '新会话').click()
  await button(page, '发送').waitFor()
  await page.getByRole('listitem').filter({ hasText: '记下雾港' }).getByRole('button', { name: '删除' }).click()
  await shows(page, '请等待当前全局助手请求完成')
  await openAssistant(studio, 'p2')
  await ask(page, '记下盐路')
  await shows(page, '盐路通了。')
  rest.resolve()
  await expect.poll(() => stored('p1')).toContain('入夜就停航')
  expect(stored('p2')).not.toContain('雾港')

  cloud.queueReply(
    CHAT,
    { ...begun, text: '写到一半就断了线。', close: 'in-body' },
    { stall: 'headers' },
    { stall: 'headers' },
  )
  await ask(page, '接着说')
  await thread(page).locator('blockquote').getByText('处理失败：').waitFor()
  await goTo(page, '大纲')
  await button(page, '助手侧栏').click()
  await page.getByRole('complementary', { name: '全局助手' }).getByText('写到一半').waitFor()
  await ask(page, '先不用答')
  await expect.poll(() => requests(studio, CHAT).length).toBe(4)
  expect(requests(studio, CHAT)[3]?.prompt).toContain('助理：盐路通了。')
  await button(page, '停止生成').click()
  await shows(page, '已停止生成')

  await ask(page, '断电前的问题')
  await expect.poll(() => stored('p2')).toContain('断电前的问题')
  expect(studio.pageErrors).toEqual([])
  await studio.killHost()
  await studio.start()
  await openAssistant(studio, 'p2')
  await thread(studio.page).getByText('断电前的问题').waitFor()
  await button(studio.page, '发送').waitFor()
})

test('a proposal is written back item by item, and only as it was reviewed', async () => {
  const studio = await openStudio({ workspace: aPayload({ characters: [aCharacter()] }) })
  const { page, cloud } = studio
  const world = () =>
    studio.query('SELECT title, content FROM worldview_entries ORDER BY content').map(Object.values).join(' ')
  const entry = (title: string, content: string) => call('propose_worldview', { type: '地理', title, content })
  const file = (title: string) => review(page).getByRole('listitem', { name: title })
  const draft = field(page, '写回的内容')
  async function clearProposal(): Promise<void> {
    await review(page).getByRole('button', { name: '清除提案' }).click()
    await page.getByRole('dialog', { name: '清除提案' }).getByRole('button', { name: '清除' }).click()
    await review(page).waitFor({ state: 'hidden' })
  }
  cloud.queueReply(
    CHAT,
    { toolCalls: [entry('渡口', 'A 一条船'), entry('灯塔', 'B 不亮'), entry('旧宅', 'C 空着')] },
    '三条待确认。',
  )
  await openAssistant(studio)
  await ask(page, '录入三处地点')
  await file('旧宅').getByText('旧宅').first().click()
  await draft.fill('没有标签')
  await review(page).getByRole('button', { name: '清除提案' }).click()
  await button(page, '取消').click()
  await button(page, '全部确认').click()
  await button(page, '写回已确认项').click()
  await shows(page, '旧宅：编辑内容必须保留字段标签')
  expect(await page.evaluate(`${APP_STORE}.worldviewEntries`)).toEqual([])

  await draft.fill('标题：旧宅\n分类：地理\n内容：C <img src=x onerror=alert(1)>')
  await review(page).getByRole('region', { name: '差异' }).getByText('<img src=x').waitFor()
  for (const title of ['灯塔', '旧宅']) await file(title).getByRole('button', { name: '撤回' }).click()
  await button(page, '写回已确认项').click()
  await shows(page, '已确认 0 · 已忽略 0 · 待定 2 · 已修改 1')
  await expect.poll(world).toBe('渡口,A 一条船')
  await button(page, '全部确认').click()
  await button(page, '写回已确认项').click()
  await expect.poll(world).toBe('渡口,A 一条船 灯塔,B 不亮 旧宅,C <img src=x onerror=alert(1)>')
  await review(page).waitFor({ state: 'hidden' })

  const update = call('propose_worldview', { match_title: '灯楼', content: 'B 每夜都亮', reason: '改了设定' })
  const known = call('propose_worldview', { match_title: '渡口', content: 'A 两条船', reason: '又来一条' })
  cloud.queueReply(CHAT, { toolCalls: [update, entry('盐仓', 'D 着过火'), known] }, '三条待确认。')
  await ask(page, '灯楼是亮的')
  await file('灯楼').waitFor()
  await closeReview(page)
  await thread(page).getByRole('region', { name: '产出动作' }).getByText('提议更新世界观「灯楼」').waitFor()
  await button(page, '写回世界观').click()
  await shows(page, '已写回世界观：盐仓、渡口')
  await shows(page, '未匹配')
  await thread(page).locator('.n-select').click()
  await page.locator('.n-base-select-option', { hasText: '灯塔' }).click()
  await shows(page, '手动绑定')
  await button(page, '全部确认').click()
  await button(page, '写回已确认项').click()
  await shows(page, '“灯塔”现有的内容会被替换')
  await button(page, '替换').click()
  await expect.poll(world).toContain('灯塔,B 每夜都亮')

  // What a stopped turn has shown as done is not lost with it.
  const note = call('knowledge_save_document', { title: '潮汐表', sourceType: 'canon-fact', content: '子时涨潮。' })
  cloud.queueReply(CHAT, { toolCalls: [entry('船坞', 'E 荒了'), note] }, { stall: 'headers' })
  await ask(page, '录入船坞')
  await cloud.waitForRequest(({ taskType }) => taskType === CHAT, 6)
  await button(page, '停止生成').click()
  await file('船坞').waitFor()
  await expect.poll(() => studio.query('SELECT title FROM knowledge_documents')).toEqual([{ title: '潮汐表' }])
  await clearProposal()

  // Without a model, the sample proposes too.
  await ask(page, '随便录点什么')
  await file('示例设定').waitFor()
  await clearProposal()

  // A character's pictures would go with it.
  const cast = () => page.evaluate(`${APP_STORE}.characters.length`)
  const deletion = call('propose_character_delete', { match_name: '林晚', reason: '重复' })
  cloud.queueReply(CHAT, { toolCalls: [deletion] }, '一条待确认。')
  await ask(page, '删掉林晚')
  await file('林晚').waitFor()
  await closeReview(page)
  await page.getByRole('listitem').filter({ hasText: '录入三处地点' }).getByRole('button', { name: '删除' }).click()
  await shows(page, '全部对话、还没有写回的提案、换下来的内容将被删除')
  await button(page, '取消').click()
  await button(page, '全部写回').click()
  await button(page, '取消').click()
  expect(await cast()).toBe(1)
  await button(page, '全部写回').click()
  await button(page, '确认删除').click()
  await expect.poll(cast).toBe(0)
  expect(studio.pageErrors).toEqual([])
})

test('a pasted episode outline is imported word for word', async () => {
  const outlineItems = [anOutlineItem({ title: '第1集：旧标题', summary: '旧梗概' })]
  const studio = await openStudio({
    workspace: aPayload({ outlineItems }, { projects: [aProject({ projectKind: 'short-drama' })] }),
  })
  const { page } = studio
  const episodes = [
    '第一集 开局\n林晚当众被退婚。\n冲突：她不签字',
    '第二集 反转\n来接她的是债主。\n💰 第一个付费点\n债主叫她大小姐。',
    '第三集 灯灭\n船没有来。',
  ]
  await openAssistant(studio)
  await ask(page, `请导入：\n【分集大纲】\n${episodes.slice(0, 2).join('\n')}`)
  await button(page, '原样导入').click()
  await review(page).getByText('已按用户原文保留 2 条分集集纲。其中更新已有分集 1 条，新增分集 1 条。').waitFor()
  await closeReview(page)
  await ask(page, `接着录入：\n${episodes[2]}`)
  await button(page, '原样导入').click()
  await shows(page, '已按用户原文保留 3 条分集集纲。其中更新已有分集 1 条，新增分集 2 条。')
  await button(page, '审阅差异').click()
  await button(page, '全部确认').click()
  await button(page, '写回已确认项').click()
  await expect
    .poll(() => studio.query('SELECT title, summary FROM outline_items ORDER BY sort_order'))
    .toEqual([
      { title: '第1集：开局', summary: episodes[0] },
      { title: '第2集：反转', summary: episodes[1] },
      { title: '第3集：灯灭', summary: episodes[2] },
    ])
  // Remarks on episodes look like outlines.
  await ask(page, '第1集：节奏太慢\n第2集：反转太早\n怎么改？')
  await button(page, '交给助手').click()
  // The sample's tool call leads to a second request at once.
  await expect.poll(() => requests(studio, CHAT).length).toBeGreaterThan(0)
  expect(requests(studio, PROPOSAL)).toEqual([])
})

test('a reply that broke off says so, and is proposed together with the one that goes on from it', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const { page, cloud } = studio
  const parts = ['雾港入夜停航；', '渡口只有一条船；', '灯塔不亮；', '旧宅空着；盐路'].map((text) => ({
    text,
    cutOff: true,
  }))
  cloud.queueReply(CHAT, ...parts, '盐路通到海边。', '好的。')
  cloud.queueReply(PROPOSAL, { json: { worldviewCreates: [{ type: '地理', title: '雾港', content: '入夜停航' }] } })
  await openAssistant(studio)
  await ask(page, '列出所有地点')
  await thread(page).getByText('回复写到了长度上限，结尾可能不完整。').waitFor()
  await ask(page, '接着写')
  await shows(page, '盐路通到海边。')
  await button(page, '生成写回提案').click()
  await review(page).getByRole('listitem', { name: '雾港' }).waitFor()
  expect(requests(studio, PROPOSAL)[0]?.prompt).toMatch(/列出所有地点\n接着写.*灯塔不亮.*盐路通到海边/s)

  await closeReview(page)
  // The reply need not repeat what the author has chosen.
  await ask(page, '最后一条好，用它')
  await shows(page, '好的。')
  await button(page, '生成写回提案').click()
  await expect.poll(() => requests(studio, PROPOSAL)[1]?.prompt).toMatch(/等作者确认.*"title":"雾港".*盐路通到海边。/s)
})

test('the audit files its report, and a saved document can be opened', async () => {
  const chapters = ['c1', 'c2', 'c3', 'c4'].map((id) => aChapter({ id, content: id === 'c4' ? '' : '<p>灯亮了。</p>' }))
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const { page, cloud } = studio
  cloud.queueReply('story-deep-audit', '林晚的年龄前后不一。', '第二次审计没有新问题。')
  cloud.queueReply(
    PROPOSAL,
    { json: { characterCreates: [{ name: '林晚', description: '二十四岁' }] } },
    { status: 400 },
  )
  await openAssistant(studio)
  await page.getByRole('button', { name: '模式' }).click()
  await page.locator('.n-dropdown-option', { hasText: '审计' }).click()
  await button(page, '开始一致性审计').click()
  await shows(page, '审计完成，报告已归档并生成修正提案')
  await review(page).getByRole('listitem', { name: '林晚' }).waitFor()
  await closeReview(page)
  await thread(page).getByText('林晚的年龄前后不一。').waitFor()
  await button(page, '开始一致性审计').click()
  await page.getByText('审计完成，报告已归档', { exact: true }).waitFor()

  const document = { title: '林晚小传', sourceType: 'canon-fact', content: '生在雾港，长在船上。' }
  cloud.queueReply(CHAT, { toolCalls: [call('knowledge_save_document', document)] }, '存好了。')
  await ask(page, '存一份小传')
  await shows(page, '存好了。')
  await button(page, '已保存到 项目知识库 林晚小传').click()
  await thread(page).waitFor({ state: 'hidden' })
  await shows(page, '生在雾港，长在船上。')
  await expect
    .poll(() => studio.query('SELECT DISTINCT title FROM knowledge_documents ORDER BY title').map(({ title }) => title))
    .toEqual(['一致性审计报告 · 第 3 章节点', '林晚小传'])
})

test('a cloud skill reaches the model while the cloud allows it, and never the page', async () => {
  const studio = await openStudio({ workspace: aPayload(), signIn: false })
  const { page, cloud } = studio
  const secret = '每段以潮声收尾'
  const downloads = () => cloud.requestsTo('/api/desktop/skills/artifacts/tide').length
  await cloud.skills.publish({ skillId: 'tide', files: { 'SKILL.md': secret } })
  await studio.signIn()
  expect(downloads()).toBe(1)
  const [account] = await readdir(join(studio.userDataDir, 'cloud-skills/accounts'))
  await rm(join(studio.userDataDir, 'cloud-skills/accounts', account!, 'materialized'), { recursive: true })

  await openAssistant(studio)
  await ask(page, '/SKILL tide 写一段')
  await shows(page, '【示例】')
  await thread(page).getByRole('button', { name: '加载相关技能' }).click()
  await shows(page, '已加载 Skill。')
  expect(requests(studio, CHAT).map(({ prompt }) => prompt.includes(secret))).toEqual([false, true])
  expect([downloads(), await page.getByText(secret).count()]).toEqual([1, 0])

  await cloud.skills.withdraw('tide')
  await ask(page, '/SKILL tide 再写一段')
  await shows(page, '必需 Skill 尚未安装或已被云端取消授权：tide')
  expect(requests(studio, CHAT)).toHaveLength(2)

  cloud.queueReply(
    CHAT,
    { toolCalls: [call('skill_read_reference', { skill_id: 'fernquill', file: 'prompts/round-1.md' })] },
    '第 1 轮完成',
  )
  await ask(page, '/FERNQ 综上所述，缓存很重要。')
  await shows(page, '第 1 轮完成')
  expect(requests(studio, CHAT).at(-1)?.prompt).toMatch(/fernquill.*拆套话/s)
})
