import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredPlan } from '@main/workspace/plan-links'
import { updateRow } from '@main/workspace/rows/statements'
import { TABLES, type Table } from '@main/workspace/rows/tables'
import { linkChapters } from '@shared/chapters/outline-summary'
import { hasWrittenContent } from '@shared/chapters/outline-sync'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { followNumber, withoutGap, withPresentRanges, withRoomFor } from '@shared/outline/moved-numbers'
import { unitNumberOf } from '@shared/outline/next-number'
import { asRecord, trimmedText } from '@shared/values'
import { readPublishedWorkspaceCloudChapterIds } from '../state/binding'
import { isTeamDrama } from './episode-items'

interface Titled {
  id: string
  title: string
}

/**
 * Called before a team's episodes arrive, or go. What is only planned here, and of which the team has not heard, moves on or
 * back, as if they had been added here: with two of one number, or a gap, its author could publish nothing. Where scripts or
 * the team's episodes would move along, he decides. Answers the records that have new titles.
 */
export function moveUnpublishedPlans(db: SqliteDatabase, projectId: string, entities: readonly WorkspaceCloudEntity[]) {
  const incoming = new Map(
    entities.flatMap(({ entityType, entityId, payload }) =>
      entityType === 'chapter' ? [[entityId, trimmedText(asRecord(payload).title)]] : [],
    ),
  )
  if (incoming.size === 0 || !isTeamDrama(db, projectId)) return []
  const { chapters, outlineItems, outlineVolumes, context } = readStoredPlan(db, projectId)
  const here = new Map(chapters.map(({ id, title }) => [id, title]))
  const added = [...incoming].flatMap(([id, title]) => (here.has(id) ? [] : title))
  const isGone = ({ id }: Titled) => incoming.get(id) === ''
  const staying = chapters.filter((chapter) => !isGone(chapter))
  const closed = chapters.filter(isGone).reduceRight((held, { title }) => withoutGap(title, held), staying)
  const present = added
    .toSorted((a, b) => (unitNumberOf(a) ?? 0) - (unitNumberOf(b) ?? 0))
    .reduce((held, title) => withRoomFor(title, held), closed)
  const moved = present.filter(({ id, title }) => title !== here.get(id) && !incoming.has(id))
  const published = readPublishedWorkspaceCloudChapterIds(db, projectId)
  if (moved.length === 0) return []
  if (moved.some((chapter) => published.has(chapter.id) || hasWrittenContent(chapter, context))) return []

  const tellerOf = linkChapters(moved)
  const items = outlineItems.map((item) => {
    const { id = '', title = '' } = tellerOf(item) ?? {}
    return { ...item, title: followNumber(item.title, here.get(id) ?? title, title) }
  })
  const volumes = withPresentRanges(outlineVolumes, outlineItems, items)
  const write = (table: Table, entityType: string, now: readonly Titled[], before?: readonly Titled[]) =>
    now.flatMap(({ id, title }, at) => {
      if (title === before?.[at]?.title) return []
      updateRow(db, table, { project_id: projectId, id, title })
      return { entityType, entityId: id, title }
    })
  return [
    ...write(TABLES.chapters, 'chapter', moved),
    ...write(TABLES.outlineItems, 'outline_item', items, outlineItems),
    ...write(TABLES.outlineVolumes, 'outline_volume', volumes, outlineVolumes),
  ]
}
