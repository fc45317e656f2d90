import { expect, it } from 'vitest'
import { comparedSceneState, type ExtractedSceneIdentity, normalizeExtractedSceneAssetIdentity } from './base-state'
import { buildSceneIdentityKey, resolveSceneIdentityStateBucket, type SceneIdentityInput } from './identity'

it.each([
  ['主体被焚毁', 'destroyed'],
  ['火灾后一二三四五六废墟', 'destroyed'],
  ['火灾后一二三四五六七废墟', 'stable'],
  ['火災後的廢墟狀態', 'destroyed'],
  ['暴富后重建', 'rebuilt'],
  ['空间功能发生根本转换', 'function-changed'],
  ['生活水平发生巨大变化，家具全部置换', 'wealth-overhaul'],
  ['面貌一新，一夜暴富', 'wealth-overhaul'],
  ['雨夜', 'stable'],
])('the state %s is %s', (stateLabel, bucket) => {
  expect(resolveSceneIdentityStateBucket({ stateLabel })).toBe(bucket)
})

it.each<[SceneIdentityInput, string]>([
  [{ sceneName: 'Ａ座 · 厨房', familyName: '老宅' }, 'scene:v1:老宅:a座厨房:stable:base'],
  [{ sceneName: '厨房', familyName: '张家厨房' }, 'scene:v1:__named__:厨房:stable:base'],
  [{ sceneName: '厨房', assetState: { stateLabel: '废墟状态' } }, 'scene:v1:__unscoped__:厨房:destroyed:'],
  [
    { sceneName: '厨房', assetState: { isBaseState: false, stateLabel: '婚宴', changedElements: ['红绸', '喜字'] } },
    'scene:v1:__unscoped__:厨房:stable:婚宴红绸喜字',
  ],
  [
    { sceneName: '', assetState: { sourceEntityId: ' e:1 ', isBaseState: false } },
    'scene:source:v1:e%3A1:stable:derived:stable',
  ],
  [{ sceneName: '——' }, ''],
])('keys %j as %s', (input, key) => {
  expect(buildSceneIdentityKey(input)).toBe(key)
})

it.each<[ExtractedSceneIdentity, string]>([
  [{ name: '老宅-雨夜-争吵', familyName: '老宅' }, '老宅'],
  [{ name: '老宅 · 厨房：做饭', familyName: '老宅' }, '老宅-厨房'],
  [{ name: '雨夜', familyName: '老宅' }, '雨夜'],
  [{ name: '王府-议事厅', familyName: '王府' }, '王府-议事厅'],
  [{ name: '圣·乔治大教堂', familyName: '旧城' }, '圣·乔治大教堂'],
  [{ name: '王府-熬药房-熬药', familyName: '王府' }, '王府-熬药房'],
  [{ name: '院子', familyName: '老宅', familyRole: 'Main_Location' }, '老宅'],
  [{ name: '老宅-雨夜', familyName: '老宅', assetState: { stateLabel: '火灾后的废墟' } }, '老宅-雨夜'],
])('names the candidate %j %s', (candidate, name) => {
  expect(normalizeExtractedSceneAssetIdentity(candidate).name).toBe(name)
})

it.each([
  ['烧毁后', false],
  ['改为医馆', false],
  ['坍塌后的雨夜', false],
  ['深夜停电', true],
  ['林晚疗伤时', true],
  ['夜宴', true],
  ['散场后', true],
])('a state that the model marks as lasting, %s, folds into the intact place: %s', (stateLabel, isFolded) => {
  const scene = { name: '张家堂屋', familyName: '张家', assetState: { isBaseState: false, stateLabel } }
  expect(normalizeExtractedSceneAssetIdentity(scene).assetState?.isBaseState).toBe(isFolded)
})

it('takes a base state for the intact place unless its label tells what has become of it', () => {
  const isIntact = (stateLabel: string) => comparedSceneState({ stateLabel, isBaseState: true }).isBaseState
  const changed = [
    '烧毁后',
    '被炸毁',
    '洪水冲毁后',
    '改为医馆',
    '翻修后',
    '大火之后',
    '燒毀後',
    '被毁后',
    '抄家后',
    '改造成民宿',
  ]
  const intact = ['基础状态', '烧毁前', '尚未拆除', '废弃状态', '现代装修', '入住后', '重生后', '雨夜']
  expect([...changed, ...intact].filter(isIntact)).toEqual(intact)
})

it('folds a passing variant into the base state', () => {
  const assetState = { isBaseState: false, timeState: '', sourceEntityId: 'e1', changedElements: ['灯笼'] }
  expect(
    normalizeExtractedSceneAssetIdentity({ name: '院子', tags: ['青砖', '议事厅', '家人吃饭'], assetState }),
  ).toMatchObject({
    tags: ['青砖', '议事厅'],
    assetState: {
      isBaseState: true,
      timeState: '',
      livingStandard: '未指定',
      sourceEntityId: 'e1',
      changedElements: [],
    },
  })
})
