import type { SqliteDatabase } from '@main/support/sqlite'
import { readStoredPlan } from '@main/workspace/plan-links'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { workflowDocumentCodec } from '@main/workspace/rows/outline'
import { deleteRow, insertRow, selectRow, statement, updateRow } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import type { StoredChapter } from '@shared/channels/workspace'
import { bookOf } from '@shared/chapters/book'
import { retitled } from '@shared/chapters/heading'
import { isPlaceholderSummary, plannedRange } from '@shared/chapters/outline-summary'
import { hasWrittenContent } from '@shared/chapters/outline-sync'
import { uniqueIndex } from '@shared/chapters/reimport'
import { payloadRecord, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { withNotesOfPlan } from '@shared/outline/expansion-notes'
import { followNumber } from '@shared/outline/moved-numbers'
import { unitNumberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { resolveFallbackChapterSummary } from '@shared/stand-ins/outline'
import { writtenText } from '@shared/stand-ins/texts'
import { cleanEpisodeTitleBody, hasOwnName } from '@shared/text/episode-titles'
import { withNumber } from '@shared/text/unit-titles'
import { conflictUnder, extractOutlineConflict } from '@shared/transfer/outline-units'
import { isSameValue, parseJson, trimmedText } from '@shared/values'
import { readChapterBelongings } from '../entities/chapter-belongings'
import { toDeletedEntity } from '../entities/model'
import { readAgreedPayload } from '../state/agreed'
import { holdsTeamText } from '../state/binding'
import { readSyncRow } from '../state/dirty'
import { readActiveCloudWorkspaceOutboxOperation } from '../state/outbox'
import { isOtherPlot } from '../state/own-texts'
import { logTexts } from './replaced-record'

// In a short drama every load lays the outline over the episodes, and the outline of a team's work stays on each machine.
// It would undo what the team has published, unless the items follow.

export const isDrama = (db: SqliteDatabase, projectId: string) =>
  selectRow(db, TABLES.projects, { id: projectId })?.project_kind === 'short-drama'

export const isTeamDrama = (db: SqliteDatabase, projectId: string) =>
  isDrama(db, projectId) && holdsTeamText(db, projectId)

const itemIdOf = (db: SqliteDatabase, projectId: string, chapterId: string) =>
  cellText(selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId })?.outline_item_id)

const readItemIds = (db: SqliteDatabase, projectId: string) =>
  statement(db, 'SELECT id FROM outline_items WHERE project_id = ?')
    .all(projectId)
    .map(({ id }) => cellText(id))

const FIRST_EPISODE = `SELECT id FROM chapters WHERE project_id = ? AND outline_item_id = ?
  ORDER BY sort_order, rowid LIMIT 1`

const isPlanned = ({ word_count, humanized_content }: Row) => !word_count && !humanized_content

/**
 * The order of the episodes is that of their plan, too. Pages count the places, and what they add behind a gap would stand
 * elsewhere. Answers the items that have moved.
 */
export function arrangeItems(db: SqliteDatabase, projectId: string): string[] {
  const plan = readStoredPlan(db, projectId)
  const { inOrderOfText } = bookOf(plan)
  return inOrderOfText(plan.outlineItems).flatMap(({ id, sortOrder }, place) => {
    if (sortOrder === place) return []
    updateRow(db, TABLES.outlineItems, { project_id: projectId, id, sort_order: place })
    return [id]
  })
}

/** What a teammate has planned stands in the outline here, too. */
function makeItem(db: SqliteDatabase, projectId: string, episode: Row): string[] {
  const { outline_item_id: id, volume_id, title, summary, word_target } = episode
  if (!id) return []
  const item = { volume_id, title, summary, word_target, conflict: '', status: 'planned', ...plotOf(episode, {}) }
  insertRow(db, TABLES.outlineItems, { id, project_id: projectId, sort_order: Number.MAX_SAFE_INTEGER, ...item })
  return [cellText(id)]
}

/** The conflict stays on each machine. Under another plot the old one would contradict it, and be written all the same. */
function plotOf({ summary }: Row, item: Row): Row {
  if (isPlaceholderSummary(summary)) return {}
  const [plot, held] = [cellText(summary), { summary: cellText(item.summary), conflict: cellText(item.conflict) }]
  const conflict = isOtherPlot(held, { summary })
    ? extractOutlineConflict(plot, 'short-drama')
    : conflictUnder(plot, held, 'short-drama')
  return { summary, conflict }
}

/** Answers the item. A conflict that goes with the old plot stays in the sync log. */
function retell(db: SqliteDatabase, projectId: string, { title }: Row, item: Row, fields: Row): string[] {
  const next = { ...item, ...fields }
  updateRow(db, TABLES.outlineItems, next)
  const gone = next.conflict === item.conflict ? '' : writtenText(cellText(item.conflict))
  if (gone && !cellText(item.summary).includes(gone))
    logTexts(db, projectId, `“${title}”的剧情描述已换成团队版，原来的核心冲突随之更新`, { conflict: gone })
  return [cellText(item.id)]
}

/** Brings to the items what was written into their chapters, which were `former`. Answers the changed items. */
type CarryToItems = (
  db: SqliteDatabase,
  projectId: string,
  chapterIds: readonly string[],
  former: ReadonlyMap<string, StoredChapter>,
  arriving: ReadonlyMap<string, string>,
) => string[]

/** Items take over what was written into their episodes, and the order. */
export const carryEpisodesToItems: CarryToItems = (db, projectId, chapterIds, former, arriving) => {
  const carried = chapterIds.flatMap((chapterId) => {
    const episode = selectRow(db, TABLES.chapters, { project_id: projectId, id: chapterId })
    const itemId = cellText(episode?.outline_item_id)
    const item = selectRow(db, TABLES.outlineItems, { project_id: projectId, id: itemId })
    if (!episode) return []
    // Who has deleted the item of a script gets none again.
    if (!item) return arriving.has(chapterId) || isPlanned(episode) ? makeItem(db, projectId, episode) : []
    const { volume_id, word_target } = episode
    const [planned, title] = [cellText(item.title), cellText(episode.title)]
    const held = former.get(chapterId)
    const told = readAgreedPayload(db, { projectId, entityType: 'chapter', entityId: chapterId }, [])
    const name = cleanEpisodeTitleBody(planned)
    // The name of a range, which counts as a whole, is not this episode's.
    const isUnnamed = arriving.has(itemId) ? name !== planned : name === cleanEpisodeTitleBody(told?.title)
    const isTeams = isPlanned(episode) || !held?.content
    const summary = cellText(item.summary)
    // An item that had the plot of its episode goes along with that.
    const words = {
      ...retitled({ title: planned, summary }, isTeams || isUnnamed ? title : followNumber(planned, planned, title)),
      ...((isTeams || arriving.has(itemId) || held.summary === summary) && plotOf(episode, item)),
    }
    const fields = { volume_id, word_target, ...words }
    const isSame = Object.entries(fields).every(([column, value]) => item[column] === value)
    if (isSame || statement(db, FIRST_EPISODE).get(projectId, itemId)?.id !== chapterId) return []
    return retell(db, projectId, episode, item, fields)
  })
  return [...new Set([...carried, ...arrangeItems(db, projectId)])]
}

/**
 * By volume, whether its chapters tell the plots. Earlier studios gave most blank ones sentences of their own, which must not take
 * the place of the plots. `sentences` are those that nobody has published since the first upload.
 */
const TOLD_BY_VOLUME = `SELECT id, total(is_plot) >= total(is_other) AS tells_plots, total(is_other AND NOT is_later) AS sentences
  FROM (SELECT chapter.volume_id AS id, chapter.summary = item.summary AS is_plot,
      word_count = 0 AND chapter.summary NOT IN (item.summary, ?) AS is_other,
      chapter.id IN (SELECT value FROM json_each(?)) AS is_later
    FROM chapters AS chapter JOIN outline_items AS item USING (project_id) WHERE project_id = ? AND item.id = outline_item_id)
  GROUP BY id`

/** Only the first upload says which item a chapter tells. One that has gone to another since has lost the name of its own. */
function tieByPlots(db: SqliteDatabase, projectId: string): void {
  const book = readStoredPlan(db, projectId)
  const { itemOf, tellersOf } = bookOf(book)
  const items = uniqueIndex(book.outlineItems, ({ summary }) => (isPlaceholderSummary(summary) ? '' : summary))
  for (const chapter of book.chapters) {
    const { id, title, summary } = chapter
    const [own, item, name] = [itemOf(chapter), items.get(summary), cleanEpisodeTitleBody(title)]
    if (!own || !item || item === own) continue
    // What is written keeps its name. But two may only have exchanged their plots.
    const isWritten = hasWrittenContent(chapter, book.context)
    const isChosen = isWritten && tellersOf(item.id).every((one) => one.summary === summary)
    if (isChosen || !name || name !== cleanEpisodeTitleBody(own.title))
      updateRow(db, TABLES.chapters, { project_id: projectId, id, outline_item_id: item.id })
  }
}

/** In a novel, an item goes on with the plot of its unwritten chapters, unless it had another one, or one of them has. */
export const carryPlotsToItems: CarryToItems = (db, projectId, chapterIds, former, arriving) => {
  if (chapterIds.length === 0 || !holdsTeamText(db, projectId)) return []
  const itemIds = readItemIds(db, projectId)
  if (itemIds.every((id) => arriving.has(id))) tieByPlots(db, projectId)
  // The items of a new copy have one time with the chapters that nobody has published since the first upload.
  const later = chapterIds.filter((id) => arriving.get(id) !== arriving.get(itemIds[0] ?? ''))
  const blank = resolveFallbackChapterSummary('novel')
  const volumes = statement(db, TOLD_BY_VOLUME).all(blank, JSON.stringify(later), projectId)
  const plots = 'SELECT summary FROM chapters WHERE project_id = ? AND outline_item_id = ? AND (word_count = 0 OR ?)'
  return chapterIds.flatMap((id) => {
    const chapter = selectRow(db, TABLES.chapters, { project_id: projectId, id })
    const item = selectRow(db, TABLES.outlineItems, { project_id: projectId, id: cellText(chapter?.outline_item_id) })
    // Its item lies on a teammate's machine. What is noted down here under its number may be another story.
    if (!item && itemIds.length > 0) updateRow(db, TABLES.chapters, { project_id: projectId, id, outline_item_id: '' })
    if (!chapter || !item || !isPlanned(chapter)) return []
    const [itemId, title, name] = [cellText(item.id), cellText(item.title), cellText(chapter.title)]
    const isLater = arriving.has(itemId) && arriving.get(itemId) !== arriving.get(id) && !plannedRange({ title })
    // Whatever of a chapter is changed, the sentence of an earlier studio comes along.
    const isReplanned = ['title', 'volume_id', 'word_target'].every((column) => chapter[column] === item[column])
    const told = volumes.find((volume) => volume.id === chapter.volume_id)
    const isOlder = isLater && Boolean(told?.tells_plots || (isReplanned && !told?.sentences))
    if (chapter.summary === item.summary || !(isOlder || item.summary === former.get(id)?.summary)) return []
    const isOther = (plot: Row) => plot.summary !== chapter.summary && !isPlaceholderSummary(plot.summary)
    if (statement(db, plots).all(projectId, itemId, Number(isOlder)).some(isOther)) return []
    // A chapter that waits for another plot has lost the one that was deleted on a teammate's machine.
    const isWaiting = isPlaceholderSummary(chapter.summary) && !hasOwnName(name)
    const plot = isWaiting ? { summary: chapter.summary, conflict: '' } : plotOf(chapter, item)
    const number = unitNumberOf(title) ?? unitNumberOf(name) ?? 0
    const named = isOlder && (isWaiting || hasOwnName(name)) && { title: withNumber(name, number) }
    return retell(db, projectId, chapter, item, { ...plot, ...named })
  })
}

/** What the studio has noted of the plan in the working files follows, as it does where the plan is changed by hand. */
export function carryPlanToNotes(db: SqliteDatabase, projectId: string, former: readonly OutlineItem[]): string[] {
  const { outlineItems, outlineVolumes } = readStoredPlan(db, projectId)
  const documentsOf = statement(db, 'SELECT * FROM workflow_documents WHERE project_id = ? AND volume_id = ?')
  const volumes = outlineVolumes.map((volume) => ({
    ...volume,
    workflowDocuments: documentsOf.all(projectId, volume.id).map(workflowDocumentCodec.fromRow),
  }))
  return withNotesOfPlan(volumes, former, outlineItems).flatMap(({ id, workflowDocuments }, at) =>
    workflowDocuments
      .filter((document) => !volumes[at]?.workflowDocuments.includes(document))
      .map((document) => {
        const row = workflowDocumentCodec.toRow(document)
        updateRow(db, TABLES.workflowDocuments, { project_id: projectId, volume_id: id, ...row })
        return `${id}:${document.key}`
      }),
  )
}

/**
 * Called before the episodes are deleted. The answer is called afterwards: it deletes the items that have no episode left,
 * whose words stay in the sync log, and answers them.
 */
export function itemsOfDeletedEpisodes(
  db: SqliteDatabase,
  projectId: string,
  chapterIds: readonly string[],
): () => string[] {
  if (chapterIds.length === 0) return () => []
  const isFresh = !selectRow(db, TABLES.projects, { id: projectId })
  const itemIds = new Set(chapterIds.map((chapterId) => itemIdOf(db, projectId, chapterId)))
  return () => {
    // A fresh copy knows none of them, and has the items of the first upload, when each had its episode.
    const left = isFresh ? readItemIds(db, projectId) : [...itemIds]
    return (isTeamDrama(db, projectId) ? left : []).filter((itemId) => {
      const item = selectRow(db, TABLES.outlineItems, { project_id: projectId, id: itemId })
      if (!item || statement(db, FIRST_EPISODE).get(projectId, itemId)) return false
      const { title, conflict, summary } = item
      logTexts(db, projectId, `“${title}”已从团队云删除，它的集纲随之删除`, { title, conflict, summary })
      return deleteRow(db, TABLES.outlineItems, item)
    })
  }
}

/** Nothing but what the outline says stands in it, and the cloud has never heard of it. */
function isUnusedHere(db: SqliteDatabase, projectId: string, episode: Row): boolean {
  const { id, outline_item_id, title, summary, word_count, humanized_content, asset_association_overrides_json } =
    episode
  const item = selectRow(db, TABLES.outlineItems, { project_id: projectId, id: outline_item_id })
  const chapter = { entityType: 'chapter', entityId: cellText(id) }
  const belongings = readChapterBelongings(db, projectId, chapter.entityId)
  const { lastRemoteHash = '' } = readSyncRow(db, projectId, chapter) ?? {}
  const waiting = readActiveCloudWorkspaceOutboxOperation(db, projectId)?.changes.map(entityKey)
  return (
    title === item?.title &&
    (summary === item?.summary || isPlaceholderSummary(summary)) &&
    !word_count &&
    !humanized_content &&
    isSameValue(
      normalizeChapterAssetAssociationOverrides(parseJson(asset_association_overrides_json)),
      normalizeChapterAssetAssociationOverrides(undefined),
    ) &&
    belongings.every(({ entityType }) => entityType === 'chapter_asset_association') &&
    !lastRemoteHash &&
    !waiting?.includes(entityKey(chapter))
  )
}

/**
 * An item whose episode was deleted gets a blank one on every machine that opens the drama. The one that the cloud has
 * stays; answers deletions for those that were made here for the same items.
 */
export function readBlankTwins(
  db: SqliteDatabase,
  projectId: string,
  incoming: readonly WorkspaceCloudEntity[],
): WorkspaceCloudEntity[] {
  const arriving = incoming.filter(({ entityType, deleted }) => entityType === 'chapter' && !deleted)
  if (arriving.length === 0 || !isDrama(db, projectId)) return []
  const ids = new Set(arriving.map(({ entityId }) => entityId))
  const itemIds = new Set(arriving.map((entity) => trimmedText(payloadRecord(entity)?.outlineItemId)).filter(Boolean))
  const ofItem = statement(db, 'SELECT * FROM chapters WHERE project_id = ? AND outline_item_id = ?')
  return [...itemIds]
    .flatMap((itemId) => ofItem.all(projectId, itemId))
    .filter((episode) => !ids.has(cellText(episode.id)) && isUnusedHere(db, projectId, episode))
    .map(({ id }) => toDeletedEntity({ projectId, entityType: 'chapter', entityId: cellText(id) }))
}
