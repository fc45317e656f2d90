import type { HostChannels } from '@main/channels/types'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { ChapterVersionRecord } from '@shared/chapters/types'
import { payloadRecord } from '@shared/cloud-sync/entities'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { readAgreedPayload } from '../state/agreed'
import { holdsTeamText, readWorkspaceCloudProjectBinding } from '../state/binding'
import { recordOpenChapterConflict } from '../state/conflicts'
import { readSyncRow } from '../state/dirty'
import { emitCanonicalChapterSyncStatus } from './status'

/**
 * The team's text came while somebody was typing here, and the next save has replaced it unread. That is a draft beside
 * the team's text, as if it had been saved before. Any other text that a save replaces is this machine's own.
 */
export function askAboutUnseenTeamText(
  channels: Pick<HostChannels, 'broadcast'>,
  db: SqliteDatabase,
  projectId: string,
  { chapterId, content }: ChapterVersionRecord,
): void {
  if (!holdsTeamText(db, projectId)) return
  const chapter = { entityType: 'chapter', entityId: chapterId }
  const row = readSyncRow(db, projectId, chapter)
  const [local] = buildWorkspaceCloudEntities(db, projectId, { records: [chapter] })
  if (!row || !local) return
  const remotePayload = readAgreedPayload(db, local, [{ ...payloadRecord(local), content }])
  if (remotePayload?.content !== content) return
  const isNew = recordOpenChapterConflict(db, {
    ...chapter,
    projectId,
    baseRevision: readWorkspaceCloudProjectBinding(db, projectId)?.cloudRevision ?? 0,
    localPayload: local.payload,
    remotePayload,
    localDeleted: false,
    remoteDeleted: false,
    remotePayloadHash: row.lastRemoteHash,
  })
  if (isNew) emitCanonicalChapterSyncStatus(channels, db, projectId, chapterId)
}
