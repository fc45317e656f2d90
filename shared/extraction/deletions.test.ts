import { aWorkspace } from '@shared/testing/builders'
import { aFoundCharacter, aFoundProp, aFoundScene } from '@shared/testing/extraction'
import { expect, it } from 'vitest'
import { knownAssetsOf } from './asset-finder'
import { deletedAmong, rememberingDeletions, withDeletedUnselected } from './deletions'
import { mergeExtractedCharacters } from './review/character-candidates'
import { preparePropCandidates } from './review/prop-candidates'
import { mergeExtractedScenes } from './review/scene-candidates'
import { mergeAssetExtractionStatePayload, normalizeAssetExtractionState } from './state'
import type { AssetExtractionType } from './types'

const BOOK = aWorkspace({
  characters: [
    { id: 'lin', name: '林晚' },
    { id: 'waiter', name: '店小二', tags: [{ label: '别名：小顺子' }] },
  ],
  sceneFamilies: [{ id: 'zhou', name: '周家' }],
  sceneLocations: [{ id: 'hall', name: '客厅', familyId: 'zhou' }],
  propItems: [{ id: 'key', name: '钥匙', type: '工具' }],
})

type Candidates = Parameters<typeof withDeletedUnselected>[1]

const REVIEWS: Record<AssetExtractionType, (name: string, family?: string) => Candidates> = {
  characters: (name: string) => mergeExtractedCharacters([aFoundCharacter(name, { importance: 'main' })], []),
  scenes: (name: string, family = '') => mergeExtractedScenes([aFoundScene(name, family)], aWorkspace()),
  props: (name: string) => preparePropCandidates([aFoundProp(name)], []),
}

it.each<[AssetExtractionType, string, string | undefined, boolean]>([
  ['characters', '店小二', undefined, false],
  ['characters', '小顺子', undefined, false],
  ['characters', '林晚', undefined, true],
  ['scenes', '客厅', '周家', false],
  ['scenes', '客厅', '林家', true],
  ['props', '钥匙', undefined, false],
  ['props', '保险柜钥匙', undefined, true],
])('of the %s, %s (%s) comes back selected after a deletion: %s', (assetType, name, family, isSelected) => {
  const gone = { ...BOOK, characters: BOOK.characters.slice(0, 1), sceneLocations: [], propItems: [] }
  const { assetExtractionState: state } = rememberingDeletions(BOOK, gone)
  // It outlasts the disk, and a teammate whose studio knows nothing of it.
  const assetExtractionState = mergeAssetExtractionStatePayload(normalizeAssetExtractionState(state), {})
  const selectedIn = (mode: 'full' | 'gap-fill') =>
    withDeletedUnselected({ assetType, mode }, REVIEWS[assetType](name, family), { ...gone, assetExtractionState }).map(
      ({ selected }) => selected,
    )
  expect(selectedIn('full')).toEqual([isSelected])
  expect(selectedIn('gap-fill')).toEqual([true])
})

it('takes the 客厅 of no house for a deleted one only where no house has one left', () => {
  const houses = ['林家', '周家', '程家'].map((id) => ({ id, name: id }))
  const rooms = houses.map(({ id }) => ({ id: `${id}客厅`, name: '客厅', familyId: id }))
  const book = aWorkspace({ sceneFamilies: houses, sceneLocations: rooms })
  const gone = rememberingDeletions(book, { ...book, sceneLocations: book.sceneLocations.slice(1) })
  const found = [{ name: '客厅' }, { name: '客厅', families: ['林家'] }, { name: '客厅', families: ['周家'] }]
  expect(deletedAmong('scenes', found, knownAssetsOf(gone), gone.assetExtractionState.deleted)).toEqual([found[1]])
})
