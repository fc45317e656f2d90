import { applyAssetAutoPlanToWorkspace } from '@shared/extraction/auto-plan'
import { rememberingDeletions } from '@shared/extraction/deletions'
import { mergeExtractedCharacters } from '@shared/extraction/review/character-candidates'
import { createEmptyAssetExtractionState } from '@shared/extraction/state'
import type { AssetExtractionType } from '@shared/extraction/types'
import { aCharacter, aWorkspace } from '@shared/testing/builders'
import { aFoundAppearance, aFoundCharacter, aFoundProp, aFoundScene } from '@shared/testing/extraction'
import { expect, it } from 'vitest'
import { anAssetResult } from '../testing'
import { HOLD_REASONS } from './holds'
import { planAutomaticAssets } from './plan'
import { snapshotAssets } from './plan-request'
import { readLongTextAssetProjection } from './projection'

const BOOK = aWorkspace({ characters: [aCharacter({ id: 'lin', name: '林晚', tags: [{ label: '别名：阿晚' }] })] })

/** Applies the plan too, since that checks every reference in it. */
function imported(
  assetType: AssetExtractionType,
  groups: Parameters<typeof anAssetResult>[1],
  unresolved?: string[],
  book = BOOK,
) {
  const data = anAssetResult(assetType, groups, unresolved)
  const plan = planAutomaticAssets({
    ...{ projectId: 'p1', jobId: 'ltd_1', resultId: 'result', assetType, chapters: [] },
    projection: readLongTextAssetProjection(data)!,
    sidecar: data.assetReviewSidecar,
    ...snapshotAssets(book),
  })
  const unmarked = { ...book, assetExtractionState: createEmptyAssetExtractionState() }
  return { ...plan, book: applyAssetAutoPlanToWorkspace(unmarked, assetType, '[]', plan, [], new Set()) }
}

it('holds namesakes and unresolved people with their looks, and adds nobody twice', () => {
  const groups: Parameters<typeof imported>[1] = {
    characters: ['老周/阿晚', '船夫', '张三', '张三'].map((name, at) => [aFoundCharacter(name), `e${at}`]),
    appearances: [
      [aFoundAppearance('老周/阿晚', '夜行衣'), 'look0', 'e0'],
      [aFoundAppearance('船夫', '蓑衣'), 'look1', 'e1'],
    ],
  }
  const { receipt, characters, book } = imported('characters', groups, ['e2', 'e3'])
  expect(receipt.pendingPaths).toEqual(['characters.0', 'characters.2', 'characters.3', 'appearances.0'])
  expect(receipt.reasons).toEqual([HOLD_REASONS.sameName, HOLD_REASONS.unresolved, HOLD_REASONS.parent])
  expect(characters).toMatchObject([{ name: '船夫', appearanceVariants: [{ isBase: true }, { name: '蓑衣' }] }])

  const again = imported('characters', groups, ['e2', 'e3'], book)
  expect(again.characters).toEqual([])
  expect(again.receipt.reasons).toContain(HOLD_REASONS.occupiedId)
})

it('takes sworn brothers for two, though both are called so, and asks about him whom the text only calls so', () => {
  const tags = ['二弟', '段公子'].map((name) => ({ label: `别名：${name}` }))
  const book = aWorkspace({ characters: [aCharacter({ id: 'duan', name: '段誉', tags })] })
  const found = [['虚竹', '二弟'], ['二弟'], ['镇南王世子', '段公子']] as const
  const characters = found.map(([name, ...aliases], at): [ReturnType<typeof aFoundCharacter>, string] => [
    aFoundCharacter(name, { aliases }),
    `e${at}`,
  ])
  const plan = imported('characters', { characters }, [], book)
  expect(plan.receipt.pendingPaths).toEqual(['characters.1', 'characters.2'])
  expect(plan.characters).toMatchObject([{ name: '虚竹' }])
})

it('asks about whom the author has deleted', () => {
  const left = rememberingDeletions(BOOK, { ...BOOK, characters: [] })
  const plan = imported(
    'characters',
    {
      characters: [
        [aFoundCharacter('林晚'), 'e0'],
        [aFoundCharacter('船夫'), 'e1'],
      ],
    },
    [],
    left,
  )
  expect(plan.receipt).toMatchObject({ pendingPaths: ['characters.0'], reasons: [HOLD_REASONS.deleted] })
})

it('asks about whom the job takes for a card, though the text never calls him so, and leads him there', () => {
  const book = aWorkspace({ characters: [aCharacter({ id: 'shen', name: '沈怀远' })] })
  const marquis = { ...aFoundCharacter('侯爷'), longTextIdentityId: 'e0' }
  const result = (knownName: string) => {
    const { assetReviewSidecar, ...data } = anAssetResult('characters', { characters: [[marquis, 'e0']] })
    const [identity] = assetReviewSidecar.candidateIdentities
    return { ...data, assetReviewSidecar: { ...assetReviewSidecar, candidateIdentities: [{ ...identity, knownName }] } }
  }
  const held = (knownName: string) => {
    const data = result(knownName)
    const projection = readLongTextAssetProjection(data)!
    const { receipt } = planAutomaticAssets({
      ...{ projectId: 'p1', jobId: 'ltd_1', resultId: 'result', assetType: 'characters', chapters: [] },
      ...{ projection, sidecar: data.assetReviewSidecar },
      ...snapshotAssets(book),
    })
    const [row] = mergeExtractedCharacters(projection.characters, book.characters)
    return [...receipt.reasons, row?.name, row?.mergeTargetId]
  }
  expect(held('沈怀远')).toEqual([HOLD_REASONS.sameName, '侯爷', 'shen'])
  expect(held('别人')).toEqual(['侯爷', ''])
})

it('links scenes to family and base, and lets a hold spread both ways', () => {
  const family = (name: string) => ({ name, description: '', sharedVisualRules: '', baseSceneName: '', sourceRefs: [] })
  const ruin = (name: string) =>
    aFoundScene(name, name, { isBaseState: false, baseSceneName: name, stateLabel: '火灾后废墟' })
  const { sceneLocations, sceneFamilies, receipt } = imported(
    'scenes',
    {
      scenes: [
        [ruin('张家'), 's0', 'f0'],
        [aFoundScene('张家', '张家'), 's1', 'f0'],
        [aFoundScene('渡口', '渡口'), 's2'],
        [aFoundScene('李家', '李家'), 's3', 'f1'],
        [ruin('李家'), 's4', 'f1'],
      ],
      sceneFamilies: [
        [family('张家'), 'f0'],
        [family('李家'), 'f1'],
      ],
    },
    ['s3'],
  )
  expect(receipt.pendingPaths).toEqual(['scenes.3', 'scenes.4', 'sceneFamilies.1'])
  expect(sceneLocations).toHaveLength(3)
  const { id, baseSceneId } = sceneFamilies.find(({ name }) => name === '张家')!
  expect(sceneLocations.at(-1)).toMatchObject({ familyId: id, assetState: { isBaseState: false, baseSceneId } })
})

it('gives a prop its holder only where the name leads to one character', () => {
  const { propItems, receipt } = imported('props', {
    props: [
      [aFoundProp('铜钥匙', { holderName: '无名氏' }), 'p0'],
      [aFoundProp('油灯', { holderName: '阿晚' }), 'p1'],
    ],
  })
  expect(receipt).toMatchObject({ pendingPaths: ['props.0'], reasons: [HOLD_REASONS.propLink] })
  expect(propItems).toMatchObject([{ name: '油灯', characterIds: ['lin'] }])
})
