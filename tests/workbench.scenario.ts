import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { WORKFLOW_DOCUMENT_KEYS } from '@shared/outline/types'
import {
  aChapter,
  aKnowledgeDocument,
  anOutlineItem,
  aPayload,
  aProject,
  aVolume,
  aWorkspace,
} from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { expectText, readyToWrite } from './harness/chapter-studio'
import { button, createBlankProject, field } from './harness/home'
import { choosePanel, discard, openPanel, save, shows } from './harness/workbench'

const WRITING = '/api/desktop/writing/llm'

const row = (page: Page, name: string) => page.getByRole('option', { name })
const outlineTitles = (page: Page) => page.getByRole('option').locator('strong').allTextContents()

/** Where the next question has its buttons as it appears, and once it is there. A click on one that moves is lost. */
const placesOfAnswer = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<DOMRect[]>((resolve) => {
        new MutationObserver((_, observer) => {
          const question = document.querySelector('.n-dialog')
          const answer = question?.querySelector('.n-dialog__action')
          if (!answer) return
          observer.disconnect()
          const onArrival = answer.getBoundingClientRect()
          const look = () => {
            if (question?.matches('[class*="-enter-"]')) requestAnimationFrame(look)
            else resolve([onArrival, answer.getBoundingClientRect()])
          }
          look()
        }).observe(document.body, { childList: true, subtree: true })
      }),
  )

test('an outline item leads to its chapter, and a dialog stays with its page', async () => {
  const outlineItems = [anOutlineItem({ title: '第2章：来信', summary: '港口起雾。', wordTarget: '2400' })]
  const studio = await openStudio({ workspace: aPayload({ outlineItems, chapters: [aChapter()] }) })
  const { page } = studio
  await openPanel(studio, '雾港来信', '大纲')
  await button(page, '未生成章节').click()
  await readyToWrite(studio)
  await page.keyboard.type('信到了')
  await button(page, '返回工作台').click()
  await row(page, '章节写作中').press('Control+Enter')
  await expectText(studio, '信到了')
  await expect
    .poll(() => studio.query(`SELECT title, summary, word_target FROM chapters WHERE outline_item_id = 'o1'`))
    .toEqual([{ title: '第2章：来信', summary: '港口起雾。', word_target: '2400' }])

  await button(page, '返回工作台').click()
  await row(page, '来信').press('Enter')
  await page.evaluate(() => navigator.clipboard.writeText('写到\u200b一半'))
  await field(page, '核心冲突').press('Control+a')
  await page.keyboard.press('Control+v')
  await page.goBack()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await page.goForward()
  expect(await field(page, '核心冲突').inputValue()).toBe('写到一半')
  await save(page)

  // Enter neither answers a question nor reaches the row behind it; leaving the page withdraws the question.
  await row(page, '来信').press('Delete')
  await page.locator('.n-dialog p:focus').waitFor()
  await page.keyboard.press('Enter')
  await page.goBack()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await page.goForward()
  await row(page, '写到一半').waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)

  // A form that a step back would end is asked about.
  await choosePanel(page, '角色图鉴')
  await button(page, '新增角色').click()
  await field(page, '角色简介').fill('渡口的人')
  await page.evaluate(() => history.back())
  await button(page, '留下').click()
  await button(page, '留下').waitFor({ state: 'hidden' })
  expect(await field(page, '角色简介').inputValue()).toBe('渡口的人')
  await discard(page)
  await choosePanel(page, '章节正文')
  await button(page, '生成初稿').click()
  await field(page, '正文基调、要求与约束').fill('只给这一章')
  await page.evaluate(() => history.back())
  await button(page, '离开').click()
  await button(page, '新增角色').waitFor()
  await page.goForward()
  await readyToWrite(studio)
  await page.getByRole('dialog').last().waitFor({ state: 'detached' })
  expect(studio.pageErrors).toEqual([])
})

test('an outline edited by hand is there after a restart', async () => {
  // As a model writes that has lost its way: marks that the browser moves together would freeze the page.
  const outlineItems = ['雾起', '来信', '废稿'].map((title, index) =>
    anOutlineItem({ id: `o${index}`, title, summary: `港口起雾${'。'.repeat(20_000)}`, sortOrder: index }),
  )
  const novel = aWorkspace({
    outlineItems,
    chapters: [aChapter({ content: '<p>灯塔下埋着一只铜铃。</p>' }), aChapter({ id: 'c2', title: '第2章：铃响' })],
    plotThreads: [{ id: 't1', title: '铜铃', status: 'resolved', openedInChapterId: 'c1', closedInChapterId: 'c2' }],
  })
  const projects = [aProject(), aProject({ id: 'p2', title: '逆风', projectKind: 'short-drama' })]
  const drama = aWorkspace({ outlineVolumes: [aVolume({ id: 'v2', title: '第11-20集 反击' })] })
  const studio = await openStudio({ workspace: aPayload({}, { projects, workspaces: { p1: novel, p2: drama } }) })
  let { page } = studio

  await openPanel(studio, '雾港来信', '大纲')
  await button(page, '新增分卷').click()
  await field(page, '分卷标题').fill('第二卷 潮落')
  await save(page)
  await page.getByRole('region', { name: '第二卷 潮落' }).getByRole('button', { name: '新增节点' }).click()
  await field(page, '节点标题').fill('沉船')
  await button(page, '保存').click()
  await shows(page, '请完整填写节点标题和剧情描述')
  await field(page, '剧情描述').fill('退潮露出船骸。')
  await save(page)
  await choosePanel(page, '角色图鉴')
  await choosePanel(page, '大纲')
  await button(page, '新增节点').click()
  await page.getByRole('dialog').getByText('第二卷 潮落').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })

  const places = placesOfAnswer(page)
  await row(page, '废稿').press('Delete')
  const [onArrival, atRest] = await places
  expect(onArrival).toEqual(atRest)
  await button(page, '确认删除').click()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await row(page, '雾起').dragTo(row(page, '沉船'))
  await row(page, '雾起').press('Alt+ArrowUp')
  // The long row above folds with the first click, and what was under the pointer moves.
  await row(page, '沉船').dblclick()
  expect(await field(page, '节点标题').inputValue()).toBe('沉船')
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await row(page, '来信').press('Enter')
  await field(page, '节点标题').fill('无名来信')
  await save(page)
  const edited = await outlineTitles(page)
  expect(edited).toEqual(['无名来信', '雾起', '沉船'])

  await button(page, '作品概览').click()
  await field(page, '搜索项目内容').fill(' 铜铃 ')
  await page.getByRole('button', { name: '灯塔下埋着一只铜铃' }).click()
  await page.getByText('铃响').first().click({ button: 'right' })
  await page.getByText('删除章节').click()
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await page.goBack()

  await openPanel(studio, '逆风', '集纲')
  await button(page, '新增节点').click()
  await field(page, '节点标题').fill(`${await field(page, '节点标题').inputValue()}摊牌`)
  await field(page, '预估字数').fill('2500')
  await field(page, '剧情描述').fill('她当众亮出股权书。')
  await save(page)

  await studio.restart()
  page = studio.page
  await openPanel(studio, '雾港来信', '大纲')
  await page.getByRole('region', { name: '第二卷 潮落' }).getByText('雾起').waitFor()
  expect(await outlineTitles(page)).toEqual(edited)
  expect(studio.query('SELECT status FROM plot_threads')).toEqual([{ status: 'open' }])
  for (const table of ['outline_items', 'chapters']) {
    expect(studio.query(`SELECT title, word_target FROM ${table} WHERE project_id = 'p2'`)).toContainEqual({
      title: '第11集：摊牌',
      word_target: '1800',
    })
  }
  expect(studio.pageErrors).toEqual([])
})

test('the AI adds to the outline of the project that asked, can be stopped, and stays in the log', async () => {
  const reference = (id: string, title: string) =>
    aKnowledgeDocument({
      id: `summary-${id}`,
      projectId: '',
      title: `${title}总纲`,
      sourceType: 'reference-summary',
      content: '短句推进，章末留钩。',
      metadata: { referenceWorkId: id },
    })
  const fact = { title: '雾港来信的禁忌', content: '雾港入夜不得点灯。', keywords: ['雾港来信'] }
  const workspace = aPayload(
    {},
    {
      projects: [aProject({ selectedReferenceWorkIds: ['r1', 'r2'] }), aProject({ id: 'p2', title: '别的书' })],
      workspaces: {
        p1: aWorkspace({ chapters: [aChapter({ content: '<p>灯塔熄了。</p>' })] }),
        p2: aWorkspace({ outlineVolumes: [aVolume({ id: 'v2' })] }),
      },
      referenceWorks: [
        { id: 'r1', title: '长夜' },
        { id: 'r2', title: '孤岛' },
      ],
      knowledgeDocuments: [
        aKnowledgeDocument(fact),
        aKnowledgeDocument({ ...fact, id: 'k2', projectId: 'p2', content: '别家的秘密。' }),
        reference('r1', '长夜'),
        reference('r2', '孤岛'),
      ],
    },
  )
  const studio = await openStudio({ workspace })
  const { cloud } = studio
  let { page } = studio
  const entry = (title: string) => ({
    title,
    wordTarget: '3000',
    conflict: `${title}之争`,
    summary: `${title}之后，港口再无宁日。`,
  })

  await openPanel(studio, '雾港来信', '大纲')
  cloud.queueReply('outline-item', { json: entry('守灯人') })
  await button(page, 'AI 扩写大纲').click()
  await shows(page, 'AI 已补充新的大纲节点；本次使用知识来源：主文风《长夜》，桥段池 1 本')
  const { prompt } = await cloud.waitForRequest(WRITING)
  for (const text of ['灯塔熄了。', '项目记忆（1 条）：', '参考资料（2 条）：', '主文风参考', '桥段池参考'])
    expect(prompt).toContain(text)
  expect(prompt).not.toContain('别家的秘密')

  await row(page, '守灯人').dblclick()
  cloud.queueReply('outline-enhance', { json: { ...entry('守灯人'), title: '不要的标题', conflict: '点灯还是保命' } })
  await button(page, 'AI 补充').click()
  await page.getByRole('checkbox', { name: '节点标题' }).click()
  await button(page, '采纳选中').click()
  await button(page, '采纳选中').waitFor({ state: 'hidden' })
  await save(page)
  await row(page, '守灯人').getByText('点灯还是保命').waitFor()

  cloud.fault({ path: WRITING, stall: 'headers' })
  await button(page, 'AI 扩写大纲').click()
  const stopped = await cloud.waitForRequest(WRITING, 3)
  await button(page, '停止 AI 扩写大纲').click()
  expect(await stopped.ended).toEqual({ closedByClient: true })

  const held = cloud.fault({ path: WRITING, stall: 'headers' })
  cloud.queueReply('outline-batch', { json: { entries: ['退潮', '船骸', '铜铃'].map(entry) } })
  await button(page, 'AI 补全分卷').click()
  await cloud.waitForRequest(WRITING, 4)
  await openPanel(studio, '别的书', '大纲')
  await shows(page, '《雾港来信》AI 补全分卷·故事开端')
  held.release()
  await shows(page, '已为 故事开端 补充 3 个大纲节点')
  expect(await outlineTitles(page)).toEqual([])

  await studio.restart()
  page = studio.page
  await openPanel(studio, '雾港来信', '大纲')
  await row(page, '铜铃').waitFor()
  expect(await outlineTitles(page)).toEqual(['第2章：守灯人', '第3章：退潮', '第4章：船骸', '第5章：铜铃'])
  await button(page, '开书资料').click()
  await page.getByRole('region', { name: '伏笔悬念' }).getByText('船骸：船骸之争').waitFor()

  await button(page, 'AI 调用记录').click()
  await shows(page, '共 4 条')
  await page.getByRole('article', { name: '批量补全大纲' }).getByText('项目：雾港来信').waitFor()
  await button(page, '导出记录').click()
  const file = join(studio.filesDir, 'runs.json')
  await studio.choosePath(file)
  await shows(page, '已导出 4 条 AI 调用记录')
  expect(JSON.parse(await readFile(file, 'utf8')).runs).toMatchObject(
    ['success', 'canceled', 'success', 'success'].map((status) => ({ status, projectId: 'p1' })),
  )
  expect(studio.pageErrors).toEqual([])
})

test('the author writes on in the notes on a volume, and what holds from the one before stays, also without that', async () => {
  const hooks = ['旧信藏在船底', '# 伏笔悬念\n\n## 分卷补全后待观察钩子：归航\n- 铜铃：谁在摇'].map((content) => [
    { key: 'pending_hooks' as const, title: '伏笔悬念', content, updatedAt: '' },
    { key: 'task_plan' as const, title: '创作计划', content: '先写雨夜', updatedAt: '' },
  ])
  const setting = { key: 'novel_setting' as const, title: '世界设定', content: '盐引过期作废', updatedAt: '' }
  const outlineVolumes = hooks.map((documents, at) =>
    aVolume({
      id: `v${at}`,
      title: `第${at + 1}卷`,
      workflowDocuments: at === 0 ? [...documents, setting] : documents,
    }),
  )
  const chapters = [aChapter({ volumeId: 'v1', content: '<p>船开了。</p>' })]
  const studio = await openStudio({ workspace: aPayload({ outlineVolumes, chapters }) })
  const { page } = studio
  await openPanel(studio, '雾港来信', '开书资料')
  await button(page, '伏笔悬念').click()
  // Nothing has changed, so no question stands in the way.
  await save(page)
  await button(page, '伏笔悬念').click()
  const text = field(page, '文件内容')
  await text.fill(`灯塔有人。\n${await text.inputValue()}`)
  await button(page, '保存').click()
  const stored = () =>
    studio.query(`SELECT content FROM workflow_documents WHERE volume_id = 'v1' AND doc_key = 'pending_hooks'`)
  await expect
    .poll(stored)
    .toMatchObject([{ content: expect.stringMatching(/灯塔有人。\n旧信藏在船底\n+## .*\n- 铜铃/) }])

  await button(page, '没有，只改了文字').click()
  await choosePanel(page, '大纲')
  await button(page, '分卷菜单').first().click()
  await page.locator('.n-dropdown-option').getByText('删除分卷').click()
  await button(page, '确认删除').click()
  await shows(page, '分卷已删除')
  await choosePanel(page, '开书资料')
  await page.getByText('盐引过期作废').waitFor()
})

test('a blank work is opened by the AI around what its author has written', async () => {
  const studio = await openStudio()
  const { page, cloud } = studio
  await createBlankProject(page, '潮下盐')
  await button(page, '补齐资料').click()
  await button(page, '补齐开书资料').click()
  await shows(page, '当前项目没有任何资料，请先填写补充说明，告诉 AI 你想写什么样的小说')

  await button(page, '创作计划').click()
  await field(page, '文件内容').fill('先写**空引**。')
  await save(page)
  const title = '第1章：空引'
  cloud.queueReply('story-opening', {
    json: {
      workflowDocuments: Object.fromEntries(WORKFLOW_DOCUMENT_KEYS.map((key) => [key, '盐引是真的，盐是空的。'])),
      worldviewEntries: [{ title: '盐引', content: '官府发给盐商的凭证。' }],
      characters: [{ name: '闻度', role: '主角', description: '盐运司的小吏。' }],
      outlineVolumes: [{ title: '旧账', summary: '从一张空引查起。' }],
      outlineItems: [{ volumeTitle: '旧账', title, conflict: '查还是不查', summary: '闻度验出一船空盐。' }],
      chapters: [{ outlineTitle: title, title, summary: '闻度验出一船空盐。' }],
    },
  })
  await button(page, '补齐开书资料').click()
  await shows(page, '已补齐开书资料：新增/更新 1 条世界观、1 个角色、1 个分卷、1 条大纲、1 个章节、7 份流程文件')
  expect((await cloud.waitForRequest(WRITING)).prompt).toContain('先写**空引**。')

  await studio.restart()
  await openPanel(studio, '潮下盐', '开书资料')
  await studio.page.getByRole('region', { name: '创作计划' }).getByText('先写空引。').waitFor()
  await button(studio.page, '大纲').click()
  await row(studio.page, title).getByText('未生成章节').waitFor()
  expect(studio.query('SELECT title FROM chapters')).toEqual([{ title }])
  expect(studio.pageErrors).toEqual([])
})
