// Whoever adds episodes in the moment in which a teammate's come in has numbered them without these. They are settled as if
// they had been here before.
import { cellText } from '@main/workspace/rows/codec'
import { TABLES } from '@main/workspace/rows/tables'
import type { RowWrite } from '@main/workspace/snapshot/plan'
import type { SavedSnapshot } from '@main/workspace/steps'
import type { WorkspaceStore } from '@main/workspace/store'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { areCounted } from '@shared/outline/next-number'
import { placeCrossedChapters } from '../entities/list-order'
import { isTeamDrama } from './episode-items'
import { pagePatchOfNumbers, readNumbering, settleNumbers } from './settled-numbers'

const isNumbered = ({ kind, table, row }: RowWrite) =>
  table === TABLES.chapters && (kind !== 'update' || row.title !== undefined)

/** Called after a save. What its author has put out of order himself stays. */
export async function settleCrossedNumbers(
  workspace: Pick<WorkspaceStore, 'writeRecords'>,
  { db, writes, payload, previous, crossedNumbers = [] }: SavedSnapshot,
): Promise<void> {
  for (const projectId of new Set(writes.filter(isNumbered).map(({ row }) => cellText(row.project_id)))) {
    const [before = [], own = []] = [previous, payload].map((known) => known?.workspaces[projectId]?.chapters)
    const isHisOwnDoing = !crossedNumbers.includes(projectId) && !areCounted(chaptersOfBook(own))
    if (isHisOwnDoing || !isTeamDrama(db, projectId) || areCounted(readNumbering(db, projectId).chapters)) continue
    await workspace.writeRecords((db) => {
      placeCrossedChapters(db, projectId, before, own)
      const { chapters, outlineItems, added, ...now } = readNumbering(db, projectId)
      const ofAdded = new Set(chapters.flatMap(({ id, outlineItemId }) => (added.has(id) ? outlineItemId : [])))
      const former = { ...now, chapters, added, outlineItems: outlineItems.filter(({ id }) => !ofAdded.has(id)) }
      const moved = settleNumbers(db, projectId, former, isHisOwnDoing)
      return { patches: pagePatchOfNumbers(db, projectId, moved) }
    })
  }
}
