import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { isPlaceholderSummary } from '@shared/chapters/outline-summary'
import { holdsTeamText } from '../state/binding'

const FIRST_EPISODE = `SELECT id FROM chapters WHERE project_id = ? AND outline_item_id = ?
  ORDER BY sort_order, rowid LIMIT 1`

/**
 * In a short drama every load lays the outline over the episodes, and the outline of a team's work stays on each machine.
 * So the item of an episode takes over what the team has published, which it would else undo. Answers the ids of the
 * items that have changed.
 */
export function carryEpisodesToItems(db: SqliteDatabase, projectId: string, chapterIds: readonly string[]): string[] {
  const project = selectRow(db, TABLES.projects, { id: projectId })
  if (project?.project_kind !== 'short-drama' || !holdsTeamText(db, projectId)) return []
  return chapterIds.flatMap((chapterId) => {
    const episode = selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId })
    const itemId = cellText(episode?.outline_item_id)
    const item = selectRow(db, TABLES.outlineItems, { project_id: projectId, id: itemId })
    if (!episode || !item || statement(db, FIRST_EPISODE).get(projectId, itemId)?.id !== chapterId) return []
    const { volume_id, word_target, title, summary, word_count, humanized_content } = episode
    const isPlanned = !word_count && !humanized_content
    const fields = {
      volume_id,
      word_target,
      ...(isPlanned && { title, ...(!isPlaceholderSummary(summary) && { summary }) }),
    }
    if (Object.entries(fields).every(([column, value]) => item[column] === value)) return []
    updateRow(db, TABLES.outlineItems, { project_id: projectId, id: itemId, ...fields })
    return [itemId]
  })
}
