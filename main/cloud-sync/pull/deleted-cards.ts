// A card that a teammate deletes is gone here, too. The texts and papers of this machine go on telling of it, so that
// readings and requests must know. An author's own machines exchange this with the project.
import type { SqliteDatabase } from '@main/support/sqlite'
import { workspaceSettingsCodec } from '@main/workspace/rows/projects'
import { selectRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { rememberingDeletions } from '@shared/extraction/deletions'
import { groupBy, nowIso } from '@shared/values'
import { normalizeWorkspace } from '@shared/workspace/normalize'
import { listOfEntityType, type PatchedRecord } from '@shared/workspace/patch'
import { readStoredRecords } from '../entities/stored-records'
import { writeSettings } from '../entities/write-row'
import { holdsTeamText } from '../state/binding'

const CARDS = ['character', 'scene_location', 'prop_item']

/** Notes them before they go, and answers what the pages must hear of it. */
export function noteDeletedCards(
  db: SqliteDatabase,
  projectId: string,
  entities: readonly WorkspaceCloudEntity[],
): PatchedRecord[] {
  const gone = entities.filter(({ deleted, entityType }) => deleted && CARDS.includes(entityType))
  if (gone.length === 0 || !holdsTeamText(db, projectId)) return []
  const wanted = [...groupBy(gone, ({ entityType }) => entityType)].map(
    ([type, cards]) => [type, cards.map(({ entityId }) => entityId)] as const,
  )
  const stored = readStoredRecords(db, projectId, new Map([['scene_family', undefined], ...wanted]))
  const lists = [...groupBy(stored, ({ entityType }) => listOfEntityType(entityType))]
  const settings = workspaceSettingsCodec.fromRow(selectRow(db, TABLES.workspaceSettings, { id: projectId }) ?? {})
  const held = normalizeWorkspace({
    ...Object.fromEntries(lists.map(([list, records]) => [list, records.map(({ payload }) => payload)])),
    assetExtractionState: settings.assetExtractionState,
  })
  const without = { ...held, characters: [], sceneLocations: [], propItems: [] }
  const { assetExtractionState } = rememberingDeletions(held, without)
  if (assetExtractionState === held.assetExtractionState) return []
  const updatedAt = nowIso()
  writeSettings(db, projectId, { asset_extraction_state_json: JSON.stringify(assetExtractionState) }, updatedAt)
  return [
    {
      op: 'upsert',
      entityType: 'workspace_settings',
      entityId: projectId,
      payload: { assetExtractionState },
      updatedAt,
    },
  ]
}
