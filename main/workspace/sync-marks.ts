import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from './rows/statements'

interface SyncMark {
  projectId: string
  entityType: string
  entityId: string
  deleted?: boolean
}

/**
 * For what has no row of its own, such as the cloud's records of files; the rows of the workspace mark themselves
 * (`schema/34-sync-marks.ts`). Belongs into the transaction of the change.
 */
export function markWorkspaceCloudEntityDirty(db: SqliteDatabase, mark: SyncMark): void {
  const { projectId, entityType, entityId, deleted } = mark
  statement(db, 'INSERT INTO cloud_sync_marks VALUES (?, ?, ?, ?)').run(
    projectId,
    entityType,
    entityId,
    Number(!!deleted),
  )
}

/** Those of the projects that are bound to the cloud and have something to send. */
export function projectsWithMarks(db: SqliteDatabase, projectIds: Iterable<string>): string[] {
  const marked = statement(
    db,
    `SELECT 1 FROM cloud_sync_projects WHERE local_project_id = ? AND cloud_project_id <> ''
      AND EXISTS (SELECT 1 FROM cloud_sync_entities WHERE project_id = local_project_id AND dirty = 1)`,
  )
  return [...new Set(projectIds)].filter((projectId) => marked.get(projectId))
}

/** Tells of marks that this connection leaves: soon after they are set, and once for all that come together. */
export function reportSyncMarks(db: SqliteDatabase, listener: (projectIds: string[]) => void): void {
  const noted = new Set<string>()
  db.function('note_sync_mark', (projectId: unknown) => {
    if (noted.size === 0) setImmediate(tell)
    noted.add(String(projectId))
    return null
  })
  function tell(): void {
    const projectIds = [...noted]
    noted.clear()
    // A pull leaves marks too, and clears them before its transaction ends.
    const marked = db.open ? projectsWithMarks(db, projectIds) : []
    if (marked.length > 0) listener(marked)
  }
  db.exec(`CREATE TEMP TRIGGER note_sync_marks INSTEAD OF INSERT ON main.cloud_sync_marks
    WHEN EXISTS (SELECT 1 FROM main.cloud_sync_projects WHERE local_project_id = NEW.project_id AND cloud_project_id <> '')
    BEGIN SELECT note_sync_mark(NEW.project_id); END`)
}
