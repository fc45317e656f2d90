import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { ASSET_KINDS } from '@shared/assets/kinds'
import type { ImageListOperation } from '@shared/images/list-operations'
import { aPayload } from '@shared/testing/builders'
import { asRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { AN_ORDER, aPicture, ONE_OF_EACH, pngDataUrl, startTestAssets } from './testing'

const { character, scene, prop } = ASSET_KINDS
const [RED, BLUE] = [pngDataUrl(await aPicture('red')), pngDataUrl(await aPicture('blue'))]
const file = (name: string) => `assets/projects/p1/props/prop/${name}.png`
const PROP = { projectId: 'p1', entityType: 'prop_item', entityId: 'prop' } as const

test('saves at once all arrive in order, past a damaged file and a repeated one', async () => {
  const { invoke, listOf, dataDirectory } = await startTestAssets()
  const answers = await Promise.all(
    [RED, BLUE.slice(0, 200), BLUE, RED].map((dataUrl) =>
      invoke('savePropAssetImage', { projectId: 'p1', propId: 'prop', dataUrl }),
    ),
  )
  const added = answers.map((answer) => answer.success && answer.addedImages)
  expect(added).toEqual([[expect.stringMatching(/prop-task-.+\.png$/)], false, [expect.any(String)], []])
  expect(listOf(prop)).toEqual([added[0], added[2]].flat())
  expect(readdirSync(join(dataDirectory, dirname(file('x'))))).toHaveLength(3)
})

test('a picture that one window uploads or removes shows in the others', async () => {
  const { invoke, channels, load } = await startTestAssets()
  const imagesTold = () =>
    channels.events('onWorkspacePatch').map(({ changes }) => changes.map(({ payload }) => asRecord(payload).propImages))
  await invoke('savePropAssetImage', { projectId: 'p1', propId: 'prop', dataUrl: RED })
  expect(imagesTold()).toEqual([])
  await load('second')
  const answer = await invoke('savePropAssetImage', { projectId: 'p1', propId: 'prop', dataUrl: BLUE })
  const images = answer.success ? answer.images : []
  await invoke('queueWorkspaceImageEntityOperation', { ...PROP, imagePatchOperation: 'remove', images: [images[0]!] })
  expect(imagesTold()).toEqual([[images], [[images[1]]]])
})

test('an inline entry becomes a file, and one that cannot stays in its place', async () => {
  const { invoke, listOf, store } = await startTestAssets()
  const unreachable = 'http://127.0.0.1:1/only-copy.png'
  const db = await store.ensureWorkspaceDb()
  db.prepare('UPDATE prop_items SET prop_images_json = ?').run(JSON.stringify([file('a'), unreachable, RED]))
  const existingImages = ['cloud-asset://p1/m1', 'blob:preview']
  await invoke('savePropAssetImage', { projectId: 'p1', propId: 'prop', dataUrl: BLUE, existingImages })
  expect(listOf(prop)).toEqual([
    ...['cloud-asset://p1/m1', file('a'), unreachable],
    ...[expect.stringMatching(/prop-preserved-\d+-3-\w{8}\.png$/), expect.stringContaining('prop-task-')],
  ])
})

test.each<[ImageListOperation, string[], string[], string[]]>([
  ['add', ['b', 'd'], [], ['a', 'b', 'c', 'd']],
  ['reorder', ['c', 'a'], [], ['c', 'a', 'b']],
  ['remove', ['a'], [], ['b', 'c']],
  ['remove', ['a'], ['b'], ['a', 'c']],
  ['replace', ['b', 'b', 'a'], [], ['b', 'a']],
])('%s of %j, removing %j, leaves %j', async (imagePatchOperation, images, removed, expected) => {
  const propItems = [{ id: 'prop', name: '铜铃', propImages: ['a', 'b', 'c'].map(file) }]
  const { invoke, listOf } = await startTestAssets(aPayload({ propItems }))
  const request = { ...PROP, imagePatchOperation, images: images.map(file), removedImages: removed.map(file) }
  expect(await invoke('queueWorkspaceImageEntityOperation', request)).toMatchObject({
    images: expected.map(file),
    operationId: expect.stringMatching(/^derived-image:[0-9a-f]{32}$/),
  })
  expect(listOf(prop)).toEqual(expected.map(file))
})

test('no list that a page read before a deletion brings the picture back', async () => {
  const stale = [file('a'), file('b')]
  const { invoke, listOf, load, save } = await startTestAssets(
    aPayload({ propItems: [{ id: 'prop', name: '铜铃', propImages: stale }] }),
  )
  const page = await load()
  await invoke('queueWorkspaceImageEntityOperation', { ...PROP, imagePatchOperation: 'remove', images: [file('b')] })
  await invoke('savePropAssetImage', { projectId: 'p1', propId: 'prop', dataUrl: RED, existingImages: stale })
  await invoke('queueWorkspaceImageEntityOperation', { ...PROP, imagePatchOperation: 'reorder', images: stale })
  page.workspaces.p1!.propItems[0]!.propImages.reverse()
  await save(page)
  expect(listOf(prop)).toEqual([file('a'), expect.stringContaining('prop-task-')])
})

test('a removal reaches variants and palettes, and a new palette survives the save of a page', async () => {
  const portrait = 'assets/projects/p1/characters/character/a.png'
  const appearanceVariants = [{ id: 'winter', name: '冬装', images: [portrait] }]
  const characters = [{ ...ONE_OF_EACH.characters[0], characterImages: [portrait], appearanceVariants }]
  const sceneFamilies = [{ id: 'family', name: '客栈' }]
  const { invoke, load, save, stored } = await startTestAssets(aPayload({ ...ONE_OF_EACH, characters, sceneFamilies }))
  const page = await load()
  async function drawPalette(entityType: 'scene_location' | 'scene_family', entityId: string) {
    const answer = await invoke('generateImage', { ...AN_ORDER, paletteOf: { entityType, entityId } })
    return (answer.success && answer.result.savedPath) || ''
  }
  const first = await drawPalette('scene_location', 'scene')
  const second = await drawPalette('scene_location', 'scene')
  const shared = await drawPalette('scene_family', 'family')
  for (const [{ kind, entityType }, image] of [
    [scene, first],
    [character, portrait],
  ] as const) {
    const entity = { projectId: 'p1', entityType, entityId: kind }
    await invoke('queueWorkspaceImageEntityOperation', {
      ...entity,
      imagePatchOperation: 'remove',
      removedImages: [image],
    })
  }
  page.workspaces.p1!.sceneLocations[0]!.colorPaletteImages = [second, first]
  await save(page)

  const project = (await stored()).workspaces.p1
  expect(project?.sceneLocations[0]?.colorPaletteImages).toEqual([second])
  expect(project?.sceneFamilies[0]?.colorPaletteImages).toEqual([shared])
  expect(JSON.stringify(project?.characters)).not.toContain(portrait)
})

test.each([
  [{ fileName: 'C:\\图\\雨\u0007夜.png' }, { asset: { name: '雨夜.png' } }],
  [{ fileName: '\u0001' }, { asset: { name: '临时素材' } }],
  [{ chapterId: 'other' }, { error: '当前项目中不存在该分集' }],
  [{ dataUrl: RED.replace('png', 'gif') }, { error: '临时素材只支持 PNG、JPEG 或 WebP' }],
  [{ dataUrl: `data:image/webp;base64,${btoa('GIF89a')}` }, { error: '临时素材不是有效的 PNG、JPEG 或 WebP 图片' }],
])('a temporary picture of an episode: %#', async (fields, expected) => {
  const { invoke, dataDirectory } = await startTestAssets(aPayload({ chapters: [{ id: 'c1', volumeId: 'v1' }] }))
  const request = { projectId: 'p1', chapterId: 'c1', dataUrl: RED, ...fields }
  const answer = await invoke('saveEpisodeTemporaryAssetImage', request)
  expect(answer).toMatchObject(expected)
  expect(existsSync(join(dataDirectory, 'assets/projects/p1/episodes/c1'))).toBe(answer.success)
})
