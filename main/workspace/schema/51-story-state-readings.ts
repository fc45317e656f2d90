import type { SqliteDatabase } from '@main/support/sqlite'
import { tellsNothing } from '@shared/story-state/wordings'
import { groupBy, nowIso } from '@shared/values'
import { cellText, type Row } from '../rows/codec'
import { addMissingColumns, TEXT } from './columns'

const TOLD = ['location', 'physical_state', 'power_level']

/** Blanks of a form were once stored as places, wounds and powers. What stood there before them holds. */
function restoreBlanked(db: SqliteDatabase): void {
  const rows = db
    .prepare<[], Row>(
      `SELECT id, project_id, character_id, ${TOLD.join(', ')} FROM story_character_state ORDER BY chapter_index`,
    )
    .all()
  const updated_at = nowIso()
  for (const chain of groupBy(rows, ({ project_id, character_id }) => `${project_id}\n${character_id}`).values()) {
    for (const column of TOLD) {
      let told = column === 'physical_state' ? '正常' : ''
      const update = db.prepare(`UPDATE story_character_state SET ${column} = ?, updated_at = ? WHERE id = ?`)
      for (const row of chain) {
        const text = cellText(row[column])
        if (!tellsNothing(text)) told = text
        else if (text !== told) update.run(told, updated_at, row.id)
      }
    }
  }
}

/** Why a chapter is to be read again although its text is the same. Blanks tell nothing since then. */
export function ensureStoryStateReadings(db: SqliteDatabase): void {
  addMissingColumns(db, 'story_timeline', { due: TEXT }, () => restoreBlanked(db))
  // Whose chapter a row holds is asked for every row whenever the state is read, and stands behind long lists.
  for (const table of ['story_character_state', 'story_timeline'])
    db.exec(`CREATE INDEX IF NOT EXISTS idx_${table}_chapter ON ${table} (project_id, chapter_id, chapter_index)`)
}
