import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { deferred } from '@shared/async/waits'
import { aChapter, aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { answerQuestion } from './harness/assets'
import { chooseFromMore, manuscript, openChapter, storedBody } from './harness/chapter-studio'
import { desktopBox } from './harness/driver'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { waitFor } from './waits'

const PATH = '/api/desktop/humanize'
const LOGGED = "SELECT output_json ->> 'text' AS text FROM ai_runs WHERE task = 'chapter-humanize' ORDER BY rowid"
const textsOf = (studio: Studio) => studio.query<{ text: string }>(LOGGED).map(({ text }) => text)
const versionsOf = (studio: Studio) =>
  studio
    .query<{ text: string }>('SELECT humanized_content AS text FROM chapters ORDER BY sort_order')
    .map(({ text }) => text)

async function chooseFromMenu({ page }: Studio, entry: string): Promise<void> {
  await page.locator('main header').getByRole('button', { name: '去 AI' }).click()
  await page.locator('.n-dropdown-option').getByText(entry).click()
}

async function startBatch(studio: Studio, lanes: number, { again = false } = {}): Promise<void> {
  await chooseFromMenu(studio, '批量去 AI')
  const dialog = studio.page.getByRole('dialog', { name: '批量去 AI' })
  for (const choice of ['全部', String(lanes)]) await dialog.getByText(choice, { exact: true }).click()
  if (again) await dialog.getByText('不重做已有去 AI 版本、正文也没再改过的').click()
  await button(studio.page, '开始处理').click()
}

test('a selection becomes a de-AI version beside the text, which is reopened and exported', async () => {
  const body = '<p>雨停了。</p><p>她不禁露出一丝苦笑。</p><p>船开了。</p>'
  const studio = await openStudio({ workspace: aPayload({ chapters: [aChapter({ content: body })] }) })
  const { page, cloud } = studio
  await openChapter(studio, 'c1')
  const sentence = manuscript(studio).getByText('她不禁')
  await sentence.click({ clickCount: 3 })
  cloud.fault({ path: PATH, status: 402, body: { error: { code: 'QUOTA', message: '额度不足' } } })
  await page.getByRole('toolbar').getByText('去 AI').click()
  await shown(page, '额度不足（HTTP 402 · QUOTA）')

  await sentence.click({ button: 'right', position: { x: 60, y: 16 } })
  await page.getByRole('menuitem', { name: '去 AI' }).click()
  await page.getByRole('dialog').locator('ins', { hasText: '【示例】' }).waitFor()
  await page.getByText('编辑结果').click()
  await field(page, '去 AI 版正文').fill('她笑不出来。')
  await button(page, '保存为去 AI 版本').click()
  await shown(page, '已保存为去 AI 版本，原文保持不变')
  await page.keyboard.press('Escape')
  expect(storedBody(studio, 'c1')).toBe(body)

  await chooseFromMenu(studio, '查看去 AI 版本')
  await page.getByText('编辑结果').click()
  expect(await field(page, '去 AI 版正文').inputValue()).toBe('雨停了。\n她笑不出来。\n船开了。')
  await field(page, '去 AI 版正文').fill('雨停了。\n她没有笑。\n船开了。')
  const elsewhere = { humanizedContent: '别处改写的', content: `${body}<p>队友写的。</p>` }
  await page.evaluate(`${APP_STORE}.updateChapter('c1', ${JSON.stringify(elsewhere)})`)
  await button(page, '保存修改').click()
  await button(page, '替换').click()
  await button(page, '仍然保存').click()
  await shown(page, '去 AI 版人工修改已保存')
  const kept = () => studio.query("SELECT title, content FROM chapter_versions WHERE content LIKE '%别处改写的%'")
  await waitFor(() => expect(kept()).toEqual([{ title: '第1章：开篇（去 AI 版）', content: '<p>别处改写的</p>' }]))
  await page.keyboard.press('Escape')

  cloud.fault({ path: PATH, stall: 'headers' })
  await sentence.click({ clickCount: 3 })
  await page.getByRole('toolbar').getByText('去 AI').click()
  const stopped = await cloud.waitForRequest(PATH, 3)
  // A stray key must not end what is paid for.
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').getByRole('button', { name: '停止' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  expect(await stopped.ended).toEqual({ closedByClient: true })
  expect(textsOf(studio)).toEqual(['她不禁露出一丝苦笑。【示例】'])

  const file = join(studio.filesDir, 'book.txt')
  await chooseFromMore(studio, '全本导出')
  await page.getByText('导出去 AI 版').click()
  await studio.choosePath(file)
  await page.getByText('全本去AI版已导出').waitFor()
  expect(await readFile(file, 'utf8')).toContain('\u3000\u3000雨停了。\n\u3000\u3000她没有笑。\n\u3000\u3000船开了。')

  // What the author writes afterwards is no change of the version's, and goes out unless he says otherwise.
  await page.evaluate(`${APP_STORE}.updateChapter('c1', { content: '<p>重写的一章。</p>' })`)
  await chooseFromMenu(studio, '查看去 AI 版本')
  await shown(page, '正文后来改过，这一版来自改之前的正文')
  await page.getByRole('dialog').locator('del', { hasText: '不禁露出一丝苦' }).waitFor()
  await page.keyboard.press('Escape')
  for (const [choice, text] of [
    ['现在的正文', '重写的一章。'],
    ['较早的去 AI 版', '她没有笑。'],
  ] as const) {
    await chooseFromMore(studio, '全本导出')
    await page.getByText('第1章的去 AI 版早于现在的正文').waitFor()
    await page.getByText(choice, { exact: true }).click()
    await page.getByText('导出去 AI 版', { exact: true }).click()
    const path = join(studio.filesDir, `${choice}.txt`)
    await studio.choosePath(path)
    await page.getByRole('dialog', { name: '全本导出' }).waitFor({ state: 'hidden' })
    expect(await readFile(path, 'utf8')).toContain(text)
  }
  expect(studio.pageErrors).toEqual([])
})

test('an earlier de-AI version that comes back is told from one of the present text', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters: [aChapter({ content: '<p>他走了。</p>' })] }) })
  const { page } = studio
  await openChapter(studio, 'c1')
  await startBatch(studio, 1)
  await expect.poll(() => versionsOf(studio)).toEqual(['他走了。【示例】'])
  await page.evaluate(`${APP_STORE}.updateChapterContent('<p>他留下了。</p>')`)
  await expect.poll(() => storedBody(studio, 'c1')).toBe('<p>他留下了。</p>')
  await startBatch(studio, 1)
  await expect.poll(() => versionsOf(studio)).toEqual(['他留下了。【示例】'])
  for (const name of ['历史版本', '恢复此版本', '确认恢复']) await button(page, name).click()
  await expect.poll(() => versionsOf(studio)).toEqual([expect.stringContaining('他走了。')])
  await page.keyboard.press('Escape')
  await chooseFromMore(studio, '全本导出')
  await page.getByText('第1章的去 AI 版早于现在的正文').waitFor()
})

test('a batch skips and refuses what it must, and what it has counted is stored', async () => {
  const texts = Array.from({ length: 12 }, (_, index) => ({ 3: '', 7: '长'.repeat(10_001) })[index] ?? `台词${index}`)
  const chapters = texts.map((text, index) =>
    aChapter({ id: `c${index}`, title: `第${index + 1}集`, content: `<p>${text}</p>` }),
  )
  const workspace = aPayload({ chapters }, { projects: [aProject({ projectKind: 'short-drama' })] })
  const studio = await openStudio({ workspace })
  const { page, cloud } = studio
  await openChapter(studio, 'c0')
  await startBatch(studio, 5)
  await shown(page, '批量去 AI 已完成 12/12 集（成功 10，失败 1，跳过 1）')
  expect(cloud.requestsTo(PATH).map(({ body }) => body.type)).toEqual(Array(10).fill('script'))
  expect(versionsOf(studio)).toEqual(texts.map((text) => (text.startsWith('台词') ? `${text}【示例】` : '')))
  await button(page, '查看原因').click()
  await shown(page, '正文超过 10000 字单次上限，未截断也未调用接口')

  // What the author corrects meanwhile stays, and is not paid for when its turn comes.
  const corrected = deferred<void>()
  cloud.fault({ path: PATH, stall: 'headers', until: corrected.promise })
  await startBatch(studio, 1, { again: true })
  await shown(page, '正在处理 0/12 集（成功 0，失败 0，跳过 0）')
  await cloud.waitForRequest(({ path }) => path === PATH, 11)
  for (const id of ['c0', 'c1'])
    await page.evaluate(`${APP_STORE}.updateChapter('${id}', { humanizedContent: '我改过的' })`)
  corrected.resolve()
  await shown(page, '批量去 AI 已完成 12/12 集（成功 8，失败 3，跳过 1）')
  expect(versionsOf(studio).slice(0, 3)).toEqual(['我改过的', '我改过的', '台词2【示例】'])
  expect(cloud.requestsTo(PATH)).toHaveLength(19)
  // The one that was paid for before can still be read.
  await waitFor(() => expect(textsOf(studio)).toEqual(['台词0【示例】']))

  cloud.fault({ path: PATH, status: 200, body: '第二遍', times: 2 })
  cloud.fault({ path: PATH, stall: 'headers' })
  await startBatch(studio, 1, { again: true })
  await shown(page, '正在处理 2/12 集（成功 2，失败 0，跳过 0）')
  const awaited = '“去 AI”正在进行，还没有收到结果。'
  await page.getByRole('treeitem', { level: 2 }).nth(2).click({ button: 'right' })
  await page.locator('.n-dropdown-option').getByText('删除分集').click()
  await page.getByRole('dialog', { name: '确认删除分集' }).getByText(awaited).waitFor()
  await answerQuestion(page, '取消')
  await studio.closeWindow()
  await desktopBox(page).getByText(awaited).waitFor()
  await studio.pressInBox('返回')
  await studio.killHost()
  expect(versionsOf(studio).slice(0, 3)).toEqual(['第二遍', '第二遍', '台词2【示例】'])
})

test('a batch orders what it announces: new names cost nothing, and a chapter that has grown is left out of no export', async () => {
  const text = (at: number, name: string) => `${name}数到第${at}号桩，潮水漫过了脚背。`
  const chapters = Array.from({ length: 12 }, (_, at) =>
    aChapter({
      ...{ id: `c${at}`, title: `第${at + 1}章`, content: `<p>${text(at, '林晚')}</p>` },
      humanizedContent: `<p>第${at}号桩。林晚停了。</p>`,
    }),
  )
  const characters = [aCharacter({ id: 'x', name: '苏晚', formerNames: ['林晚'] })]
  const studio = await openStudio({ workspace: aPayload({ chapters, characters }) })
  const { page, cloud } = studio
  await openChapter(studio, 'c0')
  const write = (id: string, content: string) =>
    page.evaluate(`${APP_STORE}.updateChapter('${id}', { content: ${JSON.stringify(`<p>${content}</p>`)} })`)
  for (let at = 0; at < 7; at++) await write(`c${at}`, text(at, '苏晚'))
  await write('c7', `${text(7, '林晚')}${text(8, '林晚')}`)

  await chooseFromMore(studio, '全本导出')
  await page.getByText('第8章的去 AI 版早于现在的正文').waitFor()
  await page.getByText('第8章的去 AI 版里没有后来写的内容，这些仍用现在的正文。').waitFor()
  await page.getByText('较早的去 AI 版', { exact: true }).click()
  await page.getByText('导出去 AI 版', { exact: true }).click()
  const path = join(studio.filesDir, 'book.txt')
  await studio.choosePath(path)
  await page.getByRole('dialog', { name: '全本导出' }).waitFor({ state: 'hidden' })
  const book = await readFile(path, 'utf8')
  for (const part of ['第6号桩。苏晚停了。', '第8号桩，潮水漫过了脚背。', '第11号桩。林晚停了。'])
    expect(book).toContain(part)

  await chooseFromMenu(studio, '批量去 AI')
  const dialog = page.getByRole('dialog', { name: '批量去 AI' })
  await dialog.getByText('全部', { exact: true }).click()
  await dialog.getByText('共 1 章：“第8章”，约 1 次 AI 调用').waitFor()
  await button(page, '开始处理').click()
  await shown(page, '批量去 AI 已完成 1/1 章（成功 1，失败 0，跳过 0）')
  expect(cloud.requestsTo(PATH)).toHaveLength(1)
  expect(studio.pageErrors).toEqual([])
})
