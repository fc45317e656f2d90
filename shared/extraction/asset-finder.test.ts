import { expect, it } from 'vitest'
import { assetFinder, knownAssetsOf } from './asset-finder'

it('means the room that is in the house, and only without one that which the author has moved out', () => {
  const moved = { id: 'moved', name: '客厅', familyId: '周家', formerFamilies: ['林家'] }
  const findAmong = (...sceneLocations: (typeof moved)[]) => {
    const sceneFamilies = ['周家', '林家'].map((id) => ({ id, name: id }))
    const { scenes } = knownAssetsOf({ sceneFamilies, sceneLocations, characters: [], propItems: [] })
    return assetFinder('scenes', scenes)({ name: '客厅', families: ['林家'] })?.id
  }
  expect(findAmong(moved)).toBe('moved')
  expect(findAmong(moved, { id: 'new', name: '客厅', familyId: '林家', formerFamilies: [] })).toBe('new')
})
