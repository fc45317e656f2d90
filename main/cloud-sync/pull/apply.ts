import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { readStoredChapter, readStoredChapterBody } from '@main/workspace/chapters'
import { linkStoredChapters, readStoredPlan } from '@main/workspace/plan-links'
import { cellText } from '@main/workspace/rows/codec'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import type { StoredChapter } from '@shared/channels/workspace'
import type { WorkspaceCloudEntity, WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { type EntityTarget, entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudListOrder, VolumeTitles } from '@shared/cloud-sync/wire'
import { nowIso } from '@shared/values'
import type { PagePatch } from '@shared/workspace/patch'
import { addNamedVolumes, takeVolumeTitles } from '../chapters/volume-titles'
import { buildWorkspaceCloudEntities } from '../entities/build'
import { applyListOrderOfCloud, numberPlaces, placeReturnedRecords, readListOrder } from '../entities/list-order'
import { cloudEntityToPatch, patchToCloudEntity } from '../entities/model'
import { deleteTiesOf, deleteWorkspaceEntityRow, upsertWorkspaceEntityRow } from '../entities/rows'
import { restoreMergedSceneCloudTombstone } from '../scenes/merge'
import { holdsTeamText } from '../state/binding'
import { readDirtySyncRows, type SyncRow, settleDirtyEntities } from '../state/dirty'
import { recordPatchLog } from '../state/logs'
import { applyWorkspaceEntityChangesInDependencyOrder } from './apply-order'
import { noteDeletedCards } from './deleted-cards'
import {
  carryEpisodesToItems,
  carryPlanToNotes,
  carryPlotsToItems,
  isDrama,
  isTeamDrama,
  itemsOfDeletedEpisodes,
} from './episode-items'
import type { PullNews } from './news'
import { createPagePatch } from './page-patch'
import { newsOfNumbers, readNumbering, settleNumbers } from './settled-numbers'

interface IncomingRecords {
  localProjectId: string
  cloudProjectId: string
  revision: number
  /** Localized, each with the cloud's own hash as `remotePayloadHash`. */
  entities: readonly WorkspaceCloudEntity[]
  /** Only when it is another one than before. */
  listOrder?: CloudListOrder
  /** An episode that the team has deleted becomes a copy, which is none of them. */
  leavesEpisode?: boolean
  volumeTitles?: VolumeTitles
}

interface AppliedRecords {
  /** As the database gives them back: defaults that are filled in on reading must not look like edits. */
  applied: WorkspaceCloudEntity[]
  /** Their parent is missing here, their id is taken, or they were no records. */
  skipped: WorkspaceCloudEntity[]
  /** What has become of names and places that were given here. */
  news: PullNews[]
  /** For the pages. */
  patch: PagePatch
}

/** The types whose order travels beside the records. */
const LISTED_TYPES = ['chapter', 'outline_volume', 'plot_thread']
const PLAN_TYPES = ['chapter', 'outline_item']

const ANY_TIE = `SELECT 1 FROM chapters JOIN outline_items AS item USING (project_id)
  WHERE project_id = ? AND item.id = outline_item_id LIMIT 1`

function readPlanUnits(db: SqliteDatabase, projectId: string): Set<string> {
  const sql = 'SELECT id FROM chapters WHERE project_id = ? UNION SELECT id FROM outline_items WHERE project_id = ?'
  const rows = statement(db, sql).all(projectId, projectId)
  return new Set(rows.map(({ id }) => cellText(id)))
}

function writeRecord(db: SqliteDatabase, change: WorkspaceEntityChange): boolean {
  const { op, entityType, projectId } = change
  if (op === 'delete') {
    // The cloud's copy may go; the one here is the user's.
    if (entityType === 'project') return false
    deleteWorkspaceEntityRow(db, change)
    return true
  }
  if (entityType !== 'project' && !selectRow(db, TABLES.projects, { id: projectId })) return false
  return upsertWorkspaceEntityRow(db, change)
}

/**
 * Writing a record touches others: a new chapter brings its empty links, and moves its project's order. What means the
 * same as before needs no sending, and what has come into being by this is only where later edits start from.
 */
function settleSideMarks(db: SqliteDatabase, projectId: string, before: ReadonlySet<string>): void {
  const isNew = (row: SyncRow) => !before.has(entityKey(row)) && !row.deleted
  const made = readDirtySyncRows(db, projectId).filter((row) => isNew(row) && !row.semanticHash && !row.lastRemoteHash)
  settleDirtyEntities(db, projectId, isNew)
  const clean = 'UPDATE cloud_sync_entities SET dirty = 0 WHERE project_id = ? AND entity_type = ? AND entity_id = ?'
  for (const { entityType, entityId } of made) statement(db, clean).run(projectId, entityType, entityId)
}

/**
 * Writes records of the cloud and what `mark` notes of them, all or nothing. `mark` gets the records as they are stored
 * now, and sets their rows in the sync state.
 */
export function applyWorkspaceEntityPatches(
  db: SqliteDatabase,
  incoming: IncomingRecords,
  mark: (applied: readonly WorkspaceCloudEntity[]) => void,
): AppliedRecords {
  const { localProjectId: projectId, cloudProjectId, revision, entities, listOrder, volumeTitles = {} } = incoming
  return inTransaction(db, () => {
    const dirtyBefore = new Set(readDirtySyncRows(db, projectId).map(entityKey))
    const unitsBefore = entities.some(({ entityType }) => PLAN_TYPES.includes(entityType))
      ? readPlanUnits(db, projectId)
      : new Set()
    const written: WorkspaceEntityChange[] = []
    const skipped: WorkspaceCloudEntity[] = []
    const writtenBodies: string[] = []
    const former = new Map<string, StoredChapter>()
    const bringsListed = entities.some(({ entityType, deleted }) => !deleted && LISTED_TYPES.includes(entityType))
    const listed = bringsListed && readListOrder(db, projectId)
    const idsOfChapters = (records: readonly EntityTarget[]) =>
      records.filter(({ entityType }) => entityType === 'chapter').map(({ entityId }) => entityId)
    const bringsEpisodes = idsOfChapters(entities).length > 0 || listOrder !== undefined || incoming.leavesEpisode
    const numbering = bringsEpisodes && isTeamDrama(db, projectId) && readNumbering(db, projectId)
    const deleteItems = itemsOfDeletedEpisodes(db, projectId, idsOfChapters(entities.filter(({ deleted }) => deleted)))
    const noted = noteDeletedCards(db, projectId, entities)
    applyWorkspaceEntityChangesInDependencyOrder(
      entities.map((entity) => cloudEntityToPatch(entity)),
      (change) => {
        const isChapter = change.entityType === 'chapter' && change.op === 'upsert'
        const held = isChapter ? readStoredChapter(db, projectId, change.entityId) : undefined
        if (!writeRecord(db, change)) return void skipped.push(patchToCloudEntity(change))
        written.push(change)
        if (held) former.set(change.entityId, held)
        if (isChapter && readStoredChapterBody(db, projectId, change.entityId) !== held?.content)
          writtenBodies.push(change.entityId)
      },
    )
    const ties = written.filter(({ op }) => op === 'delete').flatMap((change) => deleteTiesOf(db, change))
    if (listed) placeReturnedRecords(db, projectId, listed)
    const volumes = addNamedVolumes(db, projectId, volumeTitles, listOrder)
    written.push(...volumes.made)
    const movedBack = listOrder
      ? applyListOrderOfCloud(db, projectId, listOrder, { areCounted: Boolean(numbering) })
      : []
    if (written.some(({ entityType }) => LISTED_TYPES.includes(entityType))) numberPlaces(db, projectId)

    const isArriving = ({ op, entityType, entityId }: WorkspaceEntityChange) =>
      op === 'upsert' && PLAN_TYPES.includes(entityType) && !unitsBefore.has(entityId)
    const arriving = new Map(written.filter(isArriving).map(({ entityId, updatedAt }) => [entityId, updatedAt]))
    // A whole novel has been tied where it comes from, and what is free there was cut; but older studios tie hardly any.
    const isTiedBook = unitsBefore.size === 0 && !isDrama(db, projectId) && statement(db, ANY_TIE).get(projectId)
    const planned =
      bringsEpisodes && holdsTeamText(db, projectId) ? readStoredPlan(db, projectId).outlineItems : undefined
    // A new episode must not find the plot of one that has gone. In a new copy, all have still to find theirs.
    const deletedItems = unitsBefore.size > 0 ? deleteItems() : []
    const linked =
      arriving.size > 0 && !isTiedBook
        ? linkStoredChapters(db, projectId, (id) => arriving.has(id), unitsBefore.size > 0)
        : []

    const records = written.filter(({ op }) => op === 'upsert')
    const carryToItems = planned && isDrama(db, projectId) ? carryEpisodesToItems : carryPlotsToItems
    const ofOutline = (op: 'upsert' | 'delete', entityType: string) => (entityId: string) => {
      return { op, entityType, entityId, updatedAt: nowIso() }
    }
    const outline = [
      ...volumes.joined.map((change) => ({ ...change, updatedAt: nowIso() })),
      ...[...deletedItems, ...deleteItems()].map(ofOutline('delete', 'outline_item')),
      ...carryToItems(db, projectId, idsOfChapters(records), former, arriving).map(ofOutline('upsert', 'outline_item')),
      ...linked.flatMap(({ chapter: { id } }) => (arriving.has(id) ? [] : ofOutline('upsert', 'chapter')(id))),
    ]
    const stored = new Map(
      buildWorkspaceCloudEntities(db, projectId, { records }).map((entity) => [entityKey(entity), entity]),
    )
    const applied = written.map((change) => {
      const remotePayloadHash = change.remotePayloadHash ?? change.payloadHash
      return { ...(stored.get(entityKey(change)) ?? patchToCloudEntity(change)), remotePayloadHash }
    })
    mark(applied)
    const named = takeVolumeTitles(db, projectId, volumeTitles, { areCounted: Boolean(numbering) })
    outline.push(...named.renamed.map(ofOutline('upsert', 'outline_volume')))
    const renumbered = numbering ? settleNumbers(db, projectId, numbering) : []
    outline.push(...renumbered.map(({ entityType, entityId }) => ofOutline('upsert', entityType)(entityId)))
    writtenBodies.push(...idsOfChapters(renumbered))
    const notes = planned ? carryPlanToNotes(db, projectId, planned) : []
    outline.push(...notes.map(ofOutline('upsert', 'workflow_document')))
    settleSideMarks(db, projectId, dirtyBefore)
    for (const { entityType, entityId } of written) {
      if (entityType === 'scene_location') restoreMergedSceneCloudTombstone(db, projectId, entityId)
    }
    recordPatchLog(db, { projectId, cloudProjectId, direction: 'pull', changeCount: applied.length, revision })
    const sortedTypes = listOrder ? LISTED_TYPES : []
    const patch = createPagePatch(db, projectId, [...written, ...ties, ...outline], { writtenBodies, sortedTypes })
    return {
      applied,
      skipped,
      news: [
        ...newsOfNumbers(renumbered),
        ...movedBack.map((payload) => ({ kind: 'moved', payload }) as const),
        ...named.news,
      ],
      patch: { ...patch, changes: [...patch.changes, ...noted] },
    }
  })
}
