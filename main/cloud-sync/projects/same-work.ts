import { selectRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { trimmedText } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import type { CloudSyncContext } from '../context'
import { readStoredRecords } from '../entities/stored-records'

const TELLING_TYPES = ['chapter', 'outline_item', 'character', 'scene_location', 'prop_item', 'worldview_entry']

/**
 * Copies of one work have records in common, or at least the title. Whoever has seen the id of a private work can give it
 * to another, with which that must not be joined.
 */
export async function isSameWork(
  { client, workspace }: CloudSyncContext,
  project: CloudProjectRecord,
): Promise<boolean> {
  const { cloudProjectId, localProjectId, ownerType, title } = project
  const [row, records] = await workspace.inTurn((db) => [
    selectRow(db, TABLES.projects, { id: localProjectId }),
    readStoredRecords(db, localProjectId, new Map(TELLING_TYPES.map((type) => [type, undefined]))),
  ])
  if (records.length === 0 || trimmedText(row?.title) === trimmedText(title)) return true
  const { entities } = await fetchAllCloudWorkspaceProjectChanges(client, { cloudProjectId, ownerType })
  const known = new Set(entities.map(entityKey))
  return records.some((record) => known.has(entityKey(record)))
}
