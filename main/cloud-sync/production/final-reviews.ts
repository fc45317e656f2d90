/*
 * Keeps the final reviews of a project in a local table. A review is created undecided and can be
 * decided once, by an actor who may review. Rows pass through one codec in both directions, so the
 * table and the shared type are matched in a single place.
 */
import { randomUUID } from 'node:crypto'
import type { SqliteDatabase } from '@main/support/sqlite'
import { defineCodec, object, text, textOr } from '@main/workspace/rows/codec'
import { insertRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { mayReview, type TeamProductionActor, type TeamProductionFinalReview } from '@shared/cloud-sync/production'
import { nowIso } from '@shared/values'

/**
 * The project is part of the key, so a review id sent with the wrong project finds nothing.
 */
const FINAL_REVIEWS = { name: 'team_production_final_reviews', key: ['project_id', 'id'] }

const finalReviewCodec = defineCodec<TeamProductionFinalReview>({
  id: text,
  projectId: text,
  chapterId: text,
  revisionSet: object,
  status: textOr('in_review'),
  submittedBy: text,
  decidedBy: text,
  decisionNote: text,
  submittedAt: text,
  decidedAt: text,
})

export function readFinalReviews(db: SqliteDatabase, projectId: string): TeamProductionFinalReview[] {
  // Newest first; two reviews with the same timestamp are ordered by rowid, the later insert
  // ahead.
  const sql = 'SELECT * FROM team_production_final_reviews WHERE project_id = ? ORDER BY submitted_at DESC, rowid DESC'
  return statement(db, sql).all(projectId).map(finalReviewCodec.fromRow)
}

export function createFinalReview(
  db: SqliteDatabase,
  submitted: Pick<TeamProductionFinalReview, 'projectId' | 'chapterId' | 'revisionSet' | 'submittedBy'>,
): TeamProductionFinalReview {
  // Spread after the submitted fields, so a new review starts undecided even if the object passed
  // in carries more than its type says.
  const undecided = { status: 'in_review', decidedBy: '', decisionNote: '', decidedAt: '' }
  const review = { ...submitted, ...undecided, id: randomUUID(), submittedAt: nowIso() }
  insertRow(db, FINAL_REVIEWS, finalReviewCodec.toRow(review))
  return review
}

interface FinalReviewDecision {
  projectId: string
  reviewId: string
  status: 'approved' | 'needs_changes'
  note: string
  actor: Pick<TeamProductionActor, 'id' | 'role'>
}

export function decideFinalReview(db: SqliteDatabase, decision: FinalReviewDecision): TeamProductionFinalReview {
  const { projectId, reviewId, status, note, actor } = decision
  // Permission is checked before the table is read, so an actor without it does not learn whether
  // the review exists.
  if (!mayReview(actor)) throw new Error('只有 Reviewer、Admin 或 Owner 可以开始或执行最终审片')
  const stored = selectRow(db, FINAL_REVIEWS, { project_id: projectId, id: reviewId })
  if (!stored) throw new Error('最终审片不存在')
  const review = finalReviewCodec.fromRow(stored)
  // A decision is final: once approved, a later needs_changes throws, and a new review has to be
  // submitted.
  if (review.status !== 'in_review') throw new Error('这次审片已有结论，请重新提交审片')
  // Starts from the stored review, so the chapter, the revision set and the submission stay as
  // they were.
  const decided = { ...review, status, decidedBy: actor.id, decisionNote: note, decidedAt: nowIso() }
  updateRow(db, FINAL_REVIEWS, finalReviewCodec.toRow(decided))
  return decided
}
