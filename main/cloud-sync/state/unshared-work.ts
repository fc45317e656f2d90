import type { SqliteDatabase } from '@main/support/sqlite'
import { WORKSPACE_CLOUD_SYNC_ENTITY_TYPES } from '@shared/cloud-sync/entity-types'
import type { UnsharedWork } from '@shared/cloud-sync/unshared-work'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { semanticHashOf } from '../entities/model'
import { isUnchangedSinceSync, readSyncRow } from './dirty'

/** Files go with their records; the others come into being by themselves. */
const NOT_COUNTED: readonly string[] = [
  'asset',
  'project',
  'chapter_version',
  'chapter_asset_association',
  'assistant_session',
]
const COUNTED = WORKSPACE_CLOUD_SYNC_ENTITY_TYPES.filter((type) => !NOT_COUNTED.includes(type))

/** Marks alone do not tell, since much of a team's work never travels after the first upload. */
export function readUnsharedWork(db: SqliteDatabase, projectId: string): UnsharedWork {
  const unshared = buildWorkspaceCloudEntities(db, projectId, { types: COUNTED }).filter(
    (entity) => !isUnchangedSinceSync(readSyncRow(db, projectId, entity), semanticHashOf(entity)),
  )
  const chapters = unshared.filter(({ entityType }) => entityType === 'chapter').length
  return { chapters, others: unshared.length - chapters }
}
