import { execFileSync } from 'node:child_process'
import { readdir, readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { PlanAOutboxEntry } from '@main/external-jobs/outbox-entry'
import { makeMedia } from '@main/external-jobs/testing'
import { temporaryDirectory } from '@main/support/testing'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { chooseFiles } from './harness/driver'
import { button, chooseSetting, createBlankDrama, shown, signInAtGate } from './harness/home'
import { openStudio } from './harness/index'
import { startJimengService } from './harness/jimeng-service'
import { writeLibTv } from './harness/libtv'
import { TEST_ACCOUNT } from './harness/studio'
import { openTeam } from './harness/team'

const JOBS = '/api/vq-web/canvas/external-jobs'
const UPLOAD = '/api/vq-web/assets/upload'

async function openCanvas(page: Page): Promise<Page> {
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
  const jimeng = await startJimengService()
  onTestFinished(jimeng.close)
  const libTv = writeLibTv(temporaryDirectory(), 'node-7')
  libTv.makeInRun('https://cdn.libtv.invalid/clip.mp4')
  const libTvEnv = { TIDEWREN_CANVAS_LIBTV_CLI: libTv.path, PLOTVANE_LIBTV_DOMAINS: 'libtv.invalid' }
  const studio = await openStudio({
    ...{ cloud: { shared: true, url: cloud.url }, signIn: false },
    env: { PLOTVANE_WEB_ORIGIN: cloud.url, ...jimeng.env, ...libTvEnv },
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
  await createBlankDrama(studio.page, '渡口')
  const canvas = await openCanvas(studio.page)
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

  await canvas.getByRole('tab', { name: 'LibTV' }).click()
  await canvas.getByRole('textbox', { name: '项目 ID' }).fill('film')
  await canvas.getByRole('textbox', { name: '节点 ID' }).fill('node-7')
  const NOT_FETCHED = '已经生成，只是没有下载成功。再次运行会接着下载，不会重新生成'
  for (let times = 0; times < 2; times++) {
    await button(canvas, '运行').click()
    await button(canvas, '取消').waitFor()
    await shown(canvas, NOT_FETCHED)
  }
  expect(libTv.calls().filter((call) => call.includes('--run'))).toHaveLength(1)
  await canvas.getByRole('tab', { name: '剪辑' }).click()

  // Another machine takes the job, of which this one learns when it wants to renew its lease.
  await run(canvas, '补帧', longClip)
  await expect.poll(() => folderOf('outputs')).toHaveLength(1)
  cloud.externalJobs!.supersede()
  await canvas.getByText(/已停止$/).waitFor()
  await expect.poll(() => folderOf('outputs')).toEqual([])

  // Long enough for a busy machine, and over soon after the next start.
  cloud.externalJobs!.leaseMs = 15_000
  // The studio is closed while one output waits and a video is still in the making, which has been paid for.
  const uploadFault = cloud.fault({ path: UPLOAD, status: 503, times: Infinity })
  const commits = jobRequests('commit').length
  await chooseSetting(canvas, '工具', '取出声音')
  await button(canvas, '运行').click()
  await shown(canvas, '结果没有交到云端，稍后会自动重试')
  await canvas.getByRole('tab', { name: '即梦' }).click()
  await canvas.getByRole('textbox', { name: 'SessionID' }).fill(jimeng.sessionId)
  await button(canvas, '保存并检测').click()
  await shown(canvas, '已验证')
  await chooseSetting(canvas, '工具', '视频')
  await canvas.getByRole('textbox', { name: '提示词' }).fill('一只船离岸')
  jimeng.holdsRecords = true
  await button(canvas, '运行').click()
  await expect
    .poll(() => jimeng.requests.filter((request) => request.includes('get_history')).length)
    .toBeGreaterThan(0)
  // As after a long sleep, or while nobody is signed in. The job goes on where it was.
  const signedOut = cloud.fault({ path: JOBS, status: 401, times: Infinity })
  await shown(canvas, '与云端失去联系太久，任务已停止；再次运行会接着做')
  signedOut.release()
  await button(canvas, '运行').click()
  await shown(canvas, '正在运行，已与云端确认')
  await studio.quit()
  uploadFault.release()
  jimeng.release()
  await studio.start()
  // Both arrive, though nobody runs anything.
  const arrivals = async () => (await outbox()).slice(-2).map(({ state, mimeType }) => [state, mimeType])
  await expect.poll(arrivals).toEqual([
    ['committed', 'audio/mpeg'],
    ['committed', 'video/mp4'],
  ])
  expect(jobRequests('commit').slice(commits)).toHaveLength(2)

  await studio.page.getByText('渡口').first().click()
  const reopened = await openCanvas(studio.page)
  await reopened.getByRole('figure', { name: '结果' }).waitFor()
  expect([jimeng.submissions.length, jimeng.cancelled, (await outbox()).at(-1)?.upstreamTaskId]).toEqual([
    ...[1, []],
    jimeng.submissions[0]?.historyId,
  ])
})
