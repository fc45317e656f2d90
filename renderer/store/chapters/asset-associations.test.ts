import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { newCharacter } from '@shared/characters/editing'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { expect, it } from 'vitest'
import { pass, useFakeClock } from '../testing'

useFakeClock()

const [A, B] = ['a', 'b'].map((name) => `assets/projects/p1/characters/x:1/${name}.png`) as [string, string]
const KEY = 'character:x:1'

async function openEpisode() {
  const library = libraryOf(2, 1)
  library.workspaces.p1!.characters = [newCharacter({ id: 'x:1', name: '林晚', characterImages: [A, B] }, [])]
  const started = await startStore(library)
  const stored = () => started.host.chapter('p1', 'p1-c2')?.assetAssociationOverrides
  return { ...started, stored }
}

it('keeps one picture per asset and segment, on disk, also after another project was opened', async () => {
  const { store, stored } = await openEpisode()
  const segment = { documentId: 'd', segmentText: '视频01' }
  store.openProject('p2')
  for (const choice of [
    { assetKey: KEY, imagePath: A },
    { assetKey: KEY, imagePath: A, ...segment },
    { assetKey: KEY, imagePath: B },
  ])
    await store.setEpisodeImageOverride('p1', 'p1-c2', choice)
  expect(stored()?.imageOverrides).toEqual([
    { assetKey: KEY, imagePath: A, ...segment },
    { assetKey: KEY, imagePath: B },
  ])
  await store.setEpisodeImageOverride('p1', 'p1-c2', { assetKey: KEY, imagePath: null })
  expect(stored()?.imageOverrides).toHaveLength(1)

  // The author has corrected the segment since.
  const segmentText = '视频01，雨停了'
  const edited = { assetKey: KEY, documentId: 'd', segmentText, episodeSegments: [segmentText], imagePath: null }
  await store.setEpisodeImageOverride('p1', 'p1-c2', edited)
  expect(stored()?.imageOverrides).toEqual([])
})

it.each([
  ['p1-c9', { assetKey: KEY, imagePath: A }, '未找到当前项目的分集'],
  ['p1-c2', { assetKey: KEY, imagePath: A, documentId: 'd' }, '图片覆盖参数无效'],
  ['p1-c2', { assetKey: 'prop:x:1', imagePath: A }, '所选图片已删除或不属于当前项目资产'],
])('refuses a choice for %s: %j', async (chapterId, choice, error) => {
  const { store, stored } = await openEpisode()
  await expect(store.setEpisodeImageOverride('p1', chapterId, choice)).rejects.toThrow(error)
  expect(stored()).not.toHaveProperty('imageOverrides')
})

it('lists a picture with the episode for which it was made, once, also in a book that is on the shelf', async () => {
  const { store, host } = await startStore(libraryOf(1, 1))
  const image = { id: 't', name: '门.png', path: 'assets/projects/p2/t.png', createdAt: '2026-01-01T00:00:00.000Z' }
  expect(store.projectWorkspaces).not.toHaveProperty('p2')
  await store.addTemporaryImages('p2', 'p2-c1', [image])
  await store.addTemporaryImages('p2', 'p2-c1', [{ ...image, id: 'again' }])
  await pass(5000)
  const stored = host.chapter('p2', 'p2-c1')
  expect(stored?.assetAssociationOverrides.temporaryImages).toEqual([image])
  expect(stored?.content).toBe('<p>正文1</p>')
  await expect(store.addTemporaryImages('p2', 'p2-c9', [image])).rejects.toThrow('分集已不存在，图片没有加入临时素材')
})

it('sends changed associations, and nothing when they come to the same', async () => {
  const { store, host, stored } = await openEpisode()
  store.updateChapterAssetAssociationOverrides('p1-c2', normalizeChapterAssetAssociationOverrides())
  await pass(5000)
  expect(host.api.mutateWorkspaceBatch).not.toHaveBeenCalled()
  const overrides = normalizeChapterAssetAssociationOverrides({ includedCharacterIds: ['x:1'] })
  store.updateChapterAssetAssociationOverrides('p1-c2', overrides)
  await pass(5000)
  expect(stored()).toEqual(overrides)
})

it('keeps what another window has chosen for the same episode, whenever that is heard of', async () => {
  const { store, host, stored } = await openEpisode()
  const choose = (choice: object) =>
    normalizeChapterAssetAssociationOverrides({ includedCharacterIds: ['x:1'], ...choice })
  host.chapter('p1', 'p1-c2')!.assetAssociationOverrides = choose({ excludedPropItemIds: ['p'] })
  store.updateChapterAssetAssociationOverrides(
    'p1-c2',
    normalizeChapterAssetAssociationOverrides({ includedSceneLocationIds: ['s'] }),
  )
  await pass(5000)
  expect(stored()).toEqual(choose({ excludedPropItemIds: ['p'], includedSceneLocationIds: ['s'] }))
})
