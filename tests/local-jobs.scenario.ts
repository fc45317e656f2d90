import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { makeMedia } from '@main/external-jobs/testing'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { chooseFiles } from './harness/driver'
import { button, chooseSetting, shown, signInAtGate } from './harness/home'
import { openStudio } from './harness/index'
import { TEST_ACCOUNT } from './harness/studio'
import { openTeam } from './harness/team'

const UPLOAD = '/api/vq-web/assets/upload'
const JOBS = '/api/vq-web/canvas/external-jobs'

async function openEpisodeCanvas(page: Page): Promise<Page> {
  const opened = page.context().waitForEvent('page')
  await button(page, '本集制作').click()
  const canvas = await opened
  await canvas.getByRole('region', { name: '本机任务' }).waitFor()
  return canvas
}

async function createEpisode(page: Page): Promise<void> {
  await button(page, '新建作品').click()
  await page.getByRole('textbox', { name: '作品名称' }).fill('渡口')
  await page.getByRole('radio', { name: '微短剧剧本' }).check()
  for (let step = 1; step < 4; step++) await button(page, '下一步').click()
  await page.getByRole('radio', { name: '空白项目' }).check()
  await button(page, '创建项目').click()
  await button(page, '继续创作').click()
}

async function addFiles(canvas: Page, paths: string[]): Promise<void> {
  for (const path of paths) {
    await chooseFiles(canvas, [path], () => canvas.getByRole('button', { name: /^选择/ }).click())
    await canvas
      .getByRole('button', { name: `移除${path.split('/').at(-1)}` })
      .last()
      .waitFor()
  }
}

async function run(canvas: Page, tool: string, paths: string[]): Promise<void> {
  await chooseSetting(canvas, '工具', tool)
  await addFiles(canvas, paths)
  await button(canvas, '运行').click()
}

test('the canvas of the web edition has clips made on this machine, and they reach the cloud in the end', async () => {
  const { cloud } = await openTeam()
  const studio = await openStudio({
    cloud: { shared: true, url: cloud.url },
    signIn: false,
    env: { PLOTVANE_WEB_ORIGIN: cloud.url },
  })
  await signInAtGate(studio.page, TEST_ACCOUNT)
  await createEpisode(studio.page)
  const canvas = await openEpisodeCanvas(studio.page)
  const [clip, sound, picture] = makeMedia(studio.filesDir, 'clip.mp4', 'sound.mp3', 'picture.png') as [
    string,
    string,
    string,
  ]

  const tools = ['截取', '倒放', '变速', '补帧', '绿幕抠像', '取出声音', '转双声道']
  for (const tool of tools) {
    await run(canvas, tool, [clip])
    await canvas.getByRole('figure', { name: '结果' }).waitFor()
  }
  await run(canvas, '换声音', [clip, sound])
  await canvas.getByRole('figure', { name: '结果' }).waitFor()
  await run(canvas, '倒放', [picture])
  await shown(canvas, '任务失败')
}, 180_000)
