// Folds scenes that are one and the same into one. Their old ids stay known as aliases of it. Only the way back from a
// merge has a caller in the studio: the merge stands ready for programs that build on the host.
import { DELETED_PAYLOAD_HASH } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { defineCodec, integer, list, object, type Row, text, textOr, times } from '@main/workspace/rows/codec'
import { statement, updateRow } from '@main/workspace/rows/statements'
import { resolveCanonicalSceneIdentityId } from '@main/workspace/scene-aliases'
import { ASSET_IMPORTANCES } from '@shared/scenes/types'
import { asList, asText, nowIso, stableStringify, uniqueBy, uniqueTrimmedList } from '@shared/values'

/** What of a scene takes part in a merge. Its other columns stay as they are. */
interface MergedScene {
  id: string
  identityKey: string
  name: string
  type: string
  description: string
  visualDescription: string
  sceneImages: readonly unknown[]
  colorPaletteImages: readonly unknown[]
  colorPalettePrompt: string
  firstSeenTitle: string
  chapterTitles: readonly unknown[]
  tags: readonly unknown[]
  familyId: string
  familyRole: string
  assetState: object
  sourceRefs: readonly unknown[]
  evidence: readonly unknown[]
  importance: string
  sortOrder: number
  createdAt: string
  updatedAt: string
}

const codec = defineCodec<MergedScene>({
  id: text,
  identityKey: text,
  name: text,
  type: text,
  description: text,
  visualDescription: text,
  sceneImages: list,
  colorPaletteImages: list,
  colorPalettePrompt: text,
  firstSeenTitle: text,
  chapterTitles: list,
  tags: list,
  familyId: text,
  familyRole: text,
  assetState: object,
  sourceRefs: list,
  evidence: list,
  importance: textOr('minor'),
  sortOrder: integer,
  ...times,
})

/** Of all projects; in each the oldest scene first. `family_name` is the scene's own name when it has no family. */
export const readSceneRows = (db: SqliteDatabase): Row[] =>
  statement(
    db,
    `SELECT scene.*, coalesce(family.name, scene.name) AS family_name FROM scene_locations AS scene
      LEFT JOIN scene_families AS family ON family.project_id = scene.project_id AND family.id = scene.family_id
      ORDER BY scene.project_id, scene.created_at, scene.rowid, scene.id`,
  ).all()

export const sceneSnapshot = (row: Row): MergedScene => codec.fromRow(row)

/** Each text once, and none that another one contains. */
export function mergeText(...values: unknown[]): string {
  const kept: string[] = []
  for (const value of values) {
    const next = asText(value).trim()
    if (!next || kept.some((earlier) => earlier.includes(next))) continue
    kept.splice(0, kept.length, ...kept.filter((earlier) => !next.includes(earlier)), next)
  }
  return kept.join('\n\n')
}

export const uniqueStrings = (...lists: unknown[]): string[] => uniqueTrimmedList(lists.flatMap(asList))
export const uniqueRecords = (...lists: unknown[]): unknown[] => uniqueBy(lists.flatMap(asList), stableStringify)

const IMPORTANCES: readonly string[] = ASSET_IMPORTANCES

/** An unknown importance counts least. */
function rankOf(importance: string): number {
  const place = IMPORTANCES.indexOf(importance)
  return place < 0 ? IMPORTANCES.length : place
}

/** The first row is the scene that stays. */
export function mergeSceneGroup(rows: readonly [Row, ...Row[]], identityKey: string): MergedScene {
  const canonical = sceneSnapshot(rows[0])
  const scenes = rows.map(sceneSnapshot)
  const all = <Key extends keyof MergedScene>(key: Key) => scenes.map((scene) => scene[key])
  return {
    ...canonical,
    identityKey,
    description: mergeText(...all('description')),
    visualDescription: mergeText(...all('visualDescription')),
    colorPalettePrompt: mergeText(...all('colorPalettePrompt')),
    sceneImages: uniqueStrings(...all('sceneImages')),
    colorPaletteImages: uniqueStrings(...all('colorPaletteImages')),
    chapterTitles: uniqueStrings(...all('chapterTitles')),
    tags: uniqueStrings(...all('tags')),
    sourceRefs: uniqueRecords(...all('sourceRefs')),
    evidence: uniqueRecords(...all('evidence')),
    firstSeenTitle: all('firstSeenTitle').find(Boolean) ?? '',
    importance: all('importance').reduce((best, next) => (rankOf(next) < rankOf(best) ? next : best)),
    sortOrder: Math.min(...all('sortOrder')),
    createdAt: all('createdAt').filter(Boolean).sort()[0] ?? canonical.createdAt,
    updatedAt: nowIso(),
  }
}

export function updateCanonicalScene(
  db: SqliteDatabase,
  projectId: string,
  sceneId: string,
  merged: MergedScene,
): void {
  const target = { name: 'scene_locations', key: ['project_id', 'id'] }
  updateRow(db, target, { ...codec.toRow(merged), project_id: projectId, id: sceneId })
}

/** A scene that was merged into another is to go from the cloud as well, each time it comes back. */
export function restoreMergedSceneCloudTombstone(db: SqliteDatabase, projectId: string, sceneId: string): boolean {
  if (resolveCanonicalSceneIdentityId(db, projectId, sceneId) === sceneId) return false
  const sql = `UPDATE cloud_sync_entities SET payload_hash = ?, semantic_hash = ?, dirty = 1, deleted = 1,
      deletion_intent = 'explicit-user-action', updated_at = ?
    WHERE project_id = ? AND entity_type = 'scene_location' AND entity_id = ?`
  const hash = DELETED_PAYLOAD_HASH
  return statement(db, sql).run(hash, hash, nowIso(), projectId, sceneId).changes > 0
}
