import { mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import {
  answerQuestion,
  IMAGE_LINE_ON,
  imageTiles,
  openRecord,
  storedImages,
  uploadImages,
  writePicture,
} from './harness/assets'
import { button, field, shown } from './harness/home'
import { APP_STORE } from './harness/interface'
import { card, openPanel, save, shows } from './harness/workbench'

const PROP = ASSET_KINDS.prop
const orders = (studio: Studio) => studio.cloud.requestsTo(`${IMAGE_GATEWAY_PATH}/generate`)
const openProps = (studio: Studio) => openPanel(studio, '雾港来信', '道具图谱')

/** Orders a picture of the open prop, and answers the function that lets the cloud finish it. */
async function holdGeneration(studio: Studio): Promise<() => void> {
  const release = studio.cloud.images.hold()
  const billed = studio.cloud.images.billed
  await button(studio.page, '生成道具图').dblclick()
  await expect.poll(() => studio.cloud.images.billed).toBe(billed + 1)
  return release
}

test('a picture that was paid for outlives a crash and a quit; one that was stopped never arrives', async () => {
  const studio = await openStudio({ workspace: aPayload() })
  const images = () => storedImages(studio, PROP, '铜铃')
  async function startAgain(release: () => void, count: number) {
    release()
    await studio.start()
    await openProps(studio)
    await card(studio.page, '铜铃').getByText(`图片 ${count}`).waitFor()
    await openRecord(studio.page, '铜铃')
  }

  await openProps(studio)
  await button(studio.page, '启用云端作图专线').click()
  await button(studio.page, '新增道具').click()
  await button(studio.page, '生成道具图').click()
  await shown(studio.page, '请先填写道具名称')
  await field(studio.page, '道具名称').fill('铜铃')
  await field(studio.page, '视觉描述').fill('铃身一道旧裂')
  let release = await holdGeneration(studio)
  await shown(studio.page, '已先创建道具草稿，图片会自动保存到这个道具')
  await shown(studio.page, '道具图片生成中')
  expect(orders(studio)[0]?.body.prompt).toContain('铃身一道旧裂')
  await save(studio.page, '取消')
  await button(studio.page, '返回我的作品').click()
  await card(studio.page, '雾港来信').hover()
  await button(studio.page, '项目菜单').click()
  await studio.page.getByText('删除项目', { exact: true }).click()
  await button(studio.page, '确认删除').click()
  await shows(studio.page, '该项目仍有素材任务运行，请完成或取消任务后重试删除')

  await studio.killHost()
  await startAgain(release, 1)
  release = await holdGeneration(studio)
  await studio.quit()
  await startAgain(release, 2)

  release = await holdGeneration(studio)
  await button(studio.page, '停止生成').click()
  await shown(studio.page, '道具图片生成已停止')
  release()
  await studio.page.evaluate(`${APP_STORE}.recoverCompletedWorkspaceImages()`)
  expect([images().length, await imageTiles(studio.page, PROP).count()]).toEqual([2, 2])
  expect(await studio.page.getByText('道具图片生成失败').count()).toBe(0)
  expect(studio.pageErrors).toEqual([])
})

test('a library is filled by a batch, searched, exported and emptied', async () => {
  const propItems = [...'甲乙丙丁戊'].map((name) => ({
    id: `prop-${name.charCodeAt(0)}`,
    name,
    tags: name < '乙' ? ['信物'] : [],
  }))
  const projects = [aProject(), aProject({ id: 'p2', title: '另一本' })]
  const studio = await openStudio({
    workspace: aPayload(
      {},
      { ...IMAGE_LINE_ON, projects, workspaces: { p1: aWorkspace({ propItems }), p2: aWorkspace() } },
    ),
  })
  const { page } = studio
  const counts = () => [...'甲乙丙丁戊'].map((name) => storedImages(studio, PROP, name).length)
  async function startBatch() {
    await button(page, '批量生成').click()
    await save(page, '开始生成')
  }
  async function chooseDeletion(entry: string) {
    await button(page, '删除…').click()
    await page.getByText(entry, { exact: true }).click()
  }

  await openProps(studio)
  let release = studio.cloud.images.hold()
  await startBatch()
  await expect.poll(() => studio.cloud.images.billed).toBe(2)
  await button(page, '批量生成').click()
  await shown(page, '“批量生成道具图”正在进行，请等它完成或先停止')
  await button(page, '停止批量生成').click()
  await shown(page, '批量生成已停止，已完成的图片已保留')
  release()
  expect([orders(studio).length, counts()]).toEqual([2, [0, 0, 0, 0, 0]])

  // The run goes on in its own project while another is open.
  studio.cloud.images.queueOutcome({ error: '线路繁忙' })
  release = studio.cloud.images.hold()
  await startBatch()
  await openRecord(page, '戊')
  await field(page, '道具说明').fill('刻着潮纹')
  await save(page)
  await openPanel(studio, '另一本', '道具图谱')
  release()
  await shows(page, '《雾港来信》批量生成完成，1 个道具失败。')
  await shown(page, '还没有道具')
  await openProps(studio)
  await expect.poll(() => page.getByRole('img', { name: '有新图片' }).count()).toBe(4)
  expect(orders(studio).filter(({ body }) => String(body.prompt).includes('刻着潮纹'))).toHaveLength(1)
  await startBatch()
  await shown(page, '道具图片已批量补齐')
  await page.getByText('1 个道具失败').waitFor({ state: 'detached' })
  expect(counts()).toEqual([1, 1, 1, 1, 1])
  // The one that failed was charged, too. Those that were stopped came without being paid for again.
  expect(studio.cloud.images.billed).toBe(6)

  await button(page, '新增道具').click()
  await uploadImages(studio, [await writePicture(join(studio.filesDir, '青铜剑.旧版.png'), '#567')])
  await shown(page, '已上传 1 张道具图片')
  await save(page, '取消')
  expect(storedImages(studio, PROP, '青铜剑.旧版')).toHaveLength(1)

  const folder = join(studio.filesDir, '导出')
  await mkdir(folder)
  await button(page, '导出图片').click()
  await studio.choosePath(folder)
  await shows(page, '已导出 6 张道具图片到：')
  expect(await readdir(folder)).toHaveLength(6)

  await chooseDeletion('删除全部图片')
  await answerQuestion(page, '确认删除 6 张图片')
  expect(counts()).toEqual([0, 0, 0, 0, 0])

  await button(page, '列表视图').click()
  await chooseDeletion('批量删除道具')
  await page.getByRole('cell', { name: '甲', exact: true }).click()
  await field(page, '查找道具').fill('戊')
  await shown(page, '已选 1 个，其中 1 个不在当前列表')
  await field(page, '查找道具').fill(' 信物')
  await page.getByRole('checkbox', { name: '全选当前列表' }).click()
  await button(page, '删除所选').click()
  await shown(page, '确定删除 “甲”、“丙”、“丁”吗？删除后无法恢复。')
  await answerQuestion(page, '确认删除 3 个道具')

  await studio.restart()
  expect(studio.query('SELECT name, prop_images_json AS images FROM prop_items ORDER BY sort_order')).toEqual(
    ['乙', '戊', '青铜剑.旧版'].map((name) => ({ name, images: '[]' })),
  )
  expect(studio.pageErrors).toEqual([])
})
