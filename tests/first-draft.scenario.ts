import type { AiStreamEvent } from '@shared/ai/types'
import { normalizeProjectSkills } from '@shared/projects/skills'
import type { ProjectRecord } from '@shared/projects/types'
import { aChapter, aCharacter, aPayload, aProject } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button } from './harness/home'
import { APP_STORE } from './harness/interface'

const OLD_TEXT = '<p>旧稿还在。</p>'
const DRAFT = `${'雨停的时候，渡口只剩下最后一条船。'.repeat(40)}\n\n林晚在舱底摸到一把青霜剑。`
const REPAIRED = Array.from({ length: 90 }, (_, at) => `修好的第${at + 1}段。`).join('')
const AUTHOR_WISH = '先不揭示反派的动机。'
const NOVEL_TASKS = ['chapter-memo', 'chapter-first-draft', 'chapter-audit', 'chapter-repair']
/** The request that follows a novel's draft names no task type. */
const STATE_EXTRACTION = ''

const SCRIPT = [
  '第1集：退婚',
  '1-1 日 内 林家客厅',
  '人物：林晚、周衡',
  '△ 林晚拿出账本，摔在桌上。',
  '林晚（冷着脸）：证据都在这里，签字。',
  '周衡（挡在门口）：我拒绝。',
  '△ 门突然被推开，律师出现在门口。',
  '林晚（压低声）：结果已经定了。',
].join('\n')

const issue = (severity: string, ref: string) => ({ severity, category: 'dialogue', ref, hint: `改写${ref}` })
const FAILED_AUDIT = { json: { audit: { pass: false, wordCount: 700, issues: [issue('critical', '结尾')] } } }

const progress = (page: Page) => page.getByRole('dialog', { name: /^AI (初稿|单集剧本)/ })
const editor = (page: Page) => page.getByRole('textbox', { name: '正文', exact: true })
const storedText = (studio: Studio, id = 'c1') =>
  studio.query<{ content: string }>('SELECT content FROM chapters WHERE id = ?', id)[0]?.content
const taskRequest = (studio: Studio, task: string, count = 1) =>
  studio.cloud.waitForRequest(({ taskType }) => taskType === task, count)

async function openBook(project: Partial<ProjectRecord> = {}, wordTarget = '3000'): Promise<Studio> {
  const unit = project.projectKind === 'short-drama' ? '集' : '章'
  const chapters = [1, 2, 3].map((n) =>
    aChapter({
      id: `c${n}`,
      title: `第${n}${unit}：夜渡`,
      summary: '林晚连夜过江。',
      wordTarget,
      content: n === 1 ? OLD_TEXT : '',
    }),
  )
  const workspace = aPayload({ chapters, characters: [aCharacter()] }, { projects: [aProject(project)] })
  const studio = await openStudio({ workspace })
  await studio.page.evaluate(`${APP_STORE}.openProject('p1'), ${APP_STORE}.openChapterStudio('c1')`)
  await editor(studio.page).getByText('旧稿还在。').waitFor()
  return studio
}

async function startDraft(page: Page, { checked = false, range = false } = {}): Promise<void> {
  await page.getByRole('button', { name: /^生成(初稿|剧本)$/ }).click()
  if (checked) await page.getByRole('switch', { name: '质检' }).click()
  await page.getByRole('textbox', { name: '正文基调' }).fill(AUTHOR_WISH)
  if (range) {
    await page.getByText('按集数批量').click()
    await page.getByRole('textbox', { name: '结束集数' }).fill('3')
  }
  await button(page, '开始生成').click()
}

/** Waits for the end of the run that shows this text, and goes back to the editor. */
async function finish(page: Page, text: string | RegExp): Promise<void> {
  await progress(page).getByText(text).waitFor()
  await button(page, '回到正文').click()
  await progress(page).waitFor({ state: 'hidden' })
}

async function expectChaptersLocked(page: Page): Promise<void> {
  await button(page, '删除').click()
  await button(page, '删除 1 个章节').click()
  await page.getByText('AI 正在生成章节，批量删除已临时锁定').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: '取消' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await button(page, '取消').click()
  await page.getByRole('treeitem', { name: '第2章' }).click({ button: 'right' })
  await page.locator('.n-dropdown-option-body--disabled', { hasText: '删除章节' }).waitFor()
  await page.keyboard.press('Escape')
  expect(await editor(page).getAttribute('contenteditable')).toBe('false')
}

test('a chapter goes through memo, draft, audit and repair, with the chapters locked meanwhile', async () => {
  const studio = await openBook()
  const { page, cloud } = studio
  const events: AiStreamEvent[] = []
  await page.exposeFunction('noteEvent', (event: AiStreamEvent) => events.push(event))
  await page.evaluate('void plotVane.onAiStreamEvent((event) => noteEvent(event))')
  cloud.queueReply('chapter-first-draft', DRAFT)
  cloud.queueReply('chapter-audit', FAILED_AUDIT)
  const repaired = `<正文>\n# 第1章：夜渡\n\n${REPAIRED}\n\n修好的结尾。\n</正文>`
  cloud.queueReply('chapter-repair', `我先看了一遍。\n${repaired}\n这样处理后，结尾更冷一些。`)
  const stall = cloud.fault({ taskType: 'chapter-first-draft', stall: 'body', afterChunks: 52 })

  await button(page, '批量删除').click()
  await page.getByRole('treeitem', { name: '第2章' }).click()
  await startDraft(page, { checked: true })
  await page.getByText(/^本章已生成 6\d\d 字 \/ 目标 3000字（2\d%）$/).waitFor()
  await button(page, '最小化').click()
  await expectChaptersLocked(page)
  await page.getByRole('button', { name: /本章已生成/ }).click()
  stall.release()
  await finish(page, '本次 AI 初稿流程已完成；本次未使用拆书参考资产')

  expect(cloud.requests.map(({ taskType }) => taskType).filter(Boolean)).toEqual(NOVEL_TASKS)
  expect((await taskRequest(studio, 'chapter-first-draft')).prompt).toContain(
    '== 本章写作备忘（硬契约，每条都必须在正文里有可定位的兑现） ==',
  )
  for (const task of NOVEL_TASKS) expect((await taskRequest(studio, task)).prompt).toContain(AUTHOR_WISH)
  const lengths = new Map<string, number>()
  for (const event of events.filter((each) => each.type === 'chunk')) {
    lengths.set(event.streamId, (lengths.get(event.streamId) ?? 0) + event.delta.length)
    expect(event.charCount).toBe(lengths.get(event.streamId))
  }
  expect([...lengths.values()]).toContain(DRAFT.length)
  expect(storedText(studio)).toBe(`<p>${REPAIRED}</p><p>修好的结尾。</p>`)
  expect(await editor(page).innerHTML()).toBe(storedText(studio))
  expect(studio.pageErrors).toEqual([])

  await studio.restart()
  const tasks = `${APP_STORE}.projectWorkspaces.p1.aiRuns.map((run) => run.task).sort()`
  const logged = await studio.page.evaluate<string[]>(tasks)
  // Whoever quits at once also ends the reading that follows a draft.
  expect(logged.filter((task) => task !== 'state-backfill')).toEqual(NOVEL_TASKS.toSorted())
})

test('an empty reply changes nothing, a draft keeps the old text as a version, and its findings reach the next', async () => {
  const studio = await openBook({ novelLength: 'short' }, '100')
  const { page, cloud } = studio
  cloud.queueReply('chapter-first-draft', '', '请提供本章的细纲。', '门开了。\n<System> 叮\n她回头。', DRAFT)
  const sword = { character_id: '林晚', changes: { inventory_delta: { added: ['青霜剑'] } } }
  cloud.queueReply(STATE_EXTRACTION, '不知所云', { json: { characters_updated: [sword] } })

  await startDraft(page)
  await progress(page).getByRole('alert').getByText('AI 初稿生成失败').waitFor()
  expect(storedText(studio)).toBe(OLD_TEXT)

  await button(page, '重试').click()
  await progress(page).getByRole('alert').getByText('AI 在反问，没有写入正文').waitFor()
  await button(progress(page), '仍然写入').waitFor()
  expect(storedText(studio)).toBe(OLD_TEXT)

  await button(page, '重试').click()
  await finish(page, '本次 AI 初稿流程已完成')
  expect(await editor(page).locator('p').allTextContents()).toEqual(['门开了。', '<System> 叮', '她回头。'])
  expect(studio.query('SELECT content FROM chapter_versions')).toEqual([{ content: OLD_TEXT }])
  const notice = page.getByText('本章正文已生成，但世界状态增量提取失败，角色状态和伏笔进度可能未同步。')
  await notice.waitFor()

  await startDraft(page)
  await finish(page, '本次 AI 初稿流程已完成')
  await notice.waitFor({ state: 'hidden' })
  await page.getByRole('treeitem', { name: '第2章' }).click()
  await startDraft(page, { checked: true })
  await finish(page, '本次 AI 初稿流程已完成')
  const { prompt } = await taskRequest(studio, 'chapter-first-draft', 5)
  const characterStates = prompt.split('### 角色当前状态')[1]?.split('\n\n')[0]
  expect(characterStates?.match(/林晚|青霜剑/g)).toEqual(['林晚', '青霜剑'])
  expect([prompt.includes('story-short-write'), prompt.includes('story-long-write')]).toEqual([true, false])
  expect(storedText(studio, 'c2')).toContain('【示例】')
})

test('a stop at any stage hangs up, and the chapter keeps what it had by then', async () => {
  const studio = await openBook({}, '100')
  const { page, cloud } = studio
  cloud.queueReply('chapter-first-draft', '写到一半的稿子。'.repeat(10), '第一稿写完。', '第二稿写完。')
  cloud.queueReply('chapter-audit', FAILED_AUDIT, FAILED_AUDIT)
  const kept = [OLD_TEXT, OLD_TEXT, '<p>第一稿写完。</p>', '<p>第二稿写完。</p>']

  for (const [index, taskType] of NOVEL_TASKS.entries()) {
    cloud.fault({ taskType, stall: 'body', afterChunks: 3 })
    await startDraft(page, { checked: true })
    const request = await taskRequest(studio, taskType)
    await button(page, '停止生成').click()
    await finish(page, '已停止或完成本次 AI 初稿生成。')
    expect(await request.ended).toEqual({ closedByClient: true })
    expect(storedText(studio)).toBe(kept[index])
    expect(await editor(page).getAttribute('contenteditable')).toBe('true')
    await page.reload()
    await editor(page).waitFor()
  }
  // The first was stopped, the second waited for its draft, and then that was there to be written anew.
  expect(cloud.requests.filter(({ taskType }) => taskType === 'chapter-memo')).toHaveLength(3)
  expect(studio.pageErrors).toEqual([])
})

test('an episode is written with the drama skill alone and shows its audit, and a range stops or fills the blank ones', async () => {
  const projectSkills = normalizeProjectSkills(
    ['short-drama-main', 'story-long-write'].map((id) => ({ id, scope: 'builtin', enabled: true })),
  )
  const studio = await openBook({ projectKind: 'short-drama', genre: '都市', projectSkills })
  const { page, cloud } = studio
  const issues = ['critical', 'warning', 'warning', 'warning', 'hint'].map((severity, n) => issue(severity, `第${n}句`))
  const dimensions = ['开场', '冲突', '台词', '可拍性', '情绪回报与兑现', '钩子', '第七项']
  const dimensionScores = dimensions.map((dimension, n) => ({ dimension, score: n + 3, comment: '' }))
  cloud.queueReply('short-drama-episode-draft', `${SCRIPT}\n【下集预告】周衡反扑。`)
  cloud.queueReply('short-drama-audit', { json: { audit: { pass: false, wordCount: 100, issues, dimensionScores } } })
  cloud.queueReply('short-drama-repair', SCRIPT.replace('我拒绝', '你休想'))

  await button(page, '生成剧本').click()
  await page.getByRole('textbox', { name: '目标字数' }).fill('2500')
  await page.getByRole('switch', { name: '质检' }).click()
  await button(page, '开始生成').click()
  await progress(page).getByText('质检建议：重点修改').waitFor()
  await progress(page).getByText('共 6 项：1 严重 / 3 建议 / 2 提示').waitFor()
  const axes = page.getByRole('img', { name: '维度评分雷达图' }).locator('text')
  expect(await axes.allTextContents()).toEqual(['开场', '冲突', '台词', '可拍性', '情绪回报与兑…', '钩子'])
  await finish(page, '本次 AI 单集剧本流程已完成')
  expect(storedText(studio)).toContain('你休想')

  const { prompt } = await taskRequest(studio, 'short-drama-episode-draft')
  expect(prompt).toMatch(/^你正在砚舟写作当前已实现的功能范围内工作。/)
  expect(prompt).toContain('目标字数：2500 字')
  expect(prompt).toContain('short-drama-main')
  expect(prompt).toContain('## 一集的骨架')
  expect(prompt).not.toMatch(/story-long-write|长篇网文写作/)
  expect((await taskRequest(studio, 'short-drama-audit')).prompt).not.toContain('周衡反扑')

  cloud.fault({ taskType: 'short-drama-episode-draft', stall: 'body', afterChunks: 3 })
  await startDraft(page, { range: true })
  const stopped = await taskRequest(studio, 'short-drama-episode-draft', 2)
  await button(page, '停止生成').click()
  await finish(page, '批量生成已停止，已完成 0/2 集')
  expect(await stopped.ended).toEqual({ closedByClient: true })

  await startDraft(page, { checked: true, range: true })
  await finish(page, '批量生成完成，已生成 2/2 集')
  for (const id of ['c2', 'c3']) expect(storedText(studio, id)).toContain('示例')
  expect(studio.pageErrors).toEqual([])
})
