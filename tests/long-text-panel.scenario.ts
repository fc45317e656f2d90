import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { LONG_TEXT_DATABASE_NAME } from '@shared/long-text-decomposition/vocabulary'
import { aChapter, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { normalizeWorkspacePayload } from '@shared/workspace/payload'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { button, chooseSetting, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { askLongText, jobAtRest, longTextProcessIds } from './harness/long-text'
import {
  chaptersOf,
  closeExtraction,
  closeTask,
  dock,
  extractAll,
  extractionDialog,
  openExtraction,
  openFromDock,
  pressInTask,
  taskShows,
} from './harness/long-text-pages'
import { choosePanel, openPanel } from './harness/workbench'

const READING = 'long-text-asset-reading'
const TITLE = '全部资产提取 · 雾港来信'
const MARKUP = '<img src=x onerror=alert(1)>'
const chapters = chaptersOf(['渡口的第一天。', '渡口的第二天。'])

const isReading = ({ taskType }: { taskType: string }) => taskType === READING
const modelRequests = ({ cloud }: Studio) => cloud.requestsTo(({ taskType }) => taskType.startsWith('long-text-'))

async function answer({ page }: Studio, question: string, name: string): Promise<void> {
  const box = page.locator('.n-dialog').filter({ hasText: question })
  await box.getByRole('button', { name, exact: true }).click()
  await box.waitFor({ state: 'hidden' })
}

async function startStalledJob(studio: Studio): Promise<void> {
  const asked = studio.cloud.requestsTo(isReading).length
  studio.cloud.fault({ taskType: READING, stall: 'body' })
  await extractAll(studio.page)
  await studio.cloud.waitForRequest(isReading, asked + 1)
}

test('an asset panel starts a job, tells how it stands, and lets it go on', async () => {
  const projects = [aProject(), aProject({ id: 'p2', title: '白纸' })]
  const workspaces = { p1: aWorkspace({ chapters }), p2: aWorkspace({ chapters: [aChapter({ id: 'blank' })] }) }
  const studio = await openStudio({ workspace: aPayload({}, { projects, workspaces }) })
  const { cloud, page } = studio
  const line = page.getByRole('region', { name: '道具提取' })

  await openPanel(studio, '白纸', '道具图谱')
  await openExtraction(page, '全文提取')
  await shown(page, '当前项目还没有已保存的正文。')
  expect(await button(page, '开始提取').isDisabled()).toBe(true)
  await closeExtraction(page, '取消')

  await openPanel(studio, '雾港来信', '道具图谱')
  cloud.fault({ taskType: READING, status: 402, body: { error: '余额不足' } })
  await extractAll(page)
  await closeTask(page)
  await line.getByText('需要处理').waitFor()
  await dock(page).getByText('1 项需要处理').waitFor()
  // A chapter that is written meanwhile is no change of the job's text.
  await page.evaluate(`${APP_STORE}.createChapter()`)
  await page.evaluate(`${APP_STORE}.updateChapter(${APP_STORE}.chapters.at(-1).id, { content: '<p>第三天。</p>' })`)
  await choosePanel(page, '道具图谱')
  await button(page, '继续任务').click()
  await taskShows(page, '道具 · 已入库')
  await closeTask(page)
  await line.waitFor({ state: 'hidden' })
  await dock(page).waitFor({ state: 'hidden' })
  expect(studio.query('SELECT name FROM prop_items')).toEqual([{ name: '示例道具' }])
  expect(studio.pageErrors).toEqual([])
})

test('the panel finds a job paused after its process died, and repeats a request of unknown fate only when asked', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const { page, cloud } = studio
  await openPanel(studio, '雾港来信', '角色图鉴')
  await startStalledJob(studio)
  process.kill(longTextProcessIds(studio)[0]!, 'SIGKILL')
  await taskShows(page, '已暂停')
  await pressInTask(page, '继续')
  await taskShows(page, '存在失败或请求状态不明的单元，请检查后重试失败项')
  const retry = page.getByRole('article').filter({ hasText: '请求结果待核实' }).getByRole('button', { name: '重试' })
  await retry.waitFor()
  await retry.click()
  await answer(studio, '重试待核实请求', '返回')
  expect(cloud.requestsTo(isReading)).toHaveLength(1)
  await pressInTask(page, '查看失败项')
  await pressInTask(page, '重试')
  await answer(studio, '重试待核实请求', '新建一次尝试')
  await taskShows(page, '道具 · 已入库')
  expect(cloud.requestsTo(isReading)).toHaveLength(2)
})

test('a job whose text has changed holds its kinds until it is cancelled; another team sees nothing of a job', async () => {
  const studio = await openStudio({ workspace: aPayload({ chapters }) })
  const { page } = studio
  await openPanel(studio, '雾港来信', '角色图鉴')
  await startStalledJob(studio)
  await closeTask(page)
  await button(page, `暂停 ${TITLE}`).click()
  await button(page, '继续任务').waitFor()
  await page.evaluate(`${APP_STORE}.ensureChapterBodyLoaded('c2')`)
  await page.evaluate(`${APP_STORE}.updateChapter('c2', { content: '<p>改过了。</p>' })`)
  const sent = modelRequests(studio).length
  await button(page, '查看任务').click()
  await pressInTask(page, '继续')
  await answer(studio, '任务开始之后，作品的正文改动过', '返回')
  await taskShows(page, '来源正文已变化，旧成果保留；请为当前版本新建拆解任务')
  await pressInTask(page, '继续')
  await answer(studio, '有 1 个请求在中断前', '只继续其他部分')
  await answer(studio, '任务开始之后，作品的正文改动过', '返回')
  expect(modelRequests(studio)).toHaveLength(sent)
  await closeTask(page)

  await openExtraction(page, '全文提取')
  await shown(page, '角色 · 已有任务占用')
  await closeExtraction(page, '打开任务')
  await pressInTask(page, '取消任务并释放占用')
  await answer(studio, '取消后不能再继续', '取消任务')
  await taskShows(page, '已取消')
  await closeTask(page)

  await startStalledJob(studio)
  await closeTask(page)
  await button(page, '返回我的作品').click()
  await button(page, '设置').click()
  await chooseSetting(page, '组织团队', '短剧组')
  await page.getByText(`“${TITLE}”已暂停：任务属于刚才的账号和团队`).waitFor()
  await dock(page).waitFor({ state: 'hidden' })
  expect(await modelRequests(studio).at(-1)?.ended).toEqual({ closedByClient: true })
})

test('the documents of a reference work are adopted after a new sign-in, once; a damaged database is told', async () => {
  const { referenceWorks } = normalizeWorkspacePayload({ referenceWorks: [{ id: 'night', title: '长夜' }] })
  const studio = await openStudio({
    workspace: aPayload({ chapters }, { referenceWorks }),
    prepare(folder) {
      const library = join(folder, 'data', 'reference-novels')
      mkdirSync(library)
      writeFileSync(join(library, 'night.txt'), '第一章 起\n灯灭了。\n第二章 承\n灯又亮了。')
    },
  })
  studio.cloud.queueReply('long-text-integration', MARKUP)
  const input = { projectId: 'p1', title: '拆解长夜', goals: ['full-book'], referenceWorkId: 'night' } as const
  const { id: jobId } = await askLongText(studio, { operation: 'start', input })
  expect((await jobAtRest(studio, { projectId: 'p1', jobId })).status).toBe('awaiting_review')
  await studio.call('logoutDuskmere', undefined)
  await studio.signIn()

  const countDocuments = () => studio.query('SELECT id FROM knowledge_documents').length
  async function adopt(): Promise<void> {
    const { page } = studio
    await openFromDock(page, '拆解长夜')
    await pressInTask(page, '查看拆书文档')
    await pressInTask(page, '采纳拆书文档')
    await taskShows(page, '已采纳 9 篇参考拆书文档。人物、场景和道具仍需各自审核。')
    await pressInTask(page, '查看失败输出／校验详情')
    await taskShows(page, MARKUP)
    await studio.quit()
    expect(countDocuments()).toBe(9)
  }
  await adopt()
  await studio.start()
  await adopt()

  writeFileSync(join(studio.userDataDir, 'data', LONG_TEXT_DATABASE_NAME), '损坏'.repeat(4096))
  await studio.start()
  await openPanel(studio, '雾港来信', '角色图鉴')
  await openExtraction(studio.page, '全文提取')
  await extractionDialog(studio.page).getByRole('alert').waitFor()
  expect(await button(studio.page, '开始提取').isDisabled()).toBe(true)
})
