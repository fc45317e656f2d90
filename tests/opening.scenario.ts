import { WORKFLOW_DOCUMENT_KEYS } from '@shared/outline/types'
import { aChapter, aPayload, aVolume } from '@shared/testing/builders'
import type { ProjectWorkspace } from '@shared/workspace/types'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { readyToWrite } from './harness/chapter-studio'
import { button, field, fillWizard, passGenre } from './harness/home'
import { APP_STORE } from './harness/interface'
import { choosePanel, openPanel } from './harness/workbench'
import { waitUntil } from './waits'

const WRITING = '/api/desktop/writing/llm'
const DOCUMENTS = { task_plan: '先写南汊场十章', novel_setting: '盐课按官秤计' }

const shown = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor()
const choose = (page: Page, name: string) => page.getByRole('radio', { name }).check()

/** The work as it is stored, once it is. */
function storedWork(studio: Studio, title: string): Promise<ProjectWorkspace> {
  return waitUntil(async () => {
    const answer = await studio.call('loadWorkspace', undefined)
    const [project] = studio.query<{ id: string }>('SELECT id FROM projects WHERE title = ?', title)
    return answer.success && project && answer.payload?.workspaces[project.id]
  })
}

function documentOf({ outlineVolumes }: ProjectWorkspace, key: string) {
  return outlineVolumes[0]?.workflowDocuments.find((document) => document.key === key)?.content
}

async function fillDramaWizard(page: Page, title: string, specify = async () => {}): Promise<void> {
  await page.evaluate(`location.hash = '#/projects'`)
  await button(page, '新建作品').click()
  await page.getByRole('textbox', { name: '作品名称' }).fill(title)
  await choose(page, '微短剧剧本')
  await page.getByRole('textbox', { name: '集数' }).fill('80')
  await specify()
  await passGenre(page)
  await button(page, '下一步').click()
}

async function confirmStages(page: Page, ...titles: string[]): Promise<void> {
  for (const name of titles)
    await page.getByRole('region', { name }).getByRole('button', { name: '确认本阶段' }).click()
}

test('a novel is opened at once after a stopped attempt, and another stage by stage', async () => {
  const studio = await openStudio()
  const { page, cloud } = studio
  await fillWizard(page, '潮下盐', '一枚轻了二两的秤砣')
  await choose(page, '快速自动开书')
  cloud.fault({ path: WRITING, stall: 'body' })
  await button(page, '创建项目').click()
  const stopped = await cloud.waitForRequest(WRITING)
  await shown(page, /^已用时 [1-9]/)
  await button(page, '停止生成').click()
  await shown(page, '已请求停止当前生成。')
  expect(await stopped.ended).toEqual({ closedByClient: true })
  await button(page, '上一步').waitFor()
  expect(await page.locator('[aria-current=step]').textContent()).toContain('开书方式')
  await shown(page, '一枚轻了二两的秤砣')
  expect(studio.query('SELECT id FROM projects')).toEqual([])
  expect(stopped.prompt).toContain('故事简介：一枚轻了二两的秤砣')

  cloud.queueReply('story-opening', {
    json: {
      workflowDocuments: DOCUMENTS,
      characters: [{ name: '闻度', role: '主角', description: '南汊场司秤' }],
      outlineItems: [{ title: '第1章：轻了二两', summary: '闻度掂出秤砣不对' }],
      chapters: [{ title: '第1章：轻了二两' }],
    },
  })
  await button(page, '创建项目').click()
  await shown(page, /^快速自动开书完成；本次(使用知识来源：|未使用拆书参考资产)/)
  const quick = await storedWork(studio, '潮下盐')
  expect(quick).toMatchObject({
    characters: [{ name: '闻度', description: '南汊场司秤' }],
    outlineItems: [{ title: '第1章：轻了二两', summary: '闻度掂出秤砣不对' }],
    aiRuns: [{ task: 'story-opening', status: 'success' }],
  })
  expect(documentOf(quick, 'task_plan')).toBe(DOCUMENTS.task_plan)

  // From here on the local cloud answers by itself.
  await page.evaluate(`location.hash = '#/projects'`)
  await fillWizard(page, '灯船')
  await button(page, '下一步').click()
  await page.getByRole('textbox', { name: '修改意见' }).fill('主角改成守灯人')
  await button(page, '确认本阶段').click()
  await shown(page, /^写下的意见还没有用上/)
  await button(page, '按意见修改').click()
  await confirmStages(page, '核心设定', '人物关系')
  await button(page, '上一步').click()
  await button(page, '保留草案').click()
  expect(await button(page, '创建项目').isDisabled()).toBe(true)
  await confirmStages(page, '卷纲', '前十章细纲', '流程文件')
  await button(page, '创建项目').click()
  await shown(page, /^协同开书完成，项目已创建；本次/)
  expect((await storedWork(studio, '灯船')).chapters).toMatchObject([{ title: '示例标题' }])
  expect(cloud.requestsTo(WRITING).at(-1)).toMatchObject({
    taskType: 'story-opening-finalize',
    prompt: expect.stringContaining('主角改成守灯人'),
  })
  expect(studio.pageErrors).toEqual([])
})

test('an opening with reference works goes on after leaving the wizard and after a restart', async () => {
  const referenceWorks = [
    { id: 'r1', title: '盐路', metadata: { hasFingerprint: true, sourceForm: 'prose' } },
    { id: 'r2', title: '退婚记', metadata: { hasFingerprint: true, sourceForm: 'screenplay' } },
  ].map((work) => ({ source: '', notes: '', fileName: '', ...work }))
  const studio = await openStudio({ workspace: aPayload({}, { referenceWorks }) })
  let { page } = studio
  await fillWizard(page, '灯船')
  await button(page, '上一步').click()
  await page.getByRole('button', { name: '退婚记' }).click({ force: true })
  await shown(page, '跨形态资产不能设为主文风，只能作为桥段池参考。')
  await page.getByRole('button', { name: '盐路' }).click()
  await page.getByLabel('桥段池', { exact: true }).last().click()
  await page.locator('.n-base-select-option', { hasText: '退婚记' }).click()
  await button(page, '下一步').click()
  await button(page, '下一步').click()
  await confirmStages(page, '核心设定', '人物关系')
  await page.getByRole('region', { name: '卷纲' }).getByRole('textbox').fill('第一卷写到沉船')
  await button(page, '我的作品').click()
  await shown(page, '草案已保留')

  await studio.restart()
  page = studio.page
  await button(page, '新建作品').click()
  await shown(page, '已确认 2 / 5 个阶段')
  await button(page, '继续开书').click()
  expect(await page.getByRole('textbox', { name: '修改意见' }).inputValue()).toBe('第一卷写到沉船')
  await button(page, '按意见修改').click()
  await confirmStages(page, '卷纲', '前十章细纲', '流程文件')
  await button(page, '创建项目').click()
  await shown(page, /^协同开书完成，项目已创建；本次使用知识来源：.*盐路.*退婚记/)
  const prompts = studio.cloud.requestsTo(WRITING).map(({ prompt }) => prompt)
  expect(prompts).toHaveLength(7)
  expect(prompts.at(-1)).toMatch(/"盐路".*"main-style".*"退婚记".*"beat-pool"/)
  const unfinished = () => page.evaluate(() => localStorage.getItem('plotvane:unfinished-openings'))
  await expect.poll(unfinished).toContain('"entries":[]')
  expect(studio.pageErrors).toEqual([])
})

test('a short drama is created from its confirmed stages without a further request', async () => {
  const studio = await openStudio()
  const { page, cloud } = studio
  async function confirmThreeStages(title: string) {
    await fillDramaWizard(page, title)
    await button(page, '下一步').click()
    await confirmStages(page, '短剧定位', '创作方案', '角色与阻力')
    await shown(page, '已确认短剧定位、策略和角色阻力系统，可先创建项目；分集集纲可稍后在大纲模块导入。')
  }

  await confirmThreeStages('酱园')
  await button(page, '创建项目').click()
  await shown(page, '协同开书完成，项目已创建；已使用本地快速整理，未额外调用最终 AI。')
  const bare = await storedWork(studio, '酱园')
  expect(cloud.requestsTo(WRITING)).toHaveLength(3)
  expect(documentOf(bare, 'progress')).toMatch(/- 分集集纲待导入或后续生成。$/)
  expect(bare).toMatchObject({ characters: [{ name: '示例名称' }], outlineVolumes: [{ wordTarget: '80集' }] })

  await confirmThreeStages('退婚')
  const draftMarkdown = '## 第1集：开端\n- 林晚当众退婚\n- 沈砚认出那只镯子'
  cloud.queueReply('short-drama-opening-stage', { json: { stageId: 'drama-outline', draftMarkdown } })
  await button(page, '重新生成').click()
  await shown(page, '分集结构已有草案但尚未确认')
  await confirmStages(page, '分集集纲')
  await shown(page, '分集结构已确认')
  await button(page, '创建项目').click()
  const { outlineItems, chapters } = await storedWork(studio, '退婚')
  expect(outlineItems).toMatchObject([{ title: '第1集：开端', conflict: '林晚当众退婚' }])
  expect(chapters).toMatchObject([{ title: '第1集：开端', outlineItemId: outlineItems[0]?.id }])
  expect(studio.pageErrors).toEqual([])
})

test('a short drama that is opened at once is numbered from 1 and keeps its links', async () => {
  const studio = await openStudio()
  const episodes = [
    { title: '第3集：重逢', volumeTitle: '故事开端' },
    { title: '第1集：摊牌', volumeTitle: '反击' },
  ]
  studio.cloud.queueReply('short-drama-opening', {
    json: {
      workflowDocuments: DOCUMENTS,
      outlineVolumes: [{ title: '故事开端' }, { title: '反击' }],
      outlineItems: episodes.map((episode) => ({ ...episode, wordTarget: '预估 3000字' })),
      chapters: episodes.map(({ title }) => ({ title, outlineTitle: title })),
      plotThreads: [{ title: '镯子', description: '内圈刻着字', openedInChapterTitle: '第1集：摊牌' }],
    },
  })
  await fillDramaWizard(studio.page, '重逢')
  await choose(studio.page, '快速自动开书')
  await button(studio.page, '创建项目').click()

  const { outlineVolumes, outlineItems, chapters, plotThreads } = await storedWork(studio, '重逢')
  const expected = ['第1集：重逢', '第2集：摊牌'].map((title, index) => ({
    title,
    wordTarget: '1000',
    volumeId: outlineVolumes[index]?.id,
  }))
  expect(outlineItems).toMatchObject(expected)
  expect(chapters).toMatchObject(expected)
  expect(chapters.map(({ outlineItemId }) => outlineItemId)).toEqual(outlineItems.map(({ id }) => id))
  expect(plotThreads).toMatchObject([{ title: '镯子', openedInChapterId: chapters[1]?.id }])
  expect(studio.pageErrors).toEqual([])
})

test('a blank short drama is given its opening later, from the workbench', async () => {
  const studio = await openStudio()
  const { page, cloud } = studio
  await fillDramaWizard(page, '空白', async () => {
    await page.getByRole('textbox', { name: '受众' }).fill('男频')
    await choose(page, '海外短剧')
  })
  await choose(page, '空白项目')
  await button(page, '创建项目').click()
  const blank = await storedWork(studio, '空白')
  expect(blank.outlineVolumes).toMatchObject([{ wordTarget: '80集' }])

  await page.evaluate(`${APP_STORE}.setPanel('project-knowledge')`)
  await page.getByText('短剧规格').click()
  const specs = page.getByRole('textbox', { name: '约束内容' })
  expect(await specs.inputValue()).toBe('受众：男频')
  await specs.fill('受众：男频\n结局：反转')
  await button(page, '保存').click()
  await page.evaluate(`${APP_STORE}.setPanel('workflow')`)
  await page.getByRole('textbox', { name: '补充说明' }).fill('酱园少东家被当众退婚')
  await button(page, '补齐短剧资料').click()
  await shown(page, /《.*》已补齐开书资料：.*1 条大纲、1 个分集、1 条线索、8 份流程文件$/)
  await expect
    .poll(async () => (await storedWork(studio, '空白')).chapters)
    .toMatchObject([{ id: blank.chapters[0]?.id, title: '第1集：示例标题' }])
  const [{ prompt = '' } = {}] = cloud.requestsTo(WRITING)
  for (const told of ['海外短剧', '80集', '结局：反转']) expect(prompt).toContain(told)
  expect(studio.pageErrors).toEqual([])
})

test('an opening that was cut says so and keeps its stages, and filling it in has no time limit', async () => {
  const studio = await openStudio()
  const { page, cloud } = studio
  const received = {
    workflowDocuments: DOCUMENTS,
    outlineItems: [{ title: '第1章：灯灭' }],
    chapters: [{ title: '第1章：灯灭' }],
  }
  const cut = { text: `${JSON.stringify(received).slice(0, -2)},{"title":"第2`, cutOff: true }
  // Asked to go on, the model begins anew, and is cut again.
  cloud.queueReply('story-opening-finalize', cut, cut)
  await fillWizard(page, '灯船')
  await button(page, '下一步').click()
  await confirmStages(page, '核心设定', '人物关系', '卷纲', '前十章细纲', '流程文件')
  await button(page, '创建项目').click()
  await shown(page, 'AI 的回答没有写完，项目只包含已收到的部分')
  expect((await storedWork(studio, '灯船')).chapters).toMatchObject([{ title: '第1章：灯灭' }])

  const stall = cloud.fault({ taskType: 'story-opening', stall: 'answer' })
  cloud.queueReply('story-opening', cut, cut)
  await page.evaluate(`${APP_STORE}.setPanel('workflow')`)
  await button(page, '补齐开书资料').click()
  const { body, prompt } = await cloud.waitForRequest(({ taskType }) => taskType === 'story-opening')
  expect(prompt).toContain('大纲已经排到《第1章：灯灭》')
  expect(body.deadlineMode).toBe('client-controlled')
  expect(await page.evaluate(`${APP_STORE}.runningAiTasks.map((task) => task.expiresAt)`)).toEqual([undefined])
  stall.release()
  await shown(page, 'AI 的回答没有写完，可以再补齐一次')

  await page.evaluate(`location.hash = '#/projects'`)
  await button(page, '新建作品').click()
  await page.getByRole('button', { name: /^继续/ }).click()
  await button(page, '创建项目').click()
  await shown(page, /^协同开书完成/)
  await expect.poll(() => studio.query('SELECT id FROM projects')).toHaveLength(2)
  expect(studio.pageErrors).toEqual([])
})

test('a novel from elsewhere is read in whole chapters, and its next chapter knows them and what the assistant has kept', async () => {
  const body = (at: number) => `<p>陆沉第${at}次上船。</p>${'<p>他被削去官职，交出了印。</p>'.repeat(250)}`
  const chapters = Array.from({ length: 20 }, (_, at) =>
    aChapter({ id: `c${at + 1}`, title: `第${at + 1}章`, summary: '', content: at < 19 ? body(at + 1) : '' }),
  )
  const studio = await openStudio({ workspace: aPayload({ chapters, outlineVolumes: [aVolume()] }) })
  const { page, cloud } = studio
  await openPanel(studio, '雾港来信', '开书资料')
  const [title, summary] = ['第18章', '陆沉丢了官。']
  const workflowDocuments = Object.fromEntries(WORKFLOW_DOCUMENT_KEYS.map((key) => [key, '陆沉丢了官。']))
  const told = { outlineItems: [{ title, summary }], chapters: [{ title, outlineTitle: title, summary }] }
  cloud.queueReply('story-opening', { json: { workflowDocuments, ...told } })
  await button(page, '补齐开书资料').click()
  await shown(page, /还有 \d 章没有读（《第1章》至《第\d章》），再补齐一次会接着读/)

  const document = {
    title: '官印',
    sourceType: 'reference-setting-system',
    content: '官印缺了一角。',
    keywords: ['官印'],
  }
  cloud.queueReply(
    'global-assistant',
    { toolCalls: [{ name: 'knowledge_save_document', arguments: document }] },
    '记住了。',
  )
  await choosePanel(page, '全局助手')
  await field(page, '给全局助手的消息').fill('记住：官印缺了一角')
  await button(page, '发送').click()
  await shown(page, '记住了。')

  await page.evaluate(`${APP_STORE}.openChapterStudio('c20')`)
  await readyToWrite(studio)
  await button(page, '生成初稿').click()
  await page.getByRole('textbox', { name: '正文基调' }).fill('陆沉去讨回官印')
  await button(page, '开始生成').click()
  const { prompt } = await cloud.waitForRequest(({ taskType }) => taskType === 'chapter-first-draft')
  expect(prompt).toContain('官印缺了一角')
  expect(prompt).toMatch(/^摘要：陆沉丢了官。/m)
  expect(studio.pageErrors).toEqual([])
})
