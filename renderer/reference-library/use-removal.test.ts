import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { expect, test } from 'vitest'
import { refreshAdaptationRunSummaries } from './adaptation-runs'
import { lossesOf } from './use-removal'

test('whoever deletes a work reads what goes along, and which projects still need it', async () => {
  const library = libraryOf(1, 1)
  library.projects[1]!.selectedReferenceWorkIds = ['w1']
  const run = { referenceWorkId: 'w1', status: 'completed', cardCount: 5, stageCount: 2, updatedAt: '' }
  await startStore(library, {
    listAdaptationRunSummaries: async () => ({ success: true, result: [run] }),
    longTextDecomposition: async () => ({ success: false, error: '' }),
  })
  await refreshAdaptationRunSummaries()
  const asked = (id: string) => lossesOf({ id } as ReferenceAssetLibrary)
  expect(asked('w1')).toBe(
    `它的改编拆书也会删除。《${library.projects[1]!.title}》还在参考它，之后写作时读不到它的原文和拆书文档。`,
  )
  expect(asked('w2')).toBe('')
})
