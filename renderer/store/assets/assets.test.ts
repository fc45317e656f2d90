import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { shownSceneFamilies } from '@shared/scenes/automatic-family'
import { normalizeSceneAssetState } from '@shared/scenes/normalize'
import { sceneStateVariantFields } from '@shared/scenes/state-variant'
import { expect, it } from 'vitest'
import { pass, settle, useFakeClock } from '../testing'

useFakeClock()

it('makes one scene of one place, and gives it a family and the family its base', async () => {
  const { store } = await startStore()
  const unnamed = store.createSceneLocation()
  expect(store.createSceneLocation({ id: 'other' })).toBe(unnamed)
  expect(store.sceneFamilies).toMatchObject([{ id: `family-${unnamed}`, name: '新场景', baseSceneId: unnamed }])

  const familyId = store.createSceneFamily({ name: ' 客栈 ' })
  const assetState = normalizeSceneAssetState({ isBaseState: false, stateLabel: '雨夜', baseSceneId: 'x' }, '大堂')
  store.createSceneLocation({ name: '大堂', familyId, assetState })
  expect(store.sceneFamilies[1]).toMatchObject({ name: '客栈', baseSceneId: '' })
  const base = store.createSceneLocation({ name: '大堂', familyId })
  expect(store.sceneFamilies[1]?.baseSceneId).toBe(base)
  expect(store.sceneLocations.map(({ assetCode, assetState }) => [assetCode, assetState.inheritedFromSceneId])).toEqual(
    [
      ['SCENE-01', ''],
      ['SCENE-02', 'x'],
      ['SCENE-03', ''],
    ],
  )

  store.updateSceneFamily(familyId, { name: '驿站' })
  store.updateSceneLocation(base, { name: ' ', description: '', visualDescription: ' 木梁 ' })
  expect(store.sceneLocations[2]).toMatchObject({
    name: '大堂',
    visualDescription: '木梁',
    identityKey: expect.stringContaining('驿站'),
  })
  expect(store.sceneLocations[2]?.description).toContain('补充这个场景')
  expect([store.clearSceneDescriptions(['gone']), store.clearSceneDescriptions([base])]).toEqual([0, 1])

  store.deleteSceneFamily(familyId)
  expect(store.sceneLocations.map(({ id }) => id)).toEqual([unnamed])
})

it('makes a second scene of one name in another family, and takes none of the two for one that names no family', async () => {
  const { store } = await startStore()
  const [zhang, li] = ['张家院子', '李家院子'].map((name) => store.createSceneFamily({ name }))
  const first = store.createSceneLocation({ name: '院子', familyId: zhang, visualDescription: '石榴树' })
  const second = store.createSceneLocation({ name: '院子', familyId: li })
  expect(store.sceneLocations).toMatchObject([
    { id: first, familyId: zhang, visualDescription: '石榴树' },
    { id: second, familyId: li },
  ])
  expect([first, second]).not.toContain(store.createSceneLocation({ name: '院子' }))
  expect(store.createSceneLocation({ name: '院子', familyId: li })).toBe(second)

  const inn = store.createSceneLocation({ name: '客栈' })
  expect(store.createSceneLocation({ name: '客栈', familyId: store.createSceneFamily({ name: '龙门客栈' }) })).toBe(inn)
})

it('what an author makes of a place goes along with it, but for what he has written there', async () => {
  const { store } = await startStore()
  const hall = store.createOwnScene({ name: '祠堂', description: '供桌', visualDescription: '青砖' })
  const derive = (from: number, state: string) =>
    store.createOwnScene(sceneStateVariantFields(store.sceneLocations[from]!, state, store.sceneLocations))
  derive(0, '雨夜')
  store.updateSceneLocation(derive(1, '停电'), { visualDescription: '烛光' })
  store.updateSceneLocation(hall, { name: '宗祠', visualDescription: '红砖' })
  expect(store.sceneLocations.map(({ name, visualDescription }) => [name, visualDescription])).toEqual([
    ['宗祠', '红砖'],
    ['宗祠-雨夜', '红砖\n状态变化：雨夜'],
    ['宗祠-雨夜-停电', '烛光'],
  ])
  const places = store.sceneLocations.map(({ familyRole, assetState }) => [familyRole, assetState.spatialArrangement])
  expect([store.sceneFamilies, places]).toMatchObject([[{ name: '宗祠' }], Array(3).fill(['宗祠', '宗祠'])])
})

it('a renamed place takes the family along that holds it alone, and is found by its new name', async () => {
  const { store } = await startStore()
  const shed = store.createSceneLocation({ name: '旧仓', familyId: store.createSceneFamily({ name: '旧仓' }) })
  store.updateSceneLocation(shed, { name: '三号库' })
  expect(store.createSceneLocation({ name: '三号库' })).toBe(shed)
  store.updateSceneLocation(shed, { name: '三号库前厅' })
  expect(store.sceneFamilies).toMatchObject([{ name: '三号库' }])
})

it('a family follows its scenes: one made for a scene alone goes when that moves, and a base that is gone is replaced', async () => {
  const { store } = await startStore()
  const hall = store.createSceneLocation({ name: '大堂', description: '八仙桌' })
  const inn = store.createSceneFamily({ name: '客栈' })
  const yard = store.createSceneLocation({ name: '后院', familyId: inn })
  store.updateSceneLocation(hall, { familyId: inn, description: '长案' })
  expect(store.sceneFamilies).toMatchObject([{ id: inn, baseSceneId: yard }])
  store.deleteSceneLocation(yard)
  expect(store.sceneFamilies).toMatchObject([{ baseSceneId: hall }])
  store.deleteSceneLocation(hall)
  const well = store.createSceneLocation({ name: '水井', familyId: inn })
  expect(store.sceneFamilies).toMatchObject([{ baseSceneId: well }])
})

it('of the families that lose their scenes, those are shown on that hold something themselves', async () => {
  const { store } = await startStore()
  const shown = () => shownSceneFamilies(store.sceneFamilies, store.sceneLocations).map(({ name }) => name)
  store.createSceneLocation({ name: '渡口', description: '石阶入水' })
  store.createSceneLocation({ name: '大堂', familyId: store.createSceneFamily({ name: '客栈' }) })
  const sourceRefs = [{ chapterTitle: '第1集', snippet: '门前积雪。', reason: '' }]
  const found = store.createSceneFamily({ name: '门前', description: '长街', sourceRefs })
  store.createSceneLocation({ name: '门前', familyId: found })
  const sharedVisualRules = '黛瓦白墙'
  store.createSceneLocation({ name: '正厅', familyId: store.createSceneFamily({ name: '祠堂', sharedVisualRules }) })
  const hut = store.createSceneLocation({ name: '草庐', description: '三间' })
  await pass(1)
  store.updateSceneFamily(`family-${hut}`, { description: '隐士的住处' })
  store.createSceneFamily({ name: '新城' })
  expect(shown()).toEqual(['渡口', '客栈', '门前', '祠堂', '草庐', '新城'])
  for (const { id } of store.sceneLocations) store.deleteSceneLocation(id)
  expect(shown()).toEqual(['祠堂', '草庐', '新城'])
  expect(store.sceneFamilies).toHaveLength(6)
})

it('writes a prop into its own project, keeps what an edit leaves out, and saves only when asked to', async () => {
  const { store, host } = await startStore(libraryOf(1, 1))
  const id = store.createPropItem({ characterIds: ['a', 'b'], description: '旧', tags: [...'abcdefghijkl'] })
  store.openProject('p2')
  store.updatePropItemInProject('p1', id, { name: ' ', description: '', propImages: [' assets/a.png ', ''] })
  await settle()
  const stored = () => host.storage.payload.workspaces.p1?.propItems[0]
  expect(stored()).toMatchObject({ name: '新道具 1', description: '', characterId: 'a', propImages: ['assets/a.png'] })
  expect([stored()?.tags.length, store.propItems]).toEqual([10, []])

  store.updatePropItemInProject('p1', id, { propImages: [] }, { persist: false, syncWorkspace: false })
  await settle()
  expect([store.getPropImagesInProject('p1', id), stored()?.propImages]).toEqual([[], ['assets/a.png']])
})
