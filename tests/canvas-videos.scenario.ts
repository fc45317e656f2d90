// A video of the canvas on its way from the card to the disk, also when the studio dies meanwhile.
import { execFileSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { VIDEO_TASKS_PATH } from '@main/cloud/tasks/status-reads'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { storedFile, writePicture } from './harness/assets'
import { canvasPage } from './harness/canvas'
import { button, shown } from './harness/home'

const FACE = 'assets/projects/p1/characters/lin/face.png'

async function openCanvas(studio: Studio): Promise<Page> {
  const { page } = studio
  await page.evaluate(`location.hash = '#/projects/p1/chapters/c1'`)
  await button(page, '本集制作').press('Enter')
  await shown(page, '砚舟画布 已打开；画布项目和工作流由本机保存')
  return canvasPage(studio)
}

const videosOf = ({ userDataDir }: Studio) =>
  readdirSync(userDataDir, { recursive: true, encoding: 'utf8' }).filter((file) =>
    /outputs.p1.c1.managed-seedance.local.[^/\\]+.result\.mp4$/.test(file),
  )

test('a video is made from a picture of the project, and found again after a crash', async () => {
  const { workspaces } = aPayload({
    characters: [{ id: 'lin', name: '林舟', characterImages: [FACE] }],
    chapters: [aChapter({ title: '第1集：重逢', content: '<p>第1场 旧码头 夜 外</p><p>林舟提着马灯。</p>' })],
  })
  const studio = await openStudio({
    workspace: aPayload({}, { projects: [aProject({ projectKind: 'short-drama' })], workspaces }),
    prepare: (userDataDir) => writePicture(storedFile(userDataDir, FACE), 'teal'),
  })
  const { cloud } = studio
  const first = await openCanvas(studio)
  await first.getByRole('button', { name: '添加视频' }).click()
  await first.getByRole('textbox', { name: '提示词' }).fill('林舟提灯走下石阶')
  await first.locator('.media .entry').filter({ hasText: '林舟' }).click()
  await first.getByRole('button', { name: '生成', exact: true }).click()
  await expect.poll(() => videosOf(studio)).toHaveLength(1)
  const file = join(studio.userDataDir, videosOf(studio)[0]!)
  const probe = ['-v', 'error', '-show_entries', 'stream=codec_type', '-of', 'csv=p=0', file]
  expect(String(execFileSync('ffprobe', probe))).toContain('video')
  const [order] = cloud.requestsTo(({ method, path }) => method === 'POST' && path === VIDEO_TASKS_PATH)
  expect(order).toMatchObject({
    headers: { 'x-vq-billing-project-id': 'p1' },
    body: { references: [{ kind: 'image' }] },
  })

  const release = cloud.videoTasks.hold()
  await first.getByRole('button', { name: '生成', exact: true }).click()
  await expect.poll(() => cloud.videoTasks.billed).toBe(2)
  await studio.killHost()
  await studio.start()
  const second = await openCanvas(studio)
  release()
  await expect.poll(() => videosOf(studio)).toHaveLength(2)
  await second.locator('[data-card] .open').click()
  const video = second.locator('video').first()
  await expect.poll(() => video.evaluate(({ duration }: HTMLVideoElement) => duration)).toBeGreaterThan(3)
  expect(cloud.videoTasks.billed).toBe(2)
})
