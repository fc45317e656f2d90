import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from './rows/codec'
import { statement } from './rows/statements'

/** The scene that has absorbed the one with this id; the id itself when none has. */
export function resolveCanonicalSceneIdentityId(db: SqliteDatabase, projectId: string, sceneId: string): string {
  const alias = statement(
    db,
    'SELECT canonical_scene_id FROM scene_identity_merge_audit WHERE project_id = ? AND duplicate_scene_id = ?',
  )
  const visited = new Set<string>()
  let current = sceneId
  while (current && !visited.has(current)) {
    visited.add(current)
    current = cellText(alias.get(projectId, current)?.canonical_scene_id) || current
  }
  return current
}
