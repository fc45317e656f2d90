import type { SqliteDatabase } from '@main/support/sqlite'
import { inListOrder } from '@shared/cloud-sync/list-order'

/**
 * A volume that came from a team once got a place behind all volumes of all books, and those that its author added
 * afterwards stood before it. The chapters tell their order.
 */
export function bringBackVolumes(db: SqliteDatabase): void {
  const idsOf = (sql: string) => db.prepare<unknown[], string>(sql).pluck()
  const displaced = idsOf(
    'SELECT project_id FROM outline_volumes GROUP BY project_id HAVING max(sort_order) >= count(*)',
  )
  const volumes = idsOf('SELECT id FROM outline_volumes WHERE project_id = ? ORDER BY sort_order, rowid')
  const written = idsOf(
    'SELECT volume_id FROM chapters WHERE project_id = ? GROUP BY volume_id ORDER BY min(sort_order)',
  )
  const place = db.prepare('UPDATE outline_volumes SET sort_order = ? WHERE project_id = ? AND id = ?')
  for (const projectId of displaced.all()) {
    const ids = inListOrder(volumes.all(projectId), written.all(projectId))
    for (const [position, id] of ids.entries()) place.run(position, projectId, id)
  }
}
