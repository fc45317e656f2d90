import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { insertRow, statement } from '@main/workspace/rows/statements'
import { uniqueId } from '@shared/values'

export interface ProjectCopy {
  fromProjectId: string
  projectId: string
  /** Old and new ids. */
  entityIds: readonly (readonly [string, string])[]
}

/** With the column that names a chapter. All else goes by the places of the chapters and the names of the characters. */
const TABLES: readonly [name: string, chapter?: string][] = [
  ['story_character_state', 'chapter_id'],
  ['story_timeline', 'chapter_id'],
  ['story_foreshadowing'],
  ['story_relationships'],
  ['story_world_rules'],
  ['story_countdown_clocks'],
  ['story_embeddings', 'source_id'],
]

/** The copy has the same texts, so what has been paid to learn of them holds for it too. */
export function copyStoryState(db: SqliteDatabase, { fromProjectId, projectId, entityIds }: ProjectCopy): void {
  const newIds = new Map(entityIds)
  for (const [name, chapter] of TABLES) {
    const rows = statement(db, `SELECT * FROM ${name} WHERE project_id = ? ORDER BY rowid`).all(fromProjectId)
    for (const row of rows) {
      const ofChapter = chapter && { [chapter]: newIds.get(cellText(row[chapter])) ?? row[chapter] }
      insertRow(db, { name, key: ['id'] }, { ...row, id: uniqueId('story'), project_id: projectId, ...ofChapter })
    }
  }
}
