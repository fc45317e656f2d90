// What is worked out from a job's records. Nothing here writes.
import { activeRecords, buildAssetRegistry } from '@shared/decomposition/registry'
import { sharesName } from '@shared/decomposition/registry-edits'
import type { AssetRegistry, CoverageReport, ReviewIssue } from '@shared/decomposition/types'
import { byTopic, selectedAssetTopics, unitsOf } from '@shared/decomposition/units'
import type { DecompositionStore } from '../store/job-store'
import { listRecords } from '../store/records'

/** Until the reading is complete none is stored, and this shows what has been found so far. */
export function registryOf(store: DecompositionStore, jobId: string): AssetRegistry {
  return store.findRegistry(jobId) ?? buildAssetRegistry(store.get(jobId), listRecords(store, jobId))
}

export function reviewIssues(store: DecompositionStore, jobId: string): ReviewIssue[] {
  const job = store.get(jobId)
  if (!unitsOf(job).some(({ kind }) => kind === 'review')) return []
  return activeRecords(job, listRecords(store, jobId)).flatMap(({ submission }) =>
    submission.kind === 'review' ? submission.issues : [],
  )
}

export function coverage(store: DecompositionStore, jobId: string): CoverageReport {
  const job = store.get(jobId)
  const units = unitsOf(job)
  const registry = registryOf(store, jobId)
  const cards = byTopic((topic) => store.cards(jobId, topic))
  const records = activeRecords(job, listRecords(store, jobId))
  const reading = records.filter(({ submission }) => submission.kind === 'reading').length
  const expectedReading = units.filter(({ id, status }) => id.startsWith('reading:') && status !== 'skipped').length

  const missing = selectedAssetTopics(job).flatMap((topic) => {
    const batches = units.filter((unit) => unit.kind === 'assets' && unit.topic === topic)
    const isWaived = batches.every(({ status }) => status === 'skipped')
    if (batches.length > 0 && isWaived) return []
    return registry[topic].flatMap((entry) => {
      const matches = cards[topic].filter((card) =>
        card.registryEntryId ? card.registryEntryId === entry.id : sharesName(entry, card),
      )
      return entry.ignored || matches.length === 1 ? [] : [`assets:${topic}:${entry.id}`]
    })
  })
  if (reading < expectedReading) missing.push('reading')
  const counts = { reading, expectedReading, ...byTopic((topic) => cards[topic].length) }
  return { complete: missing.length === 0, missing, counts }
}
