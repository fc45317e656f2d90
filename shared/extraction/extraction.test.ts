import { sourceMarkOf } from '@shared/chapters/source-mark'
import { normalizePropItems } from '@shared/props/normalize'
import { normalizeSceneFamilies, normalizeSceneLocations } from '@shared/scenes/normalize'
import { describe, expect, it } from 'vitest'
import { type AssetAutoPlan, applyAssetAutoPlanToWorkspace } from './auto-plan'
import { buildAssetExtractionRecord, normalizeAssetExtractionState } from './state'

const target = (assetId: string) => ({ entityId: 'e', assetId })
const receipt = { jobId: 'j', resultId: 'r', targets: [target('s1')], pendingPaths: [], reasons: [] }

it('fingerprints a text whatever its white space', () => {
  expect(buildAssetExtractionRecord({ id: 'c', title: '', text: 'a\n\n b' })).toMatchObject({
    ...{ textHash: '3-4m7u2a', sourceMark: sourceMarkOf('ab') },
    textLength: 3,
  })
})

it('keeps the sound entries and receipts of a messy state, also the second time', () => {
  const state = normalizeAssetExtractionState({
    characters: { A: { chapterId: 'B', textHash: ' h ', textLength: '12', extractedAt: 't' }, C: {}, D: null },
    scenes: 'x',
    other: 1,
    autoReceipts: {
      '[p]': { scenes: receipt, props: { ...receipt, targets: [target('../x')] } },
      '[q]': {},
      p: { scenes: receipt },
    },
  })
  expect(state).toEqual({
    characters: { B: { chapterId: 'B', chapterTitle: '', textHash: 'h', textLength: 12, extractedAt: 't' } },
    scenes: {},
    props: {},
    autoReceipts: { '[p]': { scenes: receipt } },
  })
  expect(normalizeAssetExtractionState(state)).toEqual(state)
})

describe('applying an automatic plan', () => {
  const empty = { characters: [], sceneFamilies: [], sceneLocations: [], propItems: [] }
  const workspace = { ...empty, chapters: [{ id: 'c1' }], assetExtractionState: normalizeAssetExtractionState({}) }
  const scenes = (fields = {}) => normalizeSceneLocations([{ id: 's1', name: '码头', ...fields }])
  const plan: AssetAutoPlan = {
    ...empty,
    receipt,
    sceneLocations: scenes().map((scene) => ({ ...scene, familyId: undefined })),
  }

  function apply(changes: Partial<AssetAutoPlan>, { reserved = '', chapterId = 'c1', to = workspace } = {}) {
    const chapters = [buildAssetExtractionRecord({ id: chapterId, title: '第1集', text: '正文' })]
    return applyAssetAutoPlanToWorkspace(to, 'scenes', '[p]', { ...plan, ...changes }, chapters, new Set([reserved]))
  }

  it.each([
    ['implicit', {}],
    ['planned', { sceneLocations: scenes(), sceneFamilies: normalizeSceneFamilies([], scenes()) }],
  ])('adds a scene with its %s automatic family, once', (_, changes) => {
    const result = apply(changes)
    expect(result).toMatchObject({
      sceneLocations: [{ familyId: 'family-s1' }],
      sceneFamilies: [{ id: 'family-s1' }],
      assetExtractionState: { scenes: { c1: { textLength: 2 } }, autoReceipts: { '[p]': { scenes: receipt } } },
    })
    expect(apply(changes, { to: result, reserved: 's1' })).toBe(result)
    expect(workspace.assetExtractionState).toEqual({ characters: {}, scenes: {}, props: {} })
  })

  it('marks no chapter while candidates wait for review', () => {
    expect(apply({ receipt: { ...receipt, pendingPaths: ['scenes.1'] } }).assetExtractionState.scenes).toEqual({})
  })

  const strayFamily = {
    sceneFamilies: normalizeSceneFamilies([{ id: 'f', name: '港', baseSceneId: 's1' }], []),
    receipt: { ...receipt, targets: [target('s1'), target('f')] },
  }
  it.each([
    ['自动入库回执无效', { receipt: { ...receipt, jobId: ' ' } }, {}],
    ['自动入库计划包含其他类型的资产', { propItems: normalizePropItems([{ id: 'p', name: '信' }]) }, {}],
    ['自动入库资产 ID 冲突或资产无效', {}, { reserved: 's1' }],
    ['自动入库目标映射无效', { receipt: { ...receipt, targets: [target('s1'), target('s1')] } }, {}],
    ['自动入库资产缺少目标映射', { receipt: { ...receipt, targets: [] } }, {}],
    ['自动入库场景族 ID 冲突', {}, { reserved: 'family-s1' }],
    ['自动入库场景引用无效', { sceneLocations: scenes({ familyId: 'gone' }) }, {}],
    ['自动入库场景族引用无效', strayFamily, {}],
    ['自动入库章节记录无效', {}, { chapterId: 'gone' }],
  ])('refuses with %s', (message, changes, setting) => {
    expect(() => apply(changes, setting)).toThrow(message)
  })

  it('takes the props of a novel of thousands of chapters', () => {
    const propItems = normalizePropItems(Array.from({ length: 15_000 }, (_, at) => ({ id: `p${at}`, name: `信${at}` })))
    const targets = propItems.map(({ id }) => target(id))
    const whole = { ...empty, receipt: { ...receipt, targets }, propItems }
    const { assetExtractionState } = applyAssetAutoPlanToWorkspace(workspace, 'props', '[p]', whole, [], new Set())
    expect(normalizeAssetExtractionState(assetExtractionState).autoReceipts?.['[p]']?.props?.targets).toEqual(targets)
  })

  it('refuses a prop of an unknown character', () => {
    const propItems = normalizePropItems([{ id: 's1', name: '信', characterId: 'x' }], [{ id: 'x' }])
    expect(() =>
      applyAssetAutoPlanToWorkspace(workspace, 'props', '[p]', { ...empty, receipt, propItems }, [], new Set()),
    ).toThrow('自动入库道具引用无效')
  })
})
