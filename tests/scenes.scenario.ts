import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { hasSceneGraphAutoDescriptionFormat } from '@shared/scenes/auto-description'
import { aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { asList } from '@shared/values'
import { BUILT_IN_VISUAL_STYLE_PRESETS, createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { normalizeReference } from '@shared/visual-style/references'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { RecordedRequest } from '../local-cloud/recorder'
import { openStudio, type Studio } from './harness'
import {
  answerQuestion,
  closeDialog,
  IMAGE_LINE_ON,
  imageTiles,
  openRecord,
  storedFile,
  storedImages,
  writePicture,
} from './harness/assets'
import { button, field, shown } from './harness/home'
import { card, choosePanel, openPanel, save, shows } from './harness/workbench'

const SCENE = ASSET_KINDS.scene
const PREVIEW = '场景图片预览'
const COVER = 'assets/projects/p1/scenes/inn/cover.png'

const openScenes = (studio: Studio, title = '雾港来信') => openPanel(studio, title, '场景图谱')
const openFirstImage = (page: Page) => button(page, '打开场景参考图 1').click()
const fieldOf = ({ body, form }: RecordedRequest, name: string) => String(body[name] ?? form.get(name))
const orders = ({ cloud }: Studio) =>
  cloud.requestsTo(
    ({ method, path }) =>
      method === 'POST' && /\/(generate|edit|upscale)$/.test(path) && path.startsWith(IMAGE_GATEWAY_PATH),
  )
const lastOrderFor = (studio: Studio, id: string) =>
  orders(studio).findLast((order) => fieldOf(order, 'targetId') === id)!

const pixelsOf = (picture: Buffer | string) =>
  sharp(picture).resize(8, 8, { fit: 'fill' }).removeAlpha().raw().toBuffer()
const pixelsOfStored = (studio: Studio, image = '') => pixelsOf(storedFile(studio.userDataDir, image))

function referencesOf({ body, form }: RecordedRequest): Promise<Buffer[]> {
  const files = [...form.values()].filter((part) => typeof part !== 'string')
  const inline = asList(body.imageDataUrls).map((url) => Buffer.from(String(url).split(',')[1] ?? '', 'base64'))
  return Promise.all([
    ...files.map(async (file) => pixelsOf(Buffer.from(await file.arrayBuffer()))),
    ...inline.map(pixelsOf),
  ])
}

function aScene(id: string, name: string, familyId: string, baseSceneId = '') {
  const assetState = baseSceneId ? { isBaseState: false, baseSceneId, stateLabel: name } : {}
  return { id, name, familyId, assetState, description: `${name}的说明`, visualDescription: `${name}的画面` }
}

const sceneFamilies = [
  { id: 'f-inn', name: '悦来老店' },
  { id: 'f-pier', name: '南港' },
]

/** 客栈 has a picture, 码头 has none. */
function openTwoFamilies() {
  const sceneLocations = [{ ...aScene('inn', '客栈', 'f-inn'), sceneImages: [COVER] }, aScene('pier', '码头', 'f-pier')]
  const projects = [aProject(), aProject({ id: 'p2', title: '另一本' })]
  const workspaces = { p1: aWorkspace({ sceneFamilies, sceneLocations }), p2: aWorkspace() }
  return openStudio({
    workspace: aPayload({}, { ...IMAGE_LINE_ON, projects, workspaces }),
    prepare: (folder) => writePicture(storedFile(folder, COVER), '#a63'),
  })
}

async function startBatch(page: Page, mode?: string): Promise<void> {
  await button(page, '批量生成').click()
  if (mode) await page.getByText(mode, { exact: true }).click()
  await save(page, '开始生成')
}

test('a new scene gets its description, a nine-grid board, a shot of it and four views', async () => {
  const profile = createBuiltInVisualStyleProfile(BUILT_IN_VISUAL_STYLE_PRESETS[0]!.id)
  const studio = await openStudio({ workspace: aPayload({ visualStyleProfile: profile }, IMAGE_LINE_ON) })
  const { page, cloud } = studio
  const images = () => storedImages(studio, SCENE, '客栈')
  const described = field(page, '视觉描述')
  const plain = { picture: await readFile(await writePicture(join(studio.filesDir, 'plain.png'), 'teal')) }

  await openScenes(studio)
  await page.getByRole('checkbox', { name: '自动模式（四宫格）' }).click()
  await button(page, '新增场景').click()
  await field(page, '场景名称').fill('客栈')
  await field(page, '场景说明').fill('渡口边的两层木楼')
  await button(page, '生成九宫格').click()
  await shown(page, '请先填写或生成场景视觉描述')

  await described.fill('旧的描述')
  const offFormat = JSON.stringify({ visualDescription: '无人物空场景，一间客栈。' })
  cloud.queueReply('scene-visual-description', offFormat, offFormat)
  await button(page, 'AI 生成视觉描述').click()
  await shows(page, 'AI 的回答缺少必要的内容，没有采用')
  expect(await described.inputValue()).toBe('旧的描述')
  cloud.queueReply('scene-visual-description', offFormat)
  await button(page, 'AI 生成视觉描述').click()
  await button(page, '全部采纳').click()
  await button(page, '全部采纳').waitFor({ state: 'hidden' })
  expect(hasSceneGraphAutoDescriptionFormat(await described.inputValue())).toBe(true)

  cloud.images.queueOutcome(plain)
  await button(page, '生成九宫格').click()
  await shown(page, '默认模型·文生图已生成并保存（示例，参考图 0 张）')
  expect(orders(studio)).toHaveLength(2)
  expect(fieldOf(orders(studio)[0]!, 'prompt')).toContain(profile.scene.lighting)
  for (const outcome of [plain, plain]) cloud.images.queueOutcome(outcome)
  await button(page, '生成九宫格').click()
  await shows(page, '默认生图模型九宫格版式校验失败：未检测到贯穿画面的 3×3 白色分隔线')
  expect(images()).toHaveLength(1)

  await openFirstImage(page)
  await button(page, '九宫格选镜').click()
  const board = page.getByRole('img', { name: PREVIEW })
  await board.evaluate((image: HTMLImageElement) => image.decode())
  const { width, height } = (await board.boundingBox())!
  await board.click({ position: { x: width - 2, y: height - 2 }, force: true })
  const sameBoard = { picture: await readFile(storedFile(studio.userDataDir, images()[0]!)) }
  cloud.images.queueOutcome(sameBoard)
  await button(page, '高清放大第 9 镜').click()
  await shown(page, '镜 9 高清结果校验失败：高清结果仍是九宫格，没有输出所选单镜头')
  await button(page, '高清放大第 9 镜').click()
  await shown(page, '镜 9 已高清放大并保存')
  await shown(page, '1 / 2')

  await button(page, '下一张').click()
  // A sample in the size of four views can take ten seconds to draw.
  cloud.images.queueOutcome(sameBoard)
  await button(page, '生成四面图').click()
  await shown(page, '四面图已切分为 a/b/c/d 并保存')
  await shown(page, '3 / 6')
  await closeDialog(page, PREVIEW)
  await save(page)

  // Another house may have a place of that name. Its picture and its words go to a card of their own.
  await button(page, '新增场景').click()
  await studio.chooseFiles([await writePicture(join(studio.filesDir, '客栈.png'), '#123')], () =>
    button(page, '上传图片').click(),
  )
  await shown(page, '已上传 1 张场景图片')
  await field(page, '场景说明').fill('山脚的野店')
  await save(page)
  const stored = 'SELECT description, json_array_length(scene_images_json) AS images FROM scene_locations'
  await expect
    .poll(() => studio.query(stored))
    .toEqual([
      { description: '渡口边的两层木楼', images: 6 },
      { description: '山脚的野店', images: 1 },
    ])
  expect(studio.pageErrors).toEqual([])
})

test('a batch draws the bases first, skips what depends on a failed one, and can be stopped', async () => {
  const sceneLocations = [
    aScene('rain', '客栈雨夜', 'f-inn', 'inn'),
    { ...aScene('inn', '客栈', 'f-inn'), sceneImages: [COVER] },
    aScene('fire', '客栈火后', 'f-inn', 'inn'),
    aScene('pier', '码头', 'f-pier'),
    { ...aScene('store', '货仓', 'f-pier'), visualDescription: '' },
  ]
  const studio = await openStudio({
    workspace: aPayload({ sceneFamilies, sceneLocations }, IMAGE_LINE_ON),
    prepare: (folder) => writePicture(storedFile(folder, COVER), '#a63'),
  })
  const { page, cloud } = studio
  const counts = () => sceneLocations.map(({ name }) => storedImages(studio, SCENE, name).length)

  await openScenes(studio)
  let release = cloud.images.hold()
  await startBatch(page)
  await expect.poll(() => cloud.images.billed).toBe(2)
  await button(page, '停止批量生成').click()
  await shown(page, '批量生成已停止，已完成的图片已保留')
  release()
  expect([orders(studio).length, counts()]).toEqual([2, [0, 1, 0, 0, 0]])

  // The batch outlives its panel, and describes a scene whose form is open by then.
  release = cloud.images.hold()
  await startBatch(page, '重新生成全部')
  await choosePanel(page, '作品概览')
  await choosePanel(page, '场景图谱')
  await openRecord(page, '南港')
  await openRecord(page, '货仓')
  await field(page, '类型').fill('仓库')
  release()
  await shown(page, '全部场景视觉和图片已批量生成完成')
  await save(page)
  await expect
    .poll(() => studio.query(`SELECT type, visual_description AS text FROM scene_locations WHERE id = 'store'`))
    .toEqual([{ type: '仓库', text: expect.stringContaining('示例') }])
  // Pictures are made anew, and not what the author has written.
  const written = studio.query(`SELECT visual_description AS text FROM scene_locations WHERE id = 'inn'`)
  expect(written).toEqual([{ text: '客栈的画面' }])
  await button(page, '全部族组').click()
  expect(counts()).toEqual([1, 2, 1, 1, 1])
  const derived = lastOrderFor(studio, 'rain')
  expect(await referencesOf(derived)).toEqual([await pixelsOfStored(studio, storedImages(studio, SCENE, '客栈')[1])])
  expect(fieldOf(derived, 'prompt')).toMatch(/^基于这张基础状态场景图生成目标状态图。/)

  // One at a time, so that the refusal meets the first family's base.
  const before = orders(studio).length
  cloud.images.queueOutcome({ error: '线路繁忙' })
  await button(page, '批量生成').click()
  await page.getByText('重新生成全部', { exact: true }).click()
  await page.getByRole('group', { name: '同时生成' }).getByText('1').click()
  await save(page, '开始生成')
  await page.getByText(/^全部场景批量生成完成，3 个任务失败或被跳过。.*客栈：/s).waitFor()
  expect(
    orders(studio)
      .slice(before)
      .map((order) => fieldOf(order, 'targetId')),
  ).toEqual(['inn', 'pier', 'store'])

  await field(page, '搜索项目内容').fill('货仓的说明')
  await field(page, '搜索项目内容').press('Enter')
  await page.getByRole('button', { name: '货仓' }).first().click()
  await page.getByRole('region', { name: '当前族组' }).getByText('南港').waitFor()
  await card(page, '货仓').waitFor()
  expect(studio.pageErrors).toEqual([])
})

test('a batch goes on when the style is changed, another work is opened, and the new picture of a base is deleted', async () => {
  const reference = 'assets/projects/p1/visual-style/mood/clean.png'
  const [before, after] = BUILT_IN_VISUAL_STYLE_PRESETS.map(({ id }) => createBuiltInVisualStyleProfile(id))
  const visualStyleProfile = {
    ...before!,
    references: [normalizeReference({ id: 'mood', sourcePath: reference })!],
  }
  const sceneLocations = [
    { ...aScene('inn', '客栈', 'f-inn'), sceneImages: [COVER] },
    aScene('rain', '客栈雨夜', 'f-inn', 'inn'),
    aScene('pier', '码头', 'f-pier'),
  ]
  const studio = await openStudio({
    workspace: aPayload(
      { visualStyleProfile, sceneFamilies, sceneLocations },
      { ...IMAGE_LINE_ON, projects: [aProject(), aProject({ id: 'p2', title: '另一本' })] },
    ),
    prepare: (folder) =>
      Promise.all([
        writePicture(storedFile(folder, COVER), '#a63'),
        writePicture(storedFile(folder, reference), '#999'),
      ]),
  })
  const { page, cloud } = studio

  await openScenes(studio)
  const finishInn = cloud.images.hold()
  await button(page, '批量生成').click()
  await page.getByText('重新生成全部', { exact: true }).click()
  await page.getByRole('group', { name: '同时生成' }).getByText('1').click()
  await save(page, '开始生成')
  await expect.poll(() => cloud.images.billed).toBe(1)
  await page.getByRole('region', { name: '视觉风格', exact: true }).locator('.n-select').first().click()
  await page.locator('.n-base-select-option').getByText(after!.name, { exact: true }).click()
  await openScenes(studio, '另一本')
  const finishPier = cloud.images.hold()
  finishInn()
  await expect.poll(() => cloud.images.billed).toBe(2)
  await openScenes(studio)
  await openRecord(page, '悦来老店')
  await openRecord(page, '客栈')
  await imageTiles(page, SCENE).nth(1).getByRole('button', { name: '删除', exact: true }).click()
  await answerQuestion(page, '删除')
  await shown(page, '已删除场景图片')
  finishPier()
  await shown(page, '全部场景视觉和图片已批量生成完成')

  expect(await referencesOf(lastOrderFor(studio, 'inn'))).toEqual([await pixelsOfStored(studio, reference)])
  const rain = lastOrderFor(studio, 'rain')
  expect(fieldOf(rain, 'prompt')).toContain(after!.sharedPrompt)
  expect(await referencesOf(rain)).toEqual([await pixelsOfStored(studio, COVER)])
  expect(studio.pageErrors).toEqual([])
})

test('palettes stay in their project, rule only where they are chosen, and stay deleted', async () => {
  const studio = await openTwoFamilies()
  const { cloud } = studio
  let { page } = studio
  const palettes = (table: string, id: string): string[] =>
    JSON.parse(
      studio.query<{ list: string }>(`SELECT color_palette_images_json AS list FROM ${table} WHERE id = ?`, id)[0]!
        .list,
    )
  async function paletteUse(sceneId: string) {
    const order = lastOrderFor(studio, sceneId)
    return [fieldOf(order, 'prompt').includes('当前生效色卡：'), await referencesOf(order)]
  }
  async function generateInn() {
    const count = storedImages(studio, SCENE, '客栈').length
    await openRecord(page, '客栈')
    const finish = cloud.images.hold()
    await button(page, '生成场景图').dblclick()
    await shown(page, '同样的内容正在生成，请稍候')
    finish()
    await expect.poll(() => imageTiles(page, SCENE).count()).toBe(count + 1)
    await save(page)
  }

  await openScenes(studio)
  await openRecord(page, '悦来老店')
  const release = cloud.images.hold()
  await button(page, '族组色卡').click()
  const reference = await writePicture(join(studio.filesDir, '参考.png'), '#246')
  const oversized = join(studio.filesDir, '太大.png')
  await writeFile(oversized, Buffer.alloc(10 * 1024 * 1024 + 1))
  await studio.chooseFiles([reference, oversized], () => button(page, '添加色卡参考图').click())
  await Promise.all([shown(page, '已跳过 1 张超过 10MB 的图片'), shown(page, '已加入 1 张族组色卡参考图')])
  await button(page, '生成族组色卡').click()
  await openRecord(page, '客栈')
  await openFirstImage(page)
  await button(page, '提取色卡').click()
  await expect.poll(() => cloud.images.billed).toBe(2)
  await closeDialog(page, PREVIEW)
  await save(page, '取消')
  await openScenes(studio, '另一本')
  release()
  await Promise.all([
    shown(page, '色卡图已生成并保存到当前场景'),
    shown(page, '族组11色色卡已生成；请确认后点击“使用本族色卡”'),
  ])

  await studio.restart()
  page = studio.page
  const [ofScene, ofFamily] = [palettes('scene_locations', 'inn'), palettes('scene_families', 'f-inn')]
  expect([ofScene, ofFamily]).toEqual([
    [expect.stringContaining('p1/scenes/inn/scene-palette-')],
    [expect.stringContaining('p1/scenes/f-inn/scene-family-palette-')],
  ])
  await openScenes(studio)
  await openRecord(page, '悦来老店')
  await generateInn()
  expect(await paletteUse('inn')).toEqual([false, []])

  await button(page, '族组色卡').click()
  await button(page, '使用本族色卡').click()
  await button(page, '全部族组').click()
  await startBatch(page, '重新生成全部')
  await shown(page, '全部场景视觉和图片已批量生成完成')
  expect(await paletteUse('inn')).toEqual([true, [await pixelsOfStored(studio, ofFamily[0])]])
  expect(await paletteUse('pier')).toEqual([false, []])

  await openRecord(page, '悦来老店')
  await openRecord(page, '客栈')
  cloud.images.queueOutcome({ error: '线路繁忙' })
  await button(page, '全部图片同步色卡').click()
  await button(page, '开始同步').click()
  await page
    .getByText(/^已完成 2 张，失败 1 张。(封面|备选 \d)：/)
    .first()
    .waitFor()
  expect((await referencesOf(orders(studio).at(-1)!))[0]).toEqual(await pixelsOfStored(studio, ofScene[0]))
  await button(page, '全部图片同步色卡').click()
  await shows(page, '重构上次失败的 1 张图片')
  await button(page, '开始同步').click()
  await shown(page, '已按色卡同步 1 张场景图')
  async function removePalette(noun: string) {
    await page
      .getByRole('figure', { name: `${noun} 1` })
      .getByRole('button', { name: '删除' })
      .click()
    await answerQuestion(page, '删除')
    await shown(page, `已删除${noun}`)
  }
  await removePalette('场景色卡')
  await save(page)
  await button(page, '族组色卡').click()
  await removePalette('族组色卡')
  expect(studio.pageErrors).toEqual([])

  await studio.quit()
  expect([palettes('scene_locations', 'inn'), palettes('scene_families', 'f-inn')]).toEqual([[], []])
  expect(storedImages(studio, SCENE, '客栈')).toHaveLength(6)
})

test('a state variant is a further scene of the family, and a refused one leaves nothing', async () => {
  const studio = await openTwoFamilies()
  const { page } = studio
  async function order(instruction: string) {
    await card(page, '客栈').getByRole('button', { name: '状态变化' }).click()
    await field(page, '天气或场景变化').fill(instruction)
    await save(page, '开始生成')
  }
  async function vary(instruction: string, outcome: string) {
    await order(instruction)
    await shows(page, outcome)
  }

  await openScenes(studio)
  await openRecord(page, '悦来老店')
  await button(page, '编辑族组').click()
  await field(page, '共享视觉规则').fill('乌木梁柱')
  await page.getByText('仅按已有资料').click()
  await save(page)
  await vary('雨夜', '已创建状态变化资产“客栈-雨夜”')
  await vary(' 雨夜 ', '已创建状态变化资产“客栈-雨夜-2”')
  studio.cloud.images.queueOutcome({ error: '内容未通过审核' })
  await vary('被大火烧毁', '，未保留空副本')
  await shown(page, '3 个图鉴资产 · 基础 1 · 状态 2')

  const { images } = studio.cloud
  const [release, billed] = [images.hold(), images.billed]
  await order('初雪')
  await expect.poll(() => images.billed).toBe(billed + 1)
  await studio.reload()
  await openScenes(studio)
  await openRecord(page, '悦来老店')
  release()
  await card(page, '客栈-初雪').getByRole('img', { name: '场景图' }).waitFor()
  expect(studio.pageErrors).toEqual([])

  await studio.restart()
  const names = studio
    .query<{ name: string }>('SELECT name FROM scene_locations ORDER BY sort_order')
    .map(({ name }) => name)
  expect(studio.query(`SELECT * FROM scene_families WHERE id = 'f-inn'`)).toMatchObject([
    { shared_visual_rules: '乌木梁柱', spatial_blueprint_json: expect.stringContaining('"presetId":"facts"') },
  ])
  expect(names).toEqual(['客栈', '码头', '客栈-雨夜', '客栈-雨夜-2', '客栈-初雪'])
  expect(names.map((name) => storedImages(studio, SCENE, name).length)).toEqual([1, 0, 1, 1, 1])
})
