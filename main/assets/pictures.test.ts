import { startTestAi } from '@main/ai/testing'
import { aPayload } from '@shared/testing/builders'
import { normalizeVisualStyleProfile } from '@shared/visual-style/normalize-profile'
import { waitUntil } from '@tests/waits'
import { expect, test, vi } from 'vitest'
import { registerPictureChannel } from './picture-channel'
import { AN_ORDER, aPicture, ONE_OF_EACH, pngDataUrl, startTestAssets } from './testing'

test('a cover is recorded, and again under the same id once its picture is archived', async () => {
  const sourceUrl = 'https://example.test/images/42'
  const { service, channels, runs } = startTestAi([], [], {
    archiveRunOutput: async (output) => ({ ...output, media: [{ kind: 'image', url: 'cloud-asset://42' }] }),
  })
  registerPictureChannel({
    ...service,
    channels,
    orders: { awaiting: (_order, make, { store }) => make().then(store) },
    generateImage: async () => ({ dataUrl: 'data:image/png;base64,AAAA', sourceUrl }),
    storePalette: vi.fn(),
  })
  const paint = (prompt: string) =>
    channels.invoke('generateImage', { projectId: 'p1', prompt, settings: { imageModel: 'painter' } })
  await paint('雪夜')
  await waitUntil(() => runs.length === 2)
  expect(await paint(' ')).toEqual({ success: false, error: '图片生成提示词不能为空。', refused: false })
  expect(runs).toMatchObject([
    { task: 'cover-generate', model: 'painter', output: { text: '封面图片已生成', media: [{ url: sourceUrl }] } },
    { id: runs[0]?.id, output: { media: [{ url: 'cloud-asset://42' }] } },
    { status: 'error', diagnostic: { stage: 'local-preparation' } },
  ])
})

test('a picture of a variant stands with it, whoever waits for it by then', async () => {
  const variant = { id: 'winter', name: '冬装', kind: 'costume' }
  const characters = [{ id: 'character', name: '林晚', appearanceVariants: [variant] }]
  const { invoke, load, stored, channels } = await startTestAssets(aPayload({ characters }))
  const dataUrl = pngDataUrl(await aPicture('red'))
  const saved = await invoke('saveCharacterAssetImage', { projectId: 'p1', characterId: 'character', dataUrl })
  const [imagePath = ''] = saved.success ? saved.images : []
  await load('reloaded')
  const target = { entityType: 'character', entityId: 'character', variantId: 'winter' } as const
  await invoke('editGraphAssetImage', { ...AN_ORDER, ...target, imagePath, storeAs: 'picture' })

  const [character] = (await stored()).workspaces.p1!.characters
  expect(character?.characterImages).toEqual([imagePath, ...character!.appearanceVariants[0]!.images])
  const [told] = channels.events('onWorkspacePatch').flatMap(({ changes }) => changes)
  expect(told?.payload).toMatchObject({ appearanceVariants: [{ images: [/task/] }] })
})

test('a palette and a scene in a new state are kept by the host, and reach a page that did not ask for them', async () => {
  const visualStyleProfile = normalizeVisualStyleProfile({
    renderMode: 'live-action',
    projectPalette: { prompt: '11 种颜色' },
  })
  const { invoke, load, stored, channels } = await startTestAssets(aPayload({ ...ONE_OF_EACH, visualStyleProfile }))
  const dataUrl = pngDataUrl(await aPicture('red'))
  const saved = await invoke('saveSceneAssetImage', { projectId: 'p1', sceneId: 'scene', dataUrl })
  const imagePath = saved.success ? saved.images[0] : ''
  await load('reloaded')

  const paletteOf = { entityType: 'visual_style_profile', entityId: '' } as const
  const palette = await invoke('generateImage', { ...AN_ORDER, paletteOf })
  const variant = await invoke('upscaleSceneAssetImage', {
    ...AN_ORDER,
    sceneId: 'scene',
    imagePath,
    newState: ' 雨夜 ',
  })
  expect(variant).toMatchObject({ result: { sceneName: '客栈-雨夜' } })

  const { sceneLocations, visualStyleProfile: profile } = (await stored()).workspaces.p1!
  const projectPalette = { prompt: '11 种颜色', enabled: false, imagePath: palette.success && palette.result.savedPath }
  expect(profile).toMatchObject({ projectPalette })
  expect(sceneLocations).toMatchObject([{ sceneImages: [imagePath] }, { name: '客栈-雨夜', sceneImages: [/task/] }])
  const records = channels.events('onWorkspacePatch').flatMap(({ changes }) => changes.map(({ payload }) => payload))
  expect(records[0]).toMatchObject({ visualStyleProfile: { projectPalette } })
  expect(records.at(-1)).toMatchObject(sceneLocations[1]!)
})
