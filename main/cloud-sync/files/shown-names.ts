import { posix } from 'node:path'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceAssetCandidate } from '@shared/cloud-sync/wire'
import { IMAGE_ENTITY_TYPES } from '@shared/images/types'
import { trimmedText } from '@shared/values'
import { readStoredRecords } from '../entities/stored-records'

const FILE_OWNERS = [...IMAGE_ENTITY_TYPES, 'reference_work']

/** Files by the names of the cards that show them, as their author knows them. */
export function shownNamesOfFiles(
  db: SqliteDatabase,
  projectId: string,
  files: readonly Pick<WorkspaceAssetCandidate, 'entityId' | 'localPath'>[],
): string[] {
  if (files.length === 0) return []
  const owners = readStoredRecords(db, projectId, new Map(FILE_OWNERS.map((type) => [type, undefined])))
  const names = new Map(owners.map(({ entityId, payload }) => [entityId, payload.name ?? payload.title]))
  return files.map(({ entityId, localPath }) => {
    const name = trimmedText(names.get(entityId), 60)
    return (name && `${name}：`) + posix.basename(localPath)
  })
}
