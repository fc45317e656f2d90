import { randomUUID } from 'node:crypto'
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'

/**
 * Up to where a machine has read a work, and from which start of this cloud it knows that. A cloud that came back from a
 * copy does not know its later starts. What they have told is lost, and the same revisions are made anew.
 */
export function createPositions(db: SqliteDatabase) {
  const start = randomUUID()
  statement(db, 'INSERT INTO starts VALUES (?)').run(start)
  return {
    cursorAt: (revision: number) => `${revision}@${start}`,
    isLost(cursor: string | null): boolean {
      const from = cursor?.split('@')[1]
      return from !== undefined && !statement(db, 'SELECT 1 FROM starts WHERE id = ?').get(from)
    },
  }
}
