import { describe, expect, test } from 'vitest'
import { normalizeSceneAssetStateForSave, sceneShouldRunAsDerivedState } from './asset-state'
import { buildSceneBatchFamilyPlans, resolveBatchScopeLabel } from './batch-plan'
import { withSceneContinuity } from './continuity'
import type { SceneGenerationInput } from './image-prompt'
import { uniqueStrings } from './lists'
import { normalizeSceneFamilies, normalizeSceneLocation } from './normalize'
import { sceneStateVariantFields } from './state-variant'

const scene = (id: string, familyId: string, fields = {}) =>
  normalizeSceneLocation({ id, name: id, familyId, ...fields }, 0)
const from = (baseSceneId: string) => ({ assetState: { isBaseState: false, baseSceneId, timeState: '入夜' } })

const rain = scene('雨夜', 'inn', from('大堂'))
const hall = scene('大堂', 'inn', { visualDescription: '木楼', sceneImages: ['hall.png'] })
const sceneLocations = [
  rain,
  scene('后院', 'inn'),
  hall,
  scene('雾', 'pier', from('码头')),
  scene('码头', 'pier', { sceneImages: ['pier.png'] }),
]
const sceneFamilies = normalizeSceneFamilies(
  [
    { id: 'inn', name: '客栈', baseSceneId: '大堂' },
    { id: 'pier', name: '南港', spatialBlueprint: { referenceStyleMode: 'reference-only' } },
  ],
  sceneLocations,
)

test('only a state that is marked as derived and names a base is derived', () => {
  const states = [
    { isBaseState: false, baseSceneName: '大堂' },
    { isBaseState: false, baseSceneId: ' ' },
    { isBaseState: true, baseSceneId: '大堂' },
  ]
  expect(states.map((assetState) => sceneShouldRunAsDerivedState({ assetState }))).toEqual([true, false, false])
  expect(normalizeSceneAssetStateForSave({ ...rain.assetState, isBaseState: true }, '雨夜')).toMatchObject({
    baseSceneId: '雨夜',
    inheritedFromSceneId: '',
  })
})

test('titles that differ only in width, case or blanks are one; punctuation tells them apart', () => {
  expect(uniqueStrings([' 第１章 A', '第1章a', undefined, '1.1', '11'])).toEqual(['第１章 A', '1.1', '11'])
})

test.each([
  [{ mode: 'missing' }, '全部场景', ['后院 | 雨夜', '雾 | ']],
  [{ mode: 'all', scopeFamilyId: 'pier' }, '“南港”族组', ['码头,雾 | ']],
  [{ mode: 'families', scopeFamilyId: 'pier', checkedFamilyIds: ['inn'] }, '“客栈”族组', ['大堂,后院 | 雨夜']],
  [{ mode: 'families', checkedFamilyIds: ['gone'] }, '所选场景族组', []],
])('a batch of %j', (given, label, expected) => {
  const choice = { scopeFamilyId: '', checkedFamilyIds: [], ...given }
  const plans = buildSceneBatchFamilyPlans({ sceneFamilies, sceneLocations }, choice)
  const told = plans.map(({ bases, derived }) => [bases, derived].map((list) => list.map(({ id }) => id)).join(' | '))
  expect([resolveBatchScopeLabel(sceneFamilies, choice), told]).toEqual([label, expected])
})

describe('the references of a derived state', () => {
  const inputOf = (familyIndex: number, styleReferencePaths: string[]): SceneGenerationInput => ({
    ...{
      projectTitle: '',
      projectGenre: '',
      unifiedStylePrefix: '',
      worldviewEntries: [],
      settings: {},
      profile: null,
    },
    scenes: sceneLocations,
    family: sceneFamilies[familyIndex],
    styleReferencePaths,
    palette: { source: 'project', label: '', prompt: '', imagePath: 'palette' },
  })
  const order = { prompt: '画面', mode: 'nine-grid', scene: rain } as const

  test('begin with the picture of its base, which it cannot do without', () => {
    const input = inputOf(0, ['style', 'palette'])
    expect(withSceneContinuity(order, input, { image: 'base' })).toEqual({
      prompt: expect.stringMatching(/^基于这张基础状态场景图生成目标状态的九宫格分镜板[\s\S]*\n画面$/),
      imagePaths: ['base', 'style', 'palette'],
    })
    expect(() => withSceneContinuity(order, input, {})).toThrow('雨夜依赖的基础图尚未生成')
    expect(() => withSceneContinuity(order, input, undefined)).toThrow('雨夜缺少基础状态依赖')
  })

  test('are one style picture and the palette in a reference-only family', () => {
    expect(withSceneContinuity(order, inputOf(1, ['one', 'two', 'palette']), { image: 'base' })).toEqual({
      prompt: '画面',
      imagePaths: ['one', 'palette'],
    })
    expect(() => withSceneContinuity(order, inputOf(1, ['palette']), undefined)).toThrow('色卡不能代替风格参考图')
  })
})

test('a variant of a derived state keeps its base, and its time unless it names another', () => {
  const stateAfter = (instruction: string) => sceneStateVariantFields(rain, instruction, sceneLocations).assetState
  expect(stateAfter('被大火烧毁')).toMatchObject({
    baseSceneId: '大堂',
    inheritedFromSceneId: '雨夜',
    timeState: '入夜',
  })
  for (const moment of ['黄昏下雨', '深夜停电']) expect(stateAfter(moment).timeState).toBe(moment)
  expect(stateAfter('日式风格').timeState).toBe('入夜')
})
