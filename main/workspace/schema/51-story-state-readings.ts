import type { SqliteDatabase } from '@main/support/sqlite'
import { tellsNothing } from '@shared/story-state/wordings'
import { asText, groupBy, nowIso, parseJson, recordList, scalarTextList } from '@shared/values'
import { cellText, type Row } from '../rows/codec'
import { addMissingColumns, TEXT } from './columns'

const TOLD = ['location', 'physical_state', 'mental_state', 'arc_stage', 'power_level']

/** Blanks of a form were once stored as places, wounds and powers. What stood there before them holds. */
function restorePeople(db: SqliteDatabase): void {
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
        // Whoever has calmed down was once told so by an empty text.
        if (!tellsNothing(text) || (column === 'mental_state' && !text)) told = text
        else if (text !== told) update.run(told, updated_at, row.id)
      }
    }
  }
}

/** 夫妻 of whom a later chapter had said 无变化. */
function restoreTies(db: SqliteDatabase): void {
  const ties = db
    .prepare<[], Row>('SELECT id, current_status, tension_points_json, steps_json FROM story_relationships')
    .all()
  const update = db.prepare(
    'UPDATE story_relationships SET current_status = ?, tension_points_json = ?, steps_json = ?, updated_at = ? WHERE id = ?',
  )
  const telling = (texts: unknown) => scalarTextList(texts).filter((text) => !tellsNothing(text))
  for (const { id, current_status, tension_points_json, steps_json } of ties) {
    const steps = recordList(parseJson(steps_json)).map((step) => {
      const status = asText(step.status)
      return { ...step, status: tellsNothing(status) ? '' : status, tensions: telling(step.tensions) }
    })
    const present = cellText(current_status)
    const status = tellsNothing(present) ? steps.findLast((step) => step.status)?.status : present
    const tensions = JSON.stringify(telling(parseJson(tension_points_json)))
    if (status && (status !== present || tensions !== tension_points_json))
      update.run(status, tensions, JSON.stringify(steps), nowIso(), id)
  }
}

/** Why a chapter is to be read again although its text is the same. Blanks tell nothing since then. */
export function ensureStoryStateReadings(db: SqliteDatabase): void {
  addMissingColumns(db, 'story_timeline', { due: TEXT }, () => {
    restorePeople(db)
    restoreTies(db)
  })
  // Whose chapter a row holds is asked for every row whenever the state is read, and stands behind long lists.
  for (const table of ['story_character_state', 'story_timeline'])
    db.exec(`CREATE INDEX IF NOT EXISTS idx_${table}_chapter ON ${table} (project_id, chapter_id, chapter_index)`)
}
