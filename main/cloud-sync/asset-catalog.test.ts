import { aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { workspaceAssetCatalogChanges } from './asset-catalog'

const [one, two] = ['assets/characters/p1/hero/1.png', 'assets/characters/p1/hero/2.png']
const library = (characterImages: string[]) =>
  aPayload({ characters: [aCharacter({ id: 'hero', characterImages }), aCharacter({ id: 'rival' })] })

it('names the records whose pictures are others now, or in another order', () => {
  const changedPaths = [one, two]
  const change = { projectId: 'p1', entityIds: ['hero'], changedPaths, truncated: false }
  expect(workspaceAssetCatalogChanges(library([one, two]), library([two, one]))).toEqual([change])
  expect(workspaceAssetCatalogChanges(undefined, library([one, two]))).toEqual([change])
  expect(workspaceAssetCatalogChanges(library([one]), library([one]))).toEqual([])
})
