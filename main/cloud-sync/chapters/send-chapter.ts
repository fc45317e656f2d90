/*
 * Sends the stored text of a single chapter to the team's cloud and notes the outcome in the sync
 * state. Everything local is gathered in one turn, then the right to write is checked, and then
 * one patch goes out with the chapter, its place in the order and any volume titles. The answer is
 * read strictly: a conflict is recorded and returned, a missing confirmation throws, and only a
 * confirmed chapter is marked as pushed. The note made by noteSent spans the request and is taken
 * back as soon as an answer is there.
 */
import { randomUUID } from 'node:crypto'
import type { SqliteDatabase } from '@main/support/sqlite'
import { assertSyncActive } from '@shared/cloud-sync/binding'
import { WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION } from '@shared/cloud-sync/contract'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { inListOrder } from '@shared/cloud-sync/list-order'
import type { CloudListOrder } from '@shared/cloud-sync/wire'
import { asText, finiteNumber, nowIso } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { noteListOrderOfCloud, readListOrder, readListOrderOfCloud } from '../entities/list-order'
import { cloudEntityToPatch } from '../entities/model'
import { pullCloudChangesForBoundProject } from '../pull/pull'
import { acceptedEntities, reportedConflicts } from '../run/answers'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import {
  type ProjectConflict,
  readOpenCloudWorkspaceConflicts,
  recordCloudWorkspaceConflicts,
} from '../state/conflicts'
import { readSyncRow, settleDirtyEntities } from '../state/dirty'
import { notePublishedText } from '../state/own-texts'
import { forgetSent, noteSent } from '../state/sent'
import { markProjectPushed } from '../state/settled'
import { readVolumeTitlesToSend } from './volume-titles'

/** The team's order with the new chapter in its place. The others stay where the team has them. */
function orderWithChapter(db: SqliteDatabase, projectId: string, chapterId: string): CloudListOrder | undefined {
  const { chapters: known = [] } = readListOrderOfCloud(db, projectId)
  // The team already has a place for it, so the patch carries no order at all.
  if (known.includes(chapterId)) return undefined
  const { chapters: local = [] } = readListOrder(db, projectId)
  const published = new Set([...known, chapterId])
  // With A, C known to the team, A, B, X, C here and B to be sent, X falls out as unpublished. A,
  // B, C remain, followed by the team's A, C, so that chapters which only the team has are not
  // lost from the order.
  return { chapters: inListOrder([...local.filter((id) => published.has(id)), ...known], known) }
}

/**
 * Makes the stored text of one chapter the team's. Answers the conflict when a teammate was faster: the cloud's text then
 * comes with the next pull. Fails when the cloud does not confirm it.
 */
export async function sendCanonicalChapter(
  context: CloudSyncContext,
  projectId: string,
  chapterId: string,
): Promise<ProjectConflict[]> {
  const { client, guards, workspace } = context
  const record = { entityType: 'chapter', entityId: chapterId }
  const { binding, entity, former, baseRevision, listOrder, volumeTitles } = await workspace.inTurn((db) => {
    const binding = readWorkspaceCloudProjectBinding(db, projectId)
    assertSyncActive(binding)
    // Settles this one chapter only; the others keep their state until their own turn.
    const [entity] = settleDirtyEntities(db, projectId, (row) => entityKey(row) === entityKey(record))
    if (!binding || !entity) throw new Error('无法构造当前章节同步内容')
    const known = readSyncRow(db, projectId, record)?.cloudRevision ?? 0
    const listOrder = orderWithChapter(db, projectId, chapterId)
    const volumeTitles = readVolumeTitlesToSend(db, projectId, [entity])
    // An open conflict holds the cloud's text, which is kept as the former one for
    // notePublishedText. Without a conflict it is undefined.
    const conflict = readOpenCloudWorkspaceConflicts(db, projectId).find(
      (open) => entityKey(open) === entityKey(record),
    )
    const former = conflict?.remotePayload
    // The project's revision or the chapter's own, whichever is later: 12 and 15 give 15. A
    // chapter without a sync row counts as 0.
    return { binding, entity, former, baseRevision: Math.max(binding.cloudRevision, known), listOrder, volumeTitles }
  })
  const db = await workspace.ensureWorkspaceDb()
  // Before noteSent, so that a refusal leaves no note of something that was not sent.
  await guards.assertCanWriteCanonicalChapter(db, projectId)
  noteSent(db, projectId, [entity])
  const answer = await client.pushCloudWorkspaceProjectPatch(binding.cloudProjectId, {
    schemaVersion: WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION,
    baseRevision,
    operationId: randomUUID(),
    changes: [cloudEntityToPatch(entity)],
    ...(listOrder && { listOrder }),
    ...(volumeTitles && { volumeTitles }),
    clientTime: nowIso(),
    ownerType: 'team',
    writeScope: 'canonical-chapter',
  })
  if (listOrder) noteListOrderOfCloud(db, projectId, listOrder)
  forgetSent(db, projectId, [entity])
  const conflicts = reportedConflicts(answer, projectId)
  // Nothing is marked as pushed then, and the caller tells the user.
  if (conflicts.length > 0) {
    recordCloudWorkspaceConflicts(db, conflicts)
    return conflicts
  }
  // No conflict is not yet a confirmation: the answer must name the chapter among the accepted
  // ones.
  if (acceptedEntities(answer, [entity]).length === 0) throw new Error('云端未确认当前章节正文')
  markProjectPushed(db, {
    localProjectId: projectId,
    cloudProjectId: binding.cloudProjectId,
    revision: finiteNumber(answer.revision) ?? 0,
    cursor: asText(answer.cursor),
    syncedEntities: [entity],
  })
  notePublishedText(db, projectId, chapterId, { chapter: entity.payload, former })
  // Only to bring the position of the project up to date, which any later pull does too.
  await pullCloudChangesForBoundProject(context, binding.cloudProjectId).catch(() => {})
  return []
}
