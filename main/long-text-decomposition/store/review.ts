// Receipts for results that have reached the project, so that none is taken over twice.
import { assetExtractionTypes } from '@shared/extraction/types'
import { asRecord, isOneOf, nowIso } from '@shared/values'
import type { LongTextPublicationReceipt, LongTextStoreInput } from './api'
import { text } from './checks'
import type { Store } from './context'
import { summary } from './records'
import { findResult } from './results'
import { findAccountJob, findJob } from './rows'

export function acknowledgeReview(store: Store, input: LongTextStoreInput<'acknowledgeReview'>) {
  const { assetType, resultId } = input
  const job = findAccountJob(store, input)
  const { kind } = findResult(store, job, resultId)
  const before = summary(store, job)
  if (!isOneOf(assetType, assetExtractionTypes) || kind !== assetType || !before.goals.includes(assetType)) {
    throw new Error('审核确认的资产类型与已保存成果不匹配')
  }
  const acknowledged = asRecord(before.configuration.reviewAcknowledged)
  if (acknowledged[assetType] === resultId) return before
  store.writeConfiguration(job, {
    ...before.configuration,
    reviewAcknowledged: { ...acknowledged, [assetType]: resultId },
  })
  store.event(job, 'review.acknowledged', { assetType, resultId })
  return summary(store, job)
}

export function getPublication(store: Store, input: LongTextStoreInput<'getPublication'>) {
  const receipt = store.one<LongTextPublicationReceipt>(
    `SELECT publication_id AS publicationId, result_id AS resultId, target, target_revision AS targetRevision,
      committed_at AS committedAt
    FROM ltd_publications WHERE job_id = ? AND publication_id = ? AND target = ?`,
    findJob(store, input).id,
    input.publicationId,
    input.target,
  )
  return receipt ?? null
}

export function recordPublication(store: Store, input: LongTextStoreInput<'recordPublication'>) {
  const { publicationId, resultId, targetRevision } = input
  const job = findJob(store, input)
  const result = findResult(store, job, resultId)
  const target = text(input.target, '发布目标', 1024)
  if (result.publication_id !== publicationId) throw new Error('发布幂等键与成果不匹配')
  const stored = getPublication(store, input)
  if (stored && (stored.resultId !== resultId || stored.targetRevision !== targetRevision))
    throw new Error('发布回执冲突')
  if (stored) return stored

  const receipt = { publicationId, resultId, target, targetRevision: text(targetRevision, '目标版本') }
  const committedAt = nowIso()
  store.insert('ltd_publications', publicationId, target, job.id, resultId, targetRevision, committedAt)
  store.event(job, 'result.published', receipt)
  return { ...receipt, committedAt }
}
