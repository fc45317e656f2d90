// What the cards of the canvas make, on its way to the disk, also when the studio dies meanwhile.
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { VIDEO_TASKS_PATH } from '@main/cloud/tasks/status-reads'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { storedFile, writePicture } from './harness/assets'
import { openCanvas } from './harness/canvas'
import { button } from './harness/home'

const FACE = 'assets/projects/p1/characters/lin/face.png'

function filesOf({ userDataDir }: Studio, pattern: RegExp): string[] {
  const files = readdirSync(userDataDir, { recursive: true, encoding: 'utf8' })
  return files.filter((file) => pattern.test(file)).map((file) => join(userDataDir, file))
}
const videosOf = (studio: Studio) => filesOf(studio, /outputs.p1.c1.managed-seedance.local.[^/\\]+.result\.mp4$/)
const imagesOf = (studio: Studio) => filesOf(studio, /library.media.p1.images.vq-image-[\da-f]{32}\.png$/)

test('a picture of the project becomes an image, a video and a voice, and a crash loses none of them', async () => {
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
  const entry = (name: string) => first.locator('.media .entry').filter({ hasText: name })
  const generate = first.getByRole('button', { name: '生成', exact: true })
  const made = first.getByRole('button', { name: '在文件夹中显示' })
  async function addCard(kind: string, name: string, prompt: string): Promise<void> {
    await first.getByRole('button', { name: `添加${kind}` }).click()
    await first.getByRole('textbox', { name: '卡片名称' }).fill(name)
    await first.getByRole('textbox', { name: '提示词' }).fill(prompt)
  }

  await addCard('图片', '定妆', '林舟提灯')
  await entry('林舟').click()
  await generate.click()
  await made.waitFor()
  expect(imagesOf(studio)).toHaveLength(1)
  expect(cloud.requestsTo(`${IMAGE_GATEWAY_PATH}/generate`)).toMatchObject([
    { headers: { 'x-vq-billing-project-id': 'p1' }, body: { imageCount: 1, requestKind: 'canvas_image' } },
  ])

  await addCard('音频', '独白', '潮水退了，灯还亮着。')
  await generate.click()
  await made.waitFor()
  const [voice = ''] = filesOf(studio, /library.media.p1.audio.[^/\\]+\.wav$/)
  expect(readFileSync(voice).toString('latin1', 0, 4)).toBe('RIFF')

  await addCard('视频', '下石阶', '林舟提灯走下石阶')
  await first.getByRole('tab', { name: '画布结果' }).click()
  await entry('定妆').click()
  await generate.click()
  await made.waitFor()
  await expect.poll(() => videosOf(studio)).toHaveLength(1)
  const probe = ['-v', 'error', '-show_entries', 'stream=codec_type', '-of', 'csv=p=0', videosOf(studio)[0]!]
  expect(String(execFileSync('ffprobe', probe))).toContain('video')
  const [order] = cloud.requestsTo(({ method, path }) => method === 'POST' && path === VIDEO_TASKS_PATH)
  expect(order).toMatchObject({
    headers: { 'x-vq-billing-project-id': 'p1' },
    body: { references: [{ kind: 'image' }] },
  })

  const releases = [cloud.videoTasks.hold(), cloud.images.hold()]
  cloud.images.queueOutcome({ outputs: 2 })
  await generate.click()
  await first.locator('.panel').getByText('正在生成').waitFor()
  expect(await made.isVisible()).toBe(true)
  await first.locator('[data-card] .open').filter({ hasText: '定妆' }).click()
  await generate.click()
  await expect.poll(() => [cloud.videoTasks.billed, cloud.images.billed]).toEqual([2, 2])
  await studio.killHost()
  await studio.start()
  const second = await openCanvas(studio)
  for (const release of releases) release()
  await expect.poll(() => [videosOf(studio).length, imagesOf(studio).length]).toEqual([2, 3])
  const claimed = () =>
    filesOf(studio, /recoverable-image-tasks\.json$/).flatMap((ledger) => {
      return Object.values(JSON.parse(readFileSync(ledger, 'utf8')).claimed)
    })
  await expect.poll(claimed).toMatchObject([{ projectId: 'p1', outputCount: 2 }])
  await second.locator('[data-card] .open').filter({ hasText: '下石阶' }).click()
  const video = second.locator('video').first()
  await expect.poll(() => video.evaluate(({ duration }: HTMLVideoElement) => duration)).toBeGreaterThan(3)
  expect([cloud.videoTasks.billed, cloud.images.billed]).toEqual([2, 2])

  // The studio's own page shows what was paid for, wherever its card is by now.
  await studio.page.evaluate(`location.hash = '#/projects'`)
  await studio.page.getByRole('button', { name: /^仅本机/ }).press('Enter')
  await button(studio.page, '云端生成历史').press('Enter')
  const played = studio.page.getByRole('dialog', { name: '云端生成历史' }).locator('video')
  const durations = () => played.evaluateAll((videos: HTMLVideoElement[]) => videos.map(({ duration }) => duration > 3))
  await expect.poll(durations).toEqual([true, true])
})
