/*
 * Checks the warning that lossesOf builds for three works: one with an adaptation run that a
 * project still refers to, one that nothing depends on, and one whose full-book job is finished
 * but not adopted.
 */
import { acceptLongTextJob, forgetLongTextJobs } from '@renderer/long-text-decomposition/client'
import { aJob } from '@renderer/long-text-decomposition/testing'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { expect, onTestFinished, test } from 'vitest'
import { refreshAdaptationRunSummaries } from './adaptation-runs'
import { lossesOf } from './use-removal'

test('whoever deletes a work reads what goes along, and which projects still need it', async () => {
  const library = libraryOf(1, 1)
  // As the first id in the list, w1 is also the project's main style, so the project's title turns
  // up in two sentences.
  library.projects[1]!.selectedReferenceWorkIds = ['w1']
  const run = { referenceWorkId: 'w1', status: 'completed', cardCount: 5, stageCount: 2, updatedAt: '' }
  await startStore(library, {
    listAdaptationRunSummaries: async () => ({ success: true, result: [run] }),
    longTextDecomposition: async () => ({ success: false, error: '' }),
  })
  // lossesOf reads the summaries synchronously, so they have to be there before the first
  // question.
  await refreshAdaptationRunSummaries()
  onTestFinished(forgetLongTextJobs)
  const configuration = { referenceWorkId: 'w3' }
  acceptLongTextJob(aJob({ status: 'awaiting_review', goals: ['full-book'], configuration }))
  const asked = (id: string) => lossesOf({ id } as ReferenceAssetLibrary)
  expect(asked('w1')).toBe(
    `它的改编拆书也会删除。《${library.projects[1]!.title}》还在参考它，之后写作时读不到它的原文和拆书文档。它是《${library.projects[1]!.title}》的主文风，删除后请为作品另选一本。`,
  )
  expect(asked('w2')).toBe('')
  expect(asked('w3')).toBe('它的完整拆书已经完成，还没有采纳，会一起作废。')
})
