import { execFileSync } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { PlanAOutboxEntry } from '@main/external-jobs/outbox-entry'
import { makeMedia } from '@main/external-jobs/testing'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { chooseFiles } from './harness/driver'
import { button, chooseSetting, shown, signInAtGate } from './harness/home'
import { openStudio } from './harness/index'
import { TEST_ACCOUNT } from './harness/studio'
import { openTeam } from './harness/team'

const JOBS = '/api/vq-web/canvas/external-jobs'
const UPLOAD = '/api/vq-web/assets/upload'

async function openEpisodeCanvas(page: Page): Promise<Page> {
  await button(page, '新建作品').click()
  await page.getByRole('textbox', { name: '作品名称' }).fill('渡口')
  await page.getByRole('radio', { name: '微短剧剧本' }).check()
  for (let step = 1; step < 4; step++) await button(page, '下一步').click()
  await page.getByRole('radio', { name: '空白项目' }).check()
  await button(page, '创建项目').click()
  await button(page, '继续创作').click()
  const opened = page.context().waitForEvent('page')
  await button(page, '本集制作').click()
  return opened
}

/** Takes the place of the files that the tool was given before. */
async function run(canvas: Page, tool: string, ...paths: string[]): Promise<void> {
  await chooseSetting(canvas, '工具', tool)
  const given = canvas.getByRole('button', { name: /^移除/ })
  while (await given.count()) await given.first().click()
  for (const path of paths) {
    await chooseFiles(canvas, [path], () => canvas.getByRole('button', { name: /^选择/ }).click())
    await button(canvas, `移除${basename(path)}`).waitFor()
  }
  await button(canvas, '运行').click()
}

/** Large enough to keep ffmpeg at work until it is stopped. */
function makeLongClip(path: string): string {
  const source = ['-f', 'lavfi', '-i', 'testsrc=size=1280x720:rate=10:duration=60']
  execFileSync('ffmpeg', ['-v', 'error', ...source, '-c:v', 'libx264', '-preset', 'ultrafast', path])
  return path
}

test('the canvas of the web edition has clips made on this machine, and each reaches the cloud once', async () => {
  const { cloud } = await openTeam()
  const studio = await openStudio({
    ...{ cloud: { shared: true, url: cloud.url }, signIn: false },
    env: { PLOTVANE_WEB_ORIGIN: cloud.url },
  })
  const folderOf = (name: string) => readdir(join(studio.userDataDir, 'data', 'plan-a-sidecar', name))
  const jobRequests = (action: string) =>
    cloud.requestsTo(({ path, body }) => path === JOBS && body.action === action).map(({ body }) => body)
  async function outbox(): Promise<PlanAOutboxEntry[]> {
    const file = `desktop_upload_outbox.loopback-${new URL(cloud.url).port}.json`
    return JSON.parse(await readFile(join(studio.userDataDir, file), 'utf8')).entries
  }
  const [clip = '', sound = '', picture = ''] = makeMedia(studio.filesDir, 'clip.mp4', 'sound.mp3', 'picture.png')
  const longClip = makeLongClip(join(studio.filesDir, 'long.mp4'))

  await signInAtGate(studio.page, TEST_ACCOUNT)
  const canvas = await openEpisodeCanvas(studio.page)
  const result = canvas.getByRole('figure', { name: '结果' })
  await run(canvas, '换声音', clip, sound)
  await result.waitFor()
  for (const tool of ['绿幕抠像', '取出声音']) {
    await run(canvas, tool, clip)
    await result.waitFor()
  }
  expect((await outbox()).map(({ state, mimeType }) => [state, mimeType])).toEqual([
    ['committed', 'video/mp4'],
    ['committed', 'video/webm'],
    ['committed', 'audio/mpeg'],
  ])
  await run(canvas, '倒放', picture)
  await shown(canvas, '任务失败')
  expect([await folderOf('inputs'), await folderOf('outputs')]).toEqual([[], []])

  // The lease outlives one refused renewal, but not another machine that takes the job.
  cloud.externalJobs!.leaseMs = 3000
  await run(canvas, '补帧', longClip)
  await expect.poll(() => folderOf('outputs')).toHaveLength(1)
  cloud.fault({ path: JOBS, status: 500 })
  await shown(canvas, '正在运行，已与云端确认')
  cloud.externalJobs!.supersede()
  await shown(canvas, '任务已被别处接手，本机已停止')
  await expect.poll(() => folderOf('outputs')).toEqual([])

  await chooseSetting(canvas, '工具', '取出声音')
  const uploads = cloud.requestsTo(UPLOAD).length
  cloud.fault({ path: UPLOAD, status: 503 })
  await button(canvas, '运行').click()
  await shown(canvas, '结果没有交到云端，稍后会自动重试')
  const commits = jobRequests('commit').length
  await studio.killHost()
  await studio.start()
  await expect.poll(async () => (await outbox()).at(-1)?.state, { timeout: 20_000 }).toBe('committed')
  expect(cloud.requestsTo(UPLOAD)).toHaveLength(uploads + 2)
  expect(jobRequests('commit').slice(commits)).toMatchObject([{ operationId: (await outbox()).at(-1)?.operationId }])
})
