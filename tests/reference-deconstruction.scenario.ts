import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { deferred } from '@shared/async/waits'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button, passGenre, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { closeTask, pressInTask, taskShows } from './harness/long-text-pages'
import { waitFor } from './waits'

const PLOT = 'reference-plot-deconstruct'
const FINGERPRINT = 'style-fingerprint-extract'
const chapters = Array.from({ length: 23 }, (_, at) => `第${at + 1}章 夜航\n灯船第${at + 1}次靠岸。`)
const node = (text: string) => ({ json: { nodeText: text } })

interface Document {
  id: string
  title: string
}
const documents = (studio: Studio) =>
  new Map(studio.query<Document>('SELECT id, title FROM knowledge_documents').map(({ id, title }) => [title, id]))

/** A book of the library, imported and not yet taken apart. */
async function openWithBook(text: string): Promise<Studio> {
  const metadata = { importedOnly: true, sourceForm: 'prose', workKind: 'novel-long' }
  const referenceWorks = normalizeReferenceWorks([{ id: 'reference-1', title: '灯船', fileName: '灯船.txt', metadata }])
  const studio = await openStudio({
    workspace: { ...aPayload({ chapters: [aChapter({ content: '' })] }), referenceWorks },
    prepare(userDataDir) {
      const folder = join(userDataDir, 'data', 'reference-novels')
      mkdirSync(folder, { recursive: true })
      writeFileSync(join(folder, 'reference-1.txt'), text)
    },
  })
  await openLibrary(studio)
  return studio
}

const openLibrary = ({ page }: Studio) => button(page, '拆书知识库').click()

test('the plot of a book is taken apart node by node, through a crash and with the page left', async () => {
  const studio = await openWithBook(`《灯船》\n佚名\n\n${chapters.join('\n')}`)
  const { cloud } = studio
  const asked = (count: number) => cloud.waitForRequest(({ taskType }) => taskType === PLOT, count)
  cloud.queueReply(PLOT, ...['甲', '乙', '丙', '丁', '戊'].map(node), { stall: 'headers' })
  await button(studio.page, '拆情节').click()
  await studio.page.getByText('共计费 26 次 AI 调用').waitFor()
  await button(studio.page, '开始拆解').click()
  const first = await asked(1)
  expect(first.prompt).toContain('节点范围：第001章\n')
  expect(first.prompt).toContain('《灯船》\n佚名\n第1章：夜航\n灯船第1次靠岸。')
  await asked(6)
  await waitFor(() => expect(documents(studio).size).toBe(5))
  await studio.killHost()

  await studio.start()
  const before = documents(studio)
  expect([...before.keys()].sort()).toEqual([1, 2, 3, 4, 5].map((n) => `《灯船》｜逐章情节｜第00${n}章`))
  const { page } = studio
  const rest = deferred()
  cloud.queueReply(PLOT, { ...node('灯船靠岸。'), stall: 'answer', until: rest.promise })
  await openLibrary(studio)
  await button(page, '拆情节').click()
  expect((await asked(7)).prompt).toContain('节点范围：第006章\n')
  await button(page, '返回项目中心').click()
  await openLibrary(studio)
  await page.getByLabel('拆书任务').getByText('拆情节《灯船》').waitFor()
  await button(page, '拆情节').click()
  await shown(page, '《灯船》拆情节正在进行中。')
  rest.resolve()
  await shown(page, '已完成拆情节，生成/更新 28 个情节文档。')
  expect(cloud.requestsTo(({ taskType }) => taskType === PLOT)).toHaveLength(6 + 21)
  await waitFor(() => expect(documents(studio).size).toBe(28))
  expect(Object.fromEntries(documents(studio))).toMatchObject(Object.fromEntries(before))
  expect(studio.pageErrors).toEqual([])
})

test('a fingerprint makes a book a main style, and its whole deconstruction opens without a project', async () => {
  const studio = await openWithBook(chapters.slice(0, 2).join('\n'))
  const { page, cloud } = studio
  const mainStyle = page.getByRole('button', { name: /^灯船/ })

  async function openWizard(): Promise<void> {
    await button(page, '返回项目中心').click()
    await button(page, '新建作品').click()
    await page.getByRole('textbox', { name: '作品名称' }).fill('新书')
    await passGenre(page)
    await mainStyle.waitFor()
  }
  async function leaveWizard(): Promise<void> {
    await page.evaluate(`${APP_STORE}.backToProjects()`)
    await openLibrary(studio)
  }

  await openWizard()
  expect(await mainStyle.getAttribute('aria-disabled')).toBe('true')
  await leaveWizard()
  cloud.queueReply(FINGERPRINT, '文风很好。')
  await button(page, '提取风格指纹').click()
  await shown(page, 'AI 已返回结果，但没有写入风格指纹知识文档。请切换到支持工具调用的模型后重试。')
  await button(page, '提取风格指纹').click()
  await shown(page, '已完成风格指纹提取，生成/更新 1 篇知识文档。')
  await openWizard()
  expect(await mainStyle.getAttribute('aria-disabled')).toBe('false')
  await leaveWizard()

  await page.evaluate(`${APP_STORE}.selectProject('p1')`)
  await button(page, '完整拆书').click()
  await taskShows(page, '等待审核')
  await closeTask(page)
  await page.evaluate(`${APP_STORE}.selectProject('')`)
  await button(page, '完整拆书').click()
  await pressInTask(page, '查看拆书文档')
  await pressInTask(page, '采纳拆书文档')
  await page.getByText(/^已采纳 \d+ 篇参考拆书文档/).waitFor()
  await closeTask(page)
  await page
    .getByText(/《灯船》.*总纲/)
    .first()
    .waitFor()

  const adopted = () =>
    studio.query("SELECT id FROM knowledge_documents WHERE metadata_json ->> '$.longTextJobId' <> ''").length
  await waitFor(() => expect(adopted()).toBeGreaterThan(0))
  const count = adopted()
  await shown(page, '完整拆书：已采纳')
  await button(page, '重新完整拆书').click()
  await taskShows(page, '等待审核')
  await pressInTask(page, '查看拆书文档')
  await pressInTask(page, '采纳拆书文档')
  await button(page, '删除之前的').click()
  await waitFor(() => expect(adopted()).toBe(count))
  await closeTask(page)

  await page.evaluate(`${APP_STORE}.openProject('p1'), ${APP_STORE}.openChapterStudio('c1')`)
  await button(page, '生成初稿').click()
  await page.locator('.n-form-item', { hasText: '主文风' }).locator('.n-select').click()
  await page.locator('.n-select-menu:visible').getByText('灯船').click()
  await button(page, '开始生成').click()
  const { prompt } = await cloud.waitForRequest(({ taskType }) => taskType === 'chapter-first-draft')
  expect(prompt).toContain('《灯船》｜风格指纹：语言与视角】\n句长：【示例】平时一句 12 到 20 字')
  expect(studio.pageErrors).toEqual([])
})
