import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredPlan } from '@main/workspace/plan-links'
import { updateRow } from '@main/workspace/rows/statements'
import { TABLES, type Table } from '@main/workspace/rows/tables'
import { hasWrittenContent } from '@shared/chapters/outline-sync'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { besideRetitled, followNumber, withPresentRanges } from '@shared/outline/moved-numbers'
import { trimmedText } from '@shared/values'
import { readPublishedWorkspaceCloudChapterIds } from '../state/binding'
import { isTeamDrama } from './episode-items'

interface Titled {
  id: string
  title: string
}

/**
 * Called before a team's episodes take their numbers, or leave them. What is only planned here, and of which the team has
 * not heard, moves on or back: with two of one number, or a gap, its author could publish nothing. Scripts keep theirs until
 * he has chosen others. Answers the records that have new titles.
 */
export function moveUnpublishedPlans(db: SqliteDatabase, projectId: string, incoming: readonly WorkspaceCloudEntity[]) {
  const arriving = incoming.filter(({ entityType }) => entityType === 'chapter')
  if (arriving.length === 0 || !isTeamDrama(db, projectId)) return []
  const titles = new Map(arriving.map((chapter) => [chapter.entityId, trimmedText(payloadRecord(chapter)?.title)]))
  const { chapters, outlineItems, outlineVolumes, context } = readStoredPlan(db, projectId)
  const published = readPublishedWorkspaceCloudChapterIds(db, projectId)
  const own = chapters.filter(({ id }) => !published.has(id) && !titles.has(id))
  const former = new Map(chapters.flatMap((chapter) => (own.includes(chapter) ? [] : [[chapter.id, chapter.title]])))
  const moved = besideRetitled(own, [...former.values()], [...new Map([...former, ...titles]).values()])
  const renumbered = moved.filter((chapter) => !own.includes(chapter))
  if (renumbered.length === 0 || renumbered.some((chapter) => hasWrittenContent(chapter, context))) return []

  const items = outlineItems.map((item) => {
    const at = own.findIndex(({ outlineItemId }) => outlineItemId === item.id)
    return at < 0 ? item : { ...item, title: followNumber(item.title, own[at]!.title, moved[at]!.title) }
  })
  const write = (table: Table, entityType: string, before: readonly Titled[], now: readonly Titled[]) =>
    now.flatMap(({ id, title }, at) => {
      if (title === before[at]!.title) return []
      updateRow(db, table, { project_id: projectId, id, title })
      return { entityType, entityId: id, title }
    })
  const volumes = withPresentRanges(outlineVolumes, outlineItems, items)
  return [
    ...write(TABLES.chapters, 'chapter', own, moved),
    ...write(TABLES.outlineItems, 'outline_item', outlineItems, items),
    ...write(TABLES.outlineVolumes, 'outline_volume', outlineVolumes, volumes),
  ]
}
