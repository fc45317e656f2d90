import { resolveEpisodeAssetAssociations } from '@shared/episodes/resolve'
import { propLinkFinder } from '@shared/extraction/review/prop-writes'
import { aFoundScene } from '@shared/testing/extraction'
import { expect, it } from 'vitest'
import { mergeExtractedScenes, NEW_SCENE_TARGET } from '../extraction/review/scene-candidates'
import { mergeExtractedFamilies } from '../extraction/review/scene-families'
import type { SceneLibrary } from './batch-plan'
import { updatedSceneFamily, withNewScene, withUpdatedScene } from './editing'
import { withFormerNames } from './former-names'

type Library = Parameters<typeof withNewScene>[0]

const withScene = (held: Library, id: string, name: string, familyId?: string): Library => ({
  ...held,
  ...withNewScene(held, { id, name, familyId }).lists,
})
const renamed = ({ sceneFamilies, sceneLocations }: Library, id: string, name: string): Library => ({
  sceneFamilies: sceneFamilies.map((family) => (family.id === id ? updatedSceneFamily(family, { name }) : family)),
  sceneLocations: withUpdatedScene(sceneLocations, id, { name }, sceneFamilies),
})

const NOTHING: Library = { sceneFamilies: [], sceneLocations: [] }
const INN = renamed(withScene(NOTHING, 'inn', '客栈'), 'inn', '悦来客栈')

/** Which scenes the script, an extraction and a found prop mean by 客栈. */
function meantBy(library: SceneLibrary & Library, name = '客栈', familyName = name) {
  const { scenes } = resolveEpisodeAssetAssociations({
    characters: [],
    scenes: library.sceneLocations,
    chapterPlainText: `1-1 夜 内 ${name}`,
  })
  const candidates = mergeExtractedScenes([aFoundScene(name, familyName)], library)
  return {
    script: scenes.map(({ id }) => id).join(),
    extraction: candidates[0]?.mergeTargetId,
    family: mergeExtractedFamilies([], candidates, library.sceneFamilies)[0]?.familyId,
    prop: propLinkFinder({ ...library, characters: [] })({ sceneName: name }).sceneId,
  }
}

it('finds a renamed scene by the name that the text still has, also once its family is renamed too', () => {
  const found = { script: 'inn', extraction: 'inn', family: 'family-inn', prop: 'inn' }
  expect(meantBy(INN)).toEqual(found)
  expect(meantBy(INN, '悦来客栈', '客栈')).toEqual(found)
  expect(meantBy(renamed(INN, 'family-inn', '悦来客栈'))).toEqual(found)
  expect(meantBy(renamed(INN, 'inn', '客栈'))).toEqual(found)
})

it('finds the rooms of a renamed place', () => {
  const place = withScene(withScene(NOTHING, 'inn', '客栈'), 'hall', '大堂', 'family-inn')
  expect(meantBy(renamed(place, 'family-inn', '龙门'), '大堂', '客栈')).toMatchObject({
    extraction: 'hall',
    family: 'family-inn',
  })
})

it('means another scene by the name once that bears it', () => {
  expect(meantBy(withScene(INN, 'other', '客栈'))).toMatchObject({
    script: 'other',
    extraction: 'other',
    prop: 'other',
  })
})

it('finds a scene by each of its names after two renamings, also where two have exchanged theirs', () => {
  const twice = renamed(INN, 'inn', '龙门客栈')
  for (const name of ['客栈', '悦来客栈', '龙门客栈']) expect(meantBy(twice, name)).toMatchObject({ extraction: 'inn' })

  const rooms = withScene(withScene(NOTHING, 'one', '东厢'), 'two', '西厢')
  const exchanged = renamed(renamed(rooms, 'one', '西厢'), 'two', '东厢')
  expect(meantBy(exchanged, '东厢')).toMatchObject({ script: 'two', extraction: 'two', prop: 'two' })
  expect(meantBy(exchanged, '西厢')).toMatchObject({ script: 'one', extraction: 'one', prop: 'one' })
})

it('forgets a name that every other text would hold, and one that was taken back', () => {
  const namesOf = (library: Library) => withFormerNames(library.sceneLocations)[0]?.aliases
  for (const name of ['店', '新场景']) {
    expect(namesOf(renamed(withScene(NOTHING, 'inn', name), 'inn', '客栈'))).toEqual([])
  }
  expect(namesOf(renamed(INN, 'inn', '客栈'))).toEqual(['悦来客栈'])
})

it('leaves a place of its own to whoever says so', () => {
  const [row] = mergeExtractedScenes([aFoundScene('客栈', '龙门')], INN)
  expect(row?.mergeTargetId).toBe(NEW_SCENE_TARGET)
})
