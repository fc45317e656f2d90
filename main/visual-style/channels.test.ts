import { existsSync } from 'node:fs'
import { startModelClient } from '@main/ai/model/testing'
import { aPicture, pngDataUrl } from '@main/assets/testing'
import { openSeededWorkspace } from '@main/workspace/testing'
import { aPayload } from '@shared/testing/builders'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import { PALETTE_PLAN_SECTIONS, paletteHexValues } from '@shared/visual-style/palette-prompts'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { startVisualStyle } from './channels'

const REFERENCE = { projectId: 'p1', referenceId: 'r1' }
const SCENE_IMAGE = 'assets/projects/p1/scenes/s1/a.png'
const PICTURE = await aPicture('teal', 100, 80)

async function start(reference = SCENE_IMAGE) {
  const { cloud, model } = await startModelClient()
  const crop = { x: 0, y: 0, width: 0, height: 0 }
  const held = {
    id: 'r1',
    sourcePath: reference,
    cleanPath: reference,
    role: 'prop' as const,
    enabled: true,
    crop,
  }
  const { store, channels } = await openSeededWorkspace(
    aPayload({
      sceneLocations: [{ id: 's1', name: '客栈', sceneImages: [SCENE_IMAGE] }],
      visualStyleProfile: { ...createCustomVisualStyleProfile(), references: [held] },
    }),
  )
  for (const path of [SCENE_IMAGE, reference]) await store.assets.saveBufferToAsset(PICTURE, path)
  startVisualStyle({ channels, workspace: store, model })
  return {
    cloud,
    invoke: channels.invoke,
    exists: (path: string) => existsSync(store.assets.assetFilePathFromRelative(path)),
  }
}

test('a crop stays inside the picture as it is shown', async () => {
  const { invoke } = await start()
  const turned = await sharp(PICTURE).withMetadata({ orientation: 6 }).jpeg().toBuffer()
  const save = (bytes: Buffer, x: number, width: number) =>
    invoke('saveVisualStyleReferenceImage', {
      ...REFERENCE,
      dataUrl: pngDataUrl(bytes),
      crop: { x, y: 0, width, height: 0 },
    })

  expect(await save(PICTURE, 500, 20)).toMatchObject({ crop: { x: 99, width: 1, height: 80 } })
  expect(await save(turned, 10, 500)).toMatchObject({
    crop: { x: 10, width: 70, height: 100 },
    sourcePath: expect.stringMatching(/\.jpg$/),
  })
  expect(await save(Buffer.from('no picture'), 0, 0)).toMatchObject({ error: '参考图数据无效' })
})

test('a file outside the reference’s folder is neither deleted nor shown to the model', async () => {
  const { invoke, exists } = await start()
  const saved = await invoke('saveVisualStyleReferenceImage', { ...REFERENCE, dataUrl: pngDataUrl(PICTURE) })
  const paths = [saved.success ? saved.cleanPath : '', SCENE_IMAGE]

  expect(await invoke('deleteVisualStyleReferenceImages', { ...REFERENCE, paths })).toMatchObject({
    error: '只能删除当前项目当前参考图目录中的图片',
  })
  expect(paths.map(exists)).toEqual([true, true])
  expect(await invoke('analyzeVisualStyleReferences', { settings: {}, projectId: 'p1' })).toMatchObject({
    error: expect.stringContaining('自定义视觉圣经分析失败：参考图路径不属于当前项目的视觉风格目录。'),
  })
})

test('an analysis is taken in the shapes that models give it', async () => {
  const { cloud, invoke } = await start('assets/projects/p1/visual-style/r1/clean.png')
  const bible = {
    ...{ name: '雾港', render_mode: 'Live_Action', shared_prompt: ['胶片颗粒', '灰蓝'], negativePrompt: '水印' },
    scene: { prompt: '石板', lighting: '侧光', palette: { 主色: '#112233' }, atmosphere: '薄雾', camera: '平视' },
    character: { prompt: '素颜', skin: '自然', hair: '短发', costume: '呢料' },
    ...{ propPrompt: '黄铜', palettePrompt: ['一、整体偏冷', '二、主色 #112233'] },
  }
  const reply = JSON.stringify({ 视觉圣经: bible })
  cloud.queueReply('*', reply, reply.slice(0, -12))

  expect(await invoke('analyzeVisualStyleReferences', { settings: {}, projectId: 'p1' })).toMatchObject({
    analysis: {
      renderMode: 'live-action',
      sharedPrompt: expect.stringMatching(/胶片颗粒\s*灰蓝/),
      scene: { palette: expect.stringContaining('#112233') },
      palettePrompt: expect.stringMatching(/一、整体偏冷\n二、主色 #112233/),
    },
  })
  expect(await invoke('analyzeVisualStyleReferences', { settings: {}, projectId: 'p1' })).toMatchObject({
    analysis: { renderMode: 'live-action', character: { hair: '短发' }, propPrompt: '黄铜' },
  })
})

test('a palette is read from uploads and the scene’s own pictures only', async () => {
  const { cloud, invoke } = await start()
  const ask = (more: object = {}) =>
    invoke('extractSceneColorPalettePrompt', {
      settings: {},
      projectId: 'p1',
      sceneId: 's1',
      prompt: '取色',
      imagePath: SCENE_IMAGE,
      imagePaths: [SCENE_IMAGE],
      ...more,
    })
  const uploads = (count: number) => ({
    referenceImageDataUrls: Array.from({ length: count }, (_, index) => `${pngDataUrl(PICTURE)}${index}`),
  })

  const sample = await ask()
  const plan = sample.success ? sample.prompt : ''
  expect(PALETTE_PLAN_SECTIONS.filter((section) => !plan.includes(section))).toEqual([])
  expect(paletteHexValues(plan)).toHaveLength(11)
  expect(await ask({ sceneId: '' })).toMatchObject({
    error: '只能从当前项目已保存的场景图或场景/共享视觉参考图提取色卡提示词',
  })
  expect(await ask(uploads(10))).toMatchObject({ error: '场景色卡每次最多综合 10 张参考图片' })
  cloud.queueReply(
    '*',
    `好的，以下是色卡：\n\`\`\`text\n${plan}\n\`\`\`\n希望对您有所帮助！`,
    '```\n```',
    '抱歉，我无法处理这些图片。',
  )
  expect(await ask()).toMatchObject({ prompt: plan })
  expect(await ask()).toMatchObject({
    error: expect.stringContaining('没有返回可用的色卡提示词。请确认当前文字模型支持图片理解。'),
  })
  expect(await ask()).toMatchObject({ error: expect.stringContaining('模型拒绝了这次请求：抱歉') })
})
