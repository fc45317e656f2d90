// Pictures that were deleted elsewhere, and that no snapshot or change may bring back. It is kept in memory only: what is
// listed again after a restart was added anew.
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { isAutomaticTeamGraphParentEntityType } from '@shared/cloud-sync/entity-types'
import { normalizeWorkspaceImagePaths, slashedPath } from '@shared/images/references'
import { asRecord, cachedFor, isRecord } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'

type Paths = ReadonlySet<string>

/**
 * Shared by all projects that have no quarantine, so it must stay empty. Whoever adds paths makes
 * a copy first.
 */
const NONE: Paths = new Set()

/**
 * One map for each database, from the id of a project to its paths. A project without paths has no
 * entry.
 */
const quarantinesOf = cachedFor((_db: SqliteDatabase) => new Map<string, Paths>())

export const getWorkspaceImageDeletionQuarantine = (db: SqliteDatabase, projectId: string): Paths =>
  quarantinesOf(db).get(projectId) ?? NONE

/**
 * Adds the paths while their deletion is pending and lifts them otherwise. Other paths of the
 * project stay as they are.
 */
export function setWorkspaceImageDeletionQuarantine(
  db: SqliteDatabase,
  { projectId, imagePaths, pending }: { projectId: string; imagePaths: readonly string[]; pending: boolean },
): void {
  // Changes go into a copy, so a set that was handed out before does not change under its reader.
  const paths = new Set(getWorkspaceImageDeletionQuarantine(db, projectId))
  for (const path of normalizeWorkspaceImagePaths(imagePaths)) {
    if (pending) paths.add(path)
    else paths.delete(path)
  }
  if (paths.size > 0) quarantinesOf(db).set(projectId, paths)
  else quarantinesOf(db).delete(projectId)
}

/**
 * Only text that stands directly in a list is removed. Without `a.png`, `{ images: ['a.png',
 * 'b.png'], cover: 'a.png' }` becomes `{ images: ['b.png'], cover: 'a.png' }`.
 */
function withoutPaths(value: unknown, removed: Paths): unknown {
  if (Array.isArray(value)) {
    const kept = value.filter((entry) => typeof entry !== 'string' || !removed.has(slashedPath(entry)))
    const next = kept.map((entry) => withoutPaths(entry, removed))
    // Equal lengths mean that nothing was filtered, so the entries still line up by index. If each
    // is also the same object, the old list is answered and callers can compare by identity.
    return next.length === value.length && next.every((entry, index) => entry === value[index]) ? value : next
  }
  if (!isRecord(value)) return value
  const changed = Object.entries(value).flatMap(([name, member]) => {
    const next = withoutPaths(member, removed)
    return next === member ? [] : [[name, next] as const]
  })
  return changed.length > 0 ? { ...value, ...Object.fromEntries(changed) } : value
}

/** Takes the paths out of every list within. What names none of them comes back as the same object. */
export const withoutListedImages = <T>(records: T, removed: Paths): T => withoutPaths(records, removed) as T

export function withoutQuarantinedWorkspaceImages(db: SqliteDatabase, payload: WorkspacePayload): WorkspacePayload {
  // Answers only the projects that have a quarantine. The others keep their workspace object, and
  // if none has one the whole payload comes back untouched.
  const cleaned = Object.entries(payload.workspaces).flatMap(([projectId, workspace]) => {
    const removed = getWorkspaceImageDeletionQuarantine(db, projectId)
    if (removed.size === 0) return []
    const { characters, sceneFamilies, sceneLocations, propItems } = workspace
    const lists = withoutListedImages({ characters, sceneFamilies, sceneLocations, propItems }, removed)
    return [[projectId, { ...workspace, ...lists }] as const]
  })
  return cleaned.length > 0
    ? { ...payload, workspaces: { ...payload.workspaces, ...Object.fromEntries(cleaned) } }
    : payload
}

/** Nothing for the record of a file that was deleted. */
export function filterWorkspaceEntityPatchImages<
  T extends Pick<WorkspaceEntityChange, 'projectId' | 'entityType' | 'payload'>,
>(db: SqliteDatabase, change: T): T | undefined {
  const removed = getWorkspaceImageDeletionQuarantine(db, change.projectId)
  if (removed.size === 0) return change
  // The path of a file is a plain field, which `withoutListedImages` would leave in place, so the
  // whole change is dropped instead.
  if (change.entityType === 'asset')
    return removed.has(slashedPath(asRecord(change.payload).localPath)) ? undefined : change
  if (!isAutomaticTeamGraphParentEntityType(change.entityType)) return change
  return { ...change, payload: withoutListedImages(change.payload, removed) }
}
