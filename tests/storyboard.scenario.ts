import type { QueuedReply } from '@local-cloud/writing/replies'
import { deferred } from '@shared/async/waits'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { clickChapter, openChapter, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { waitFor } from './waits'

const TASK = 'short-drama-script-split'
const SCRIPT = [
  '第1场 旧码头 夜 外',
  '△ 雨停了，林晚提着灯走向船边。',
  '林晚：你来了。',
  '周屿：我说过会来。',
  '△ 林晚把怀表放在船舷上。',
  '林晚：那就把话说清楚。',
]
const content = SCRIPT.map((line) => `<p>${line}</p>`).join('')

interface StoredDocument {
  chapter_id: string
  title: string
  content: string
}

const requests = ({ cloud }: Studio) => cloud.requestsTo(({ taskType }) => taskType === TASK)
const stored = (studio: Studio) =>
  studio.query<StoredDocument>('SELECT chapter_id, title, content FROM chapter_parallel_documents ORDER BY rowid')
const textOf = (document: StoredDocument) => getScriptSplitTextFromEditorContent(document.content)
const two = (number: number) => String(number).padStart(2, '0')
const isUnfinished = ({ content }: StoredDocument) => isIncompleteScriptSplitDocument(content)

function openDrama(...ids: string[]): Promise<Studio> {
  const chapters = ids.map((id, index) => aChapter({ id, title: `第${index + 1}集：重逢`, content }))
  const projects = [aProject({ projectKind: 'short-drama' })]
  const characters = [
    { id: 'lin', name: '林晚' },
    { id: 'zhou', name: '周屿' },
  ]
  return openStudio({ workspace: aPayload({ chapters, characters }, { projects }) })
}

async function openConfig({ page }: Studio): Promise<void> {
  await button(page, '拆分剧本').click()
  await page.getByRole('dialog').waitFor()
}

async function start({ page }: Studio): Promise<void> {
  await button(page, '开始拆分').click()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
}

async function openDocument({ page }: Studio, name: string): Promise<void> {
  await page.getByRole('treeitem', { name }).first().click()
  await page.locator('.manuscript h2').first().waitFor()
}

test('with the defaults an episode becomes a checked storyboard, and text that was paid for survives', async () => {
  const studio = await openDrama('c1')
  const { page, cloud } = studio
  const regenerate = async (...replies: QueuedReply[]) => {
    cloud.queueReply(TASK, ...replies)
    await openConfig(studio)
    await start(studio)
  }
  await openChapter(studio, 'c1')
  const { promise: until, resolve: goOn } = deferred()
  await regenerate({ stall: 'body', afterChunks: 5, until })
  await shown(page, '自动分镜 · 30秒 · 默认线路（示例）生成中')
  goOn()
  await shown(page, '分镜已生成，正在后台轻量软校验（可直接查看或编辑）')
  const checked = page.getByText(/^软校验完成，保留\d+条复核提示。$/)
  await checked.waitFor()
  const [text = ''] = stored(studio).map(textOf)
  expect(text.match(/^## 视频编号/gm)).toHaveLength(4)
  expect(text.match(/^### 镜头/gm)).toHaveLength(40)
  expect(text).toContain('示例')

  for (const [skill, document] of [
    ['精细分镜', '精细分镜稿'],
    ['工业镜头表', '工业镜头表'],
    ['氛围分镜', '拆分稿'],
  ] as const) {
    await openConfig(studio)
    await page.getByText('其他拆分稿', { exact: true }).click()
    await page.getByRole('dialog').getByText(skill, { exact: true }).click()
    await start(studio)
    await shown(page, `${document}已生成（自动完成 2 批）`)
  }
  expect(stored(studio).filter(isUnfinished)).toEqual([])

  const before = requests(studio).length
  await regenerate({ text: '画'.repeat(1300), breakOffAfter: 1200 })
  await page.getByText(/；已收到的 1200 字已保存到“.* · 未完成”，本次不自动重新计费生成。$/).waitFor()
  expect(requests(studio)).toHaveLength(before + 1)
  await shown(page, '本机检查点')
  await regenerate('', '')
  await shown(page, 'Skill 执行失败（同一线路已重试一次）：Skill 执行返回正文为空')
  expect(stored(studio).filter(isUnfinished)).toHaveLength(1)

  // The message of the first check would pass for that of the next one, which takes its place.
  await checked.waitFor({ state: 'hidden' })
  await regenerate()
  await page.getByText('本机检查点').waitFor({ state: 'hidden' })
  await checked.waitFor()
  expect(stored(studio)).toHaveLength(4)
  await studio.restart()
  await openChapter(studio, 'c1')
  await openDocument(studio, '自动分镜')
  await studio.page.getByText('软校验').first().waitFor()
  expect(await studio.page.getByText('已过期').count()).toBe(0)

  const shots = Array.from({ length: 14 }, (_, shot) => {
    const time = `${shot * 3}–${shot * 3 + 3}秒`
    return `### 镜头${two(shot + 1)}（${time}｜近景）\n\n- ${time}｜林晚看向门口`
  })
  cloud.queueReply(TASK, ['## 视频编号 01', ...shots].join('\n\n'))
  await openConfig(studio)
  await studio.page.getByText('45 秒', { exact: true }).click()
  await start(studio)
  await studio.page.getByText('自动分镜视频01镜数须为15–15镜且编号连续').waitFor()
  expect(studio.pageErrors).toEqual([])
})

const segments = [{ modules: ['action-montage'] }, { modules: ['flashback'] }, { modules: ['mind-read'] }]
const plan = { segments: segments.map((segment, index) => ({ video: index + 1, ...segment })) }
const planText = `## 导演规划\n\n<!-- VQ_STORYBOARD_PLAN_JSON ${JSON.stringify(plan)} -->`

test('a focused storyboard gets per batch what it needs, and its edited text outlasts a canceled second run', async () => {
  const studio = await openDrama('c1')
  const { page, cloud } = studio
  await openChapter(studio, 'c1')
  await openConfig(studio)
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('片段数量').fill('3')
  for (const module of ['动作蒙太奇', '回忆闪回', '读心与心声']) {
    await dialog.getByLabel('搜索模块').fill(module)
    await dialog.getByRole('checkbox', { name: module }).click()
  }
  await dialog.getByRole('switch', { name: '先规划，再分批细写' }).click()
  cloud.queueReply(TASK, '只有规划', planText)
  await start(studio)
  await shown(page, '聚焦规划完成，将按模块相似度自动生成 2 批。')
  await shown(page, '分镜已生成，正在后台轻量软校验（可直接查看或编辑）')
  const [, again, first, second] = requests(studio).map(({ prompt }) => prompt)
  expect(again).toContain('阶段1规划缺少逐段模块路由清单')
  const [montage, flashback, mindRead] = ['每拍只看一个接触点', '借同一个动作或物件进去', '心声响起时说话人闭着嘴']
  expect([montage, flashback, mindRead].map((lesson) => first?.includes(lesson!))).toEqual([true, false, false])
  expect([montage, flashback, mindRead].map((lesson) => second?.includes(lesson!))).toEqual([false, true, true])
  const [text = ''] = stored(studio).map(textOf)
  expect(text.match(/^## 自检/gm)).toHaveLength(1)
  expect(text).not.toMatch(/拆分生成中|VQ_STORYBOARD_PLAN_JSON/)

  await page.getByText(/^软校验完成，保留\d+条复核提示。$/).waitFor()
  await openDocument(studio, '自动分镜')
  await typeAtEnd(studio, '亲手补的一句')
  await untilSaved(studio)
  const edited = stored(studio)
  cloud.queueReply(TASK, planText, {}, { stall: 'body', afterChunks: 20 })
  await openConfig(studio)
  await start(studio)
  await page
    .getByText(/第 2\/2 批/)
    .first()
    .waitFor()
  await page.getByRole('button', { name: /^停止 拆分剧本/ }).click()
  await page
    .getByText(/剧本拆分已取消/)
    .first()
    .waitFor()
  expect(stored(studio)[0]).toEqual(edited[0])
})

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => two(from + index))
const units = (from: number, to: number) =>
  range(from, to)
    .map((unit) => `## B${unit} — 段落\n\n林晚看向门口。`)
    .join('\n\n')
const marker = (status: string) => `\n\n<!-- VQ_FINE_STORYBOARD status=${status} -->`
const index = ['## 完整 B 段索引', '', ...range(1, 12).map((unit) => `- B${unit}：段落`)].join('\n')
const firstBatch = `${index}\n\n${units(1, 4)}${marker('continue next=B05 total=12')}`
const laterBatches = [`${units(5, 8)}${marker('continue next=B09 total=12')}`, `${units(9, 12)}${marker('complete')}`]

test('a fine storyboard that a crash cut off goes on from its checkpoint, also where a word of the script was corrected since', async () => {
  const studio = await openDrama('c1', 'c2')
  const { cloud } = studio
  async function startFine() {
    await openConfig(studio)
    await studio.page.getByText('其他拆分稿', { exact: true }).click()
    await studio.page.getByRole('dialog').getByText('精细分镜', { exact: true }).click()
    await start(studio)
  }
  cloud.queueReply(TASK, firstBatch, ...laterBatches)
  await openChapter(studio, 'c1')
  await startFine()
  await shown(studio.page, '精细分镜稿已生成（自动完成 3 批）')
  expect(requests(studio)).toHaveLength(3)

  cloud.queueReply(TASK, firstBatch, { text: laterBatches[0], stall: 'body', afterChunks: 4 })
  await clickChapter(studio, '第2集：重逢')
  await startFine()
  await waitFor(() => expect(stored(studio).filter(isUnfinished).map(textOf)[1]).toContain('## B05'))
  await studio.killHost()
  await studio.start()
  await openChapter(studio, 'c2')
  const [checkpoint, copy] = stored(studio).filter(isUnfinished).map(textOf)
  expect(checkpoint?.match(/^## B\d+/gm)).toEqual(['## B01', '## B02', '## B03', '## B04'])
  expect(copy).toContain('## B05')

  await typeAtEnd(studio, '船来了。')
  await untilSaved(studio)
  cloud.queueReply(TASK, ...laterBatches)
  await field(studio.page, '给创作助理的消息').fill('继续精细分镜')
  await studio.page.keyboard.press('Enter')
  await studio.page.getByText(/剧本后来改过的地方，已写好的段落不会跟着改。$/).waitFor()
  await button(studio.page, '接着生成').click()
  await studio.page.getByText(/^已从精细分镜检查点继续，B05 及后续段落/).waitFor()
  await waitFor(() => expect(stored(studio).filter(isUnfinished)).toEqual([]))
  expect(requests(studio).at(-2)?.prompt).toContain('从 B05 开始')
  const documents = stored(studio)
  expect(documents.map(({ chapter_id }) => chapter_id)).toEqual(['c1', 'c2'])
  expect(documents.filter(isUnfinished)).toEqual([])
})
