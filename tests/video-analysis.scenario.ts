import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeTestVideo } from '@local-cloud/videos/testing'
import { startModelServer } from '@local-cloud/writing/testing'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { answerQuestion } from './harness/assets'
import { button, field, signInAtGate } from './harness/home'

const UPLOAD = '/api/desktop/video-analysis/direct-upload'
const PLOT_TASK = 'reference-plot-deconstruct'
const JOBS = '/api/desktop/video-analysis/jobs'

async function createArchive({ page }: Studio, name: string): Promise<void> {
  await button(page, '视频分析').click()
  await field(page, '档案名称').fill(name)
  await button(page, '创建档案').click()
  await page.getByText('还没有分析任务').waitFor()
}

const pick = (studio: Studio, paths: string[]) =>
  studio.chooseFiles(paths, () => button(studio.page, '选择视频').click())

const picked = ({ page }: Studio) => page.getByRole('list', { name: '待提交的视频' }).getByRole('listitem')
const jobRow = ({ page }: Studio, name: string) =>
  page.getByRole('list', { name: '分析任务' }).getByRole('listitem', { name, exact: true })

test('videos of episodes become plot material, once for each episode', async () => {
  const studio = await openStudio()
  const { page, cloud, filesDir } = studio
  const paths = ['第１２集.mp4', 'S01E05.mp4', '1080.mp4'].map((name) => join(filesDir, name))
  for (const path of paths) writeTestVideo(path, 1)
  const empty = join(filesDir, '空.mp4')
  await writeFile(empty, '')
  await createArchive(studio, '雾港')

  await pick(studio, [empty])
  await page.getByText('空.mp4 是空文件。').waitFor()
  await pick(studio, paths)
  cloud.fault({ path: UPLOAD, chunkDelayMs: 0 })
  cloud.fault({ path: UPLOAD, status: 413, body: '太大了' })
  await button(page, '上传并分析').click()
  await page.getByText('S01E05.mp4 上传到云端对象存储失败：HTTP 413 太大了').waitFor()
  expect(await picked(studio).count()).toBe(3)
  expect(cloud.requestsTo(JOBS).filter(({ body }) => body.files)).toEqual([])

  const letRun = cloud.videos.hold('running')
  await button(page, '上传并分析').click()
  await page.getByText('已提交 3 个视频分析任务，结果会在右侧接收区自动出现').waitFor()
  expect(await picked(studio).count()).toBe(0)
  await jobRow(studio, '第１２集.mp4').getByText('分析中').waitFor()
  letRun()
  for (const name of ['第１２集.mp4', 'S01E05.mp4', '1080.mp4']) {
    await jobRow(studio, name).getByText('【示例】').waitFor()
  }

  await pick(studio, paths)
  await button(page, '上传并分析').click()
  await page.getByText(/里已有 第１２集\.mp4、S01E05\.mp4、1080\.mp4的分析结果/).waitFor()
  await answerQuestion(page, '取消')
  expect(cloud.requestsTo(JOBS).filter(({ body }) => body.files)).toHaveLength(1)

  async function organize(): Promise<void> {
    await button(studio.page, '整理到拆书知识库').click()
    await studio.page.getByText('已将 2 集按集数写入《雾港》拆书库，并生成 2 个 AI 情节块。').waitFor()
    await studio.page.getByText(/未识别集数、未入库：1080\.mp4$/).waitFor()
    // It can be pressed again as soon as the run has ended.
    await button(studio.page, '整理到拆书知识库').click({ trial: true })
  }
  await organize()
  await studio.restart()
  await button(studio.page, '视频分析').click()
  await studio.page.getByRole('button', { name: /雾港/ }).click()
  await organize()
  // The library has the blocks, and their episodes are as they were.
  expect(cloud.requestsTo(({ taskType }) => taskType === PLOT_TASK)).toHaveLength(2)
  await studio.restart()
  const titles = studio.query<{ title: string }>('SELECT title FROM knowledge_documents ORDER BY title')
  expect(titles.map(({ title }) => title)).toEqual([
    '《雾港》｜十集情节｜第005集',
    '《雾港》｜十集情节｜第012集',
    '《雾港》｜逐集情节｜第005集',
    '《雾港》｜逐集情节｜第012集',
  ])
  expect(studio.query('SELECT title FROM reference_works')).toEqual([{ title: '雾港' }])
  expect(studio.pageErrors).toEqual([])
})

async function signInAsAnother(studio: Studio): Promise<void> {
  await studio.call('logoutDuskmere', undefined)
  await signInAtGate(studio.page, { username: '另一位作者', password: 'another-password' })
  await studio.page.getByText('再按一次登录就新建').waitFor()
  await button(studio.page, '登录').click()
  await studio.page.getByText('还没有视频分析档案').waitFor()
}

async function changeTeam(studio: Studio): Promise<void> {
  await studio.call('setDuskmereScope', { activeOrganizationId: 'org-local', activeTeamId: 'team-drama' })
}

test.each([
  ['account has begun, the next neither pays for nor sees', signInAsAnother],
  ['team pays for is not finished at the cost of another', changeTeam],
])('what one %s', async (_, changePayer) => {
  const studio = await openStudio()
  const { page, cloud, filesDir } = studio
  const paths = ['01.mp4', '11.mp4'].map((name) => join(filesDir, name))
  for (const path of paths) writeTestVideo(path, 1)
  await createArchive(studio, '雾港')
  await pick(studio, paths)
  await button(page, '上传并分析').click()
  for (const name of ['01.mp4', '11.mp4']) await jobRow(studio, name).getByText('【示例】').waitFor()
  const answer = cloud.fault({ taskType: PLOT_TASK, stall: 'answer' })
  await button(page, '整理到拆书知识库').click()
  const blocks = () => cloud.requestsTo(({ taskType }) => taskType === PLOT_TASK)
  await expect.poll(blocks).toHaveLength(1)

  await changePayer(studio)
  answer.release()
  await page.getByText('再次开始由现在的账号或团队付费。已生成的情节块都留着').waitFor()
  expect(blocks()).toHaveLength(1)
  expect(studio.pageErrors).toEqual([])
})

test('a model that sees is shown real pictures, and what is no video says so', async () => {
  const server = await startModelServer(() => ({ deltas: ['林晚连夜过江。'] }))
  const studio = await openStudio({ cloud: { videoUpstream: { url: server.url, model: 'eye' } } })
  const { page, filesDir } = studio
  const [video, text] = [join(filesDir, '01.mp4'), join(filesDir, '02.mp4')]
  writeTestVideo(video, 3)
  await writeFile(text, '只是文字')
  await createArchive(studio, '渡口')
  await pick(studio, [video, text])
  await button(page, '上传并分析').click()
  await jobRow(studio, '01.mp4').getByText('林晚连夜过江。').waitFor()
  await jobRow(studio, '02.mp4').getByText('失败', { exact: true }).waitFor()
  await jobRow(studio, '02.mp4')
    .getByText(/^ffmpeg 读不出这个视频/)
    .waitFor()
  expect(JSON.stringify(server.bodies)).toContain('data:image/jpeg;base64,')

  await button(page, '全部档案').click()
  await button(page, '删除档案').click()
  await button(page, '确认删除').click()
  await page.getByText('还没有视频分析档案').waitFor()
  await page.getByText('已删除档案「渡口」').waitFor()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  expect(studio.pageErrors).toEqual([])
})
