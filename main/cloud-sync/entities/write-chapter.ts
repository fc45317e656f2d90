/*
 * Stores a chapter from the cloud in two independent steps: its own row, and the pictures and
 * links that belong to it. The first step leaves the association column alone, and the second
 * updates nothing else in the row, so neither undoes the other. The second needs the chapter's row
 * to be there already. Both return false when the row was not written, and then skip the writes
 * that depend on it.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { CHAPTER_ASSOCIATIONS, writeChapterAssociations, writeHumanizedSource } from '@main/workspace/chapters'
import { selectRow, updateRow } from '@main/workspace/rows/statements'
import { resolveCanonicalSceneIdentityId } from '@main/workspace/scene-aliases'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import { asText, parseJson } from '@shared/values'
import { WORKSPACE_ENTITY_SQLITE_TABLE } from './tables'
import { type Incoming, writeRow } from './write-row'

/** Its pictures and links travel as a record of their own. */
export function writeChapter(incoming: Incoming): boolean {
  const kind = WORKSPACE_ENTITY_SQLITE_TABLE.chapter
  // Whatever the codec puts into this column is dropped, or an update would replace the
  // associations stored here.
  const { asset_association_overrides_json, ...row } = kind.toRow(incoming.payload)
  if (!writeRow(incoming, kind, row)) return false
  writeHumanizedSource(incoming.db, { ...row, project_id: incoming.projectId, id: incoming.entityId })
  return true
}

function remapChapterSceneAliases(
  db: SqliteDatabase,
  projectId: string,
  overrides: ChapterAssetAssociationOverrides,
): ChapterAssetAssociationOverrides {
  // Two ids can lead to the same scene once one has absorbed the other: if 'a' now resolves to
  // 'b', the list ['a', 'b'] becomes ['b'].
  const canonical = (ids: string[]) => [
    ...new Set(ids.map((id) => resolveCanonicalSceneIdentityId(db, projectId, id)).filter(Boolean)),
  ]
  return {
    ...overrides,
    includedSceneLocationIds: canonical(overrides.includedSceneLocationIds),
    excludedSceneLocationIds: canonical(overrides.excludedSceneLocationIds),
  }
}

/** Media of the cloud that this machine has fetched stay fetched. */
function withLocalCopies(
  overrides: ChapterAssetAssociationOverrides,
  stored: ChapterAssetAssociationOverrides,
): ChapterAssetAssociationOverrides {
  // A reference counts as known only if both media id and hash agree, so new content under an old
  // id starts as 'stale'. The sender's state is never taken over, as it describes another machine.
  const cloudAssetRefs = overrides.cloudAssetRefs.map((ref) => {
    const known = stored.cloudAssetRefs.find(
      ({ cloudMediaId, sha256 }) => cloudMediaId === ref.cloudMediaId && sha256 === ref.sha256,
    )
    const { localCachePath, state = 'stale' } = known ?? {}
    return { ...ref, ...(localCachePath && { localCachePath }), state }
  })
  return { ...overrides, cloudAssetRefs }
}

export function writeChapterAssociation({ db, projectId, entityId, payload, updatedAt }: Incoming): boolean {
  const { target } = WORKSPACE_ENTITY_SQLITE_TABLE.chapter
  // Read before the update below, which replaces the whole column and with it the local cache
  // paths.
  const stored = selectRow(db, CHAPTER_ASSOCIATIONS, { project_id: projectId, chapter_id: entityId })
  const overrides = withLocalCopies(
    remapChapterSceneAliases(db, projectId, normalizeChapterAssetAssociationOverrides(payload.overrides)),
    normalizeChapterAssetAssociationOverrides(parseJson(stored?.overrides_json)),
  )
  const chapter = {
    id: entityId,
    project_id: projectId,
    asset_association_overrides_json: JSON.stringify(overrides),
  }
  if (!updateRow(db, target, chapter)) return false
  writeChapterAssociations(db, chapter, asText(payload.updatedAt) || updatedAt)
  return true
}
