// Cards of the canvas on the author's own Jimeng account, against a made-up service.
import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { SILENT_MP3, storedFile, writePicture } from './harness/assets'
import { openCanvas, storedRecords } from './harness/canvas'
import { shown } from './harness/home'
import { startJimengService } from './harness/jimeng-service'

const FACE = 'assets/projects/p1/characters/lin/face.png'
const OTHER_FACE = 'assets/projects/p1/characters/xu/face.png'
const VOICE = 'assets/projects/p1/characters/lin/voices/v1.mp3'

/** The processes that this one has started. */
function childrenOf(pid: number | undefined, ...pattern: string[]): number[] {
  const { stdout } = spawnSync('pgrep', ['-P', String(pid), '-f', ...pattern], { encoding: 'utf8' })
  return stdout.split('\n').filter(Boolean).map(Number)
}
const sidecarOf = ({ hostPid }: Studio) => childrenOf(hostPid, '即梦本地')[0]
const isAlive = (pid: number) => existsSync(`/proc/${pid}`)

const asset = (canvas: Page, name: string) => canvas.getByTitle(`角色 · ${name}`, { exact: true })

function filesWith({ userDataDir }: Studio, text: string): string[] {
  const files = readdirSync(userDataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return files.map(({ parentPath, name }) => join(parentPath, name)).filter((file) => readFileSync(file).includes(text))
}

test('a card makes a picture and a video on the own account, and kills cost neither the video nor a second charge', async () => {
  const service = await startJimengService()
  onTestFinished(service.close)
  const { workspaces } = aPayload({
    characters: [
      { id: 'lin', name: '林舟', characterImages: [FACE], voiceReference: { audioPath: VOICE } },
      { id: 'xu', name: '许知意', characterImages: [OTHER_FACE] },
    ],
    chapters: [aChapter({ title: '第1集：重逢', content: '<p>林舟提着马灯。</p>' })],
  })
  const studio = await openStudio({
    workspace: aPayload({}, { projects: [aProject({ projectKind: 'short-drama' })], workspaces }),
    env: service.env,
    prepare: async (userDataDir) => {
      await writePicture(storedFile(userDataDir, FACE), 'teal')
      await writePicture(storedFile(userDataDir, OTHER_FACE), 'maroon')
      await mkdir(dirname(storedFile(userDataDir, VOICE)))
      await writeFile(storedFile(userDataDir, VOICE), SILENT_MP3)
    },
  })
  const canvas = await openCanvas(studio)
  const model = canvas.getByRole('combobox', { name: '模型' })
  const generate = canvas.getByRole('button', { name: '生成', exact: true })
  const badge = canvas.locator('[data-vq-jimeng-status-badge]')

  await canvas.getByRole('button', { name: '添加图片' }).click()
  await model.selectOption('即梦本地…')
  await canvas.getByLabel('SessionID', { exact: true }).fill(`  ${service.sessionId} `)
  await canvas.getByRole('button', { name: '保存并检测' }).click()
  await expect.poll(() => badge.textContent()).toBe('已验证')
  await canvas.getByRole('button', { name: '关闭' }).click()
  await expect.poll(() => model.locator('option:checked').textContent()).toMatch(/^即梦本地 · /)

  service.refusals.push({ ret: '1006', errmsg: '积分不足' })
  await model.selectOption('即梦本地 · Seedream 4.7')
  await canvas.getByLabel('清晰度').selectOption('4k')
  await canvas.getByRole('textbox', { name: '提示词' }).fill('林舟提灯')
  await asset(canvas, '林舟').click()
  await asset(canvas, '许知意').click()
  await generate.click()
  const picture = canvas.locator('.panel .medium img')
  await expect.poll(() => picture.getAttribute('src')).toMatch(/^\/output\/p1\/c1\/[\w-]+\/images\/result_0\.png$/)
  const orders = service.submissions.map(({ draft }) => JSON.stringify(draft))
  expect(orders.map((draft) => /"resolution_type":"(\w+)"/.exec(draft)?.[1])).toEqual(['4k', '2k'])
  expect(orders[1]).toContain('high_aes_general_v43')
  expect(orders[1]).toContain('"prompt":"####')
  expect(service.uploads()).toHaveLength(4)

  service.holdsRecords = true
  await canvas.getByRole('button', { name: '添加视频' }).click()
  await model.selectOption('即梦本地 · Seedance 2.0')
  await canvas.getByRole('textbox', { name: '提示词' }).fill('@图1 在跑步')
  await asset(canvas, '林舟').click()
  await generate.click()
  await expect.poll(() => storedRecords(studio)).toHaveLength(1)
  const [, , order] = service.submissions
  expect(order?.isFromPage).toBe(true)
  const medium = (kind: string, index: number) => ({ meta_type: kind, text: '', material_ref: { material_idx: index } })
  const text = (words: string) => ({ meta_type: 'text', text: words })
  const metaList = [text('林舟：'), medium('image', 0), text('，林舟的音色：'), medium('audio', 1), text('在跑步')]
  expect(JSON.stringify(order?.draft)).toContain(JSON.stringify(metaList))

  const killed = sidecarOf(studio)!
  const ended = [killed, ...childrenOf(killed, 'chrom')]
  expect(ended).toHaveLength(2)
  process.kill(killed, 'SIGKILL')
  await expect.poll(() => ![undefined, killed].includes(sidecarOf(studio))).toBe(true)
  ended.push(sidecarOf(studio)!)
  await studio.killHost()
  await expect.poll(() => ended.filter(isAlive)).toEqual([])
  await studio.start()
  service.release()
  const later = await openCanvas(studio)
  await later.locator('[data-card][data-kind=video] .open').click()
  const video = later.locator('.panel video')
  await expect.poll(() => video.evaluate(({ duration }: HTMLVideoElement) => duration)).toBeGreaterThan(0)
  expect(service.submissions).toHaveLength(3)

  await later.getByRole('button', { name: '设置' }).click()
  await later.getByRole('tab', { name: '本地服务' }).click()
  await shown(later, '待验证')
  await shown(later, 'SessionID 验证失败，请重新设置')
  await later.getByRole('button', { name: '重新检测' }).click()
  await shown(later, '已验证')
  await later.getByRole('button', { name: '关闭' }).click()

  service.holdsRecords = true
  await later.getByRole('button', { name: '生成', exact: true }).click()
  await expect.poll(() => service.submissions.length).toBe(4)
  // For whoever wants to delete the episode.
  const making = await studio.call('listVqCanvasOrders', { projectId: 'p1', chapterIds: ['c1'] })
  expect(making).toEqual({ success: true, result: ['视频'] })
  const deleteProject = () => studio.call('deleteLocalProject', { projectId: 'p1' })
  const refusal = { success: false, error: '该项目仍有即梦任务运行，请完成或取消任务后重试删除' }
  expect(await deleteProject()).toMatchObject(refusal)
  await later.getByRole('button', { name: '取消', exact: true }).click()
  await shown(later, '任务已取消')
  await expect.poll(() => service.cancelled).toEqual([service.submissions[3]?.historyId])
  expect(filesWith(studio, service.sessionId)).toEqual([])
  expect(await deleteProject()).toMatchObject({ success: true })
  expect(storedRecords(studio)).toEqual([])
  expect(existsSync(join(studio.userDataDir, 'data/tidewren-canvas/outputs/p1'))).toBe(false)
})
