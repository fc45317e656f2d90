// Chapters, volumes and plot threads stand in an order that none of their records carries. It travels beside them.
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText, type Row } from '@main/workspace/rows/codec'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES, type Table } from '@main/workspace/rows/tables'
import { joinedOrder, movedApart } from '@shared/changes/joined-order'
import { inListOrder } from '@shared/cloud-sync/list-order'
import type { CloudListOrder } from '@shared/cloud-sync/wire'
import { volumeNumberOf } from '@shared/outline/find-volume'
import { inVolumeOrder } from '@shared/outline/items'
import { hasLowerNumber, unitNumberOf } from '@shared/outline/next-number'
import { asRecord, groupBy, isSameValue, parseJson, trimmedList, uniqueTrimmedList } from '@shared/values'

const LISTS: Record<string, Table> = {
  // The chapters are arranged by them.
  outlineVolumes: TABLES.outlineVolumes,
  chapters: TABLES.chapters,
  plotThreads: TABLES.plotThreads,
}

function readIds(db: SqliteDatabase, projectId: string, table: Table): string[] {
  const sql = `SELECT id FROM ${table.name} WHERE project_id = ? ORDER BY sort_order, rowid`
  return statement(db, sql)
    .all(projectId)
    .map(({ id }) => cellText(id))
}

export function readListOrder(db: SqliteDatabase, projectId: string): CloudListOrder {
  return Object.fromEntries(Object.entries(LISTS).map(([name, table]) => [name, readIds(db, projectId, table)]))
}

/** The order that the cloud had when it was last heard of. */
export function readListOrderOfCloud(db: SqliteDatabase, projectId: string): CloudListOrder {
  const sql = 'SELECT list_order_json FROM cloud_sync_projects WHERE local_project_id = ?'
  const known = asRecord(parseJson(statement(db, sql).get(projectId)?.list_order_json))
  return Object.fromEntries(Object.entries(known).map(([name, ids]) => [name, trimmedList(ids)]))
}

/**
 * Nothing while it is the one that the cloud has. Records that the cloud lists and this machine lacks do not count: two
 * machines of which one lacks a record would send their orders for ever.
 */
export function readListOrderToSend(db: SqliteDatabase, projectId: string): CloudListOrder | undefined {
  const order = readListOrder(db, projectId)
  const known = readListOrderOfCloud(db, projectId)
  const isKnown = ([name, ids]: [string, string[]]) => {
    const held = new Set(ids)
    return isSameValue(
      ids,
      known[name]?.filter((id) => held.has(id)),
    )
  }
  return Object.entries(order).every(isKnown) ? undefined : order
}

/** Lists whose order the cloud has now, since it has accepted it, or told of it. The others keep theirs. */
export function noteListOrderOfCloud(db: SqliteDatabase, projectId: string, order: CloudListOrder): void {
  const sql = 'UPDATE cloud_sync_projects SET list_order_json = ? WHERE local_project_id = ?'
  statement(db, sql).run(JSON.stringify({ ...readListOrderOfCloud(db, projectId), ...order }), projectId)
}

/** What two have added in one place stands by its numbers. Threads have none. */
const NUMBER_OF: Record<string, (title: string) => number | undefined> = {
  outlineVolumes: volumeNumberOf,
  chapters: unitNumberOf,
}

function numbersIn(db: SqliteDatabase, projectId: string, name: string) {
  const numberOf = NUMBER_OF[name]
  if (!numberOf) return undefined
  const read = statement(db, `SELECT title FROM ${LISTS[name]!.name} WHERE project_id = ? AND id = ?`)
  const title = (id: string) => cellText(read.get(projectId, id)?.title)
  return (id: string, added: string) => hasLowerNumber(title(id), title(added), numberOf)
}

/** A chapter has its place among those of its volume: whoever takes some to another volume has not moved the rest. */
function sectionsOf(db: SqliteDatabase, projectId: string, name: string): string[][] {
  if (name !== 'chapters') return [readIds(db, projectId, LISTS[name]!)]
  const sql = 'SELECT id, volume_id FROM chapters WHERE project_id = ? ORDER BY sort_order, rowid'
  const rows = statement(db, sql).all(projectId)
  const chapters = rows.map(({ id, volume_id }) => ({ id: cellText(id), volumeId: cellText(volume_id) }))
  const volumes = readIds(db, projectId, TABLES.outlineVolumes).map((id) => ({ id }))
  const sections = groupBy(inVolumeOrder(chapters, volumes), ({ volumeId }) => volumeId)
  return [...sections.values()].map((section) => section.map(({ id }) => id))
}

function arrange(db: SqliteDatabase, projectId: string, table: Table, ids: readonly string[]): void {
  const place = statement(
    db,
    `UPDATE ${table.name} SET sort_order = ? WHERE project_id = ? AND id = ? AND sort_order <> ?`,
  )
  for (const [position, id] of ids.entries()) place.run(position, projectId, id, position)
}

/**
 * What was deleted here and comes back from the cloud gets its old place there: its order may still name it, and so is no
 * new one. `before` is what the lists held until then.
 */
export function placeReturnedRecords(db: SqliteDatabase, projectId: string, before: CloudListOrder): void {
  const known = readListOrderOfCloud(db, projectId)
  for (const [name, table] of Object.entries(LISTS)) {
    const ids = readIds(db, projectId, table)
    const [held, named, present] = [before[name], known[name], ids].map((list) => new Set(list))
    const rest = ids.filter((id) => held!.has(id) || !named!.has(id))
    if (rest.length === ids.length) continue
    const ofCloud = [...named!].filter((id) => present!.has(id))
    arrange(db, projectId, table, inListOrder([...new Set([...ofCloud, ...ids])], rest))
  }
}

/** Puts volumes that have come with a team's chapters before those that the author has added himself since. */
export function placeVolumesOfTeam(
  db: SqliteDatabase,
  projectId: string,
  held: ReadonlySet<string>,
  ofTeam: readonly string[],
): void {
  const present = readIds(db, projectId, TABLES.outlineVolumes)
  const volumes = ofTeam.filter((id) => present.includes(id))
  const [known, before] = [volumes.filter((id) => held.has(id)), present.filter((id) => held.has(id))]
  const hasLower = numbersIn(db, projectId, 'outlineVolumes')!
  const ids = joinedOrder(known, volumes, before, 'yields', (volume, own) => !hasLower(own, volume))
  arrange(db, projectId, TABLES.outlineVolumes, ids)
}

type Listed = readonly { id: string }[]

/** What a page has added `before` it heard of the cloud's chapters stands behind the one that it follows there. */
export function placeCrossedChapters(db: SqliteDatabase, projectId: string, before: Listed, own: Listed): void {
  const [known, held] = [before, own].map((chapters) => chapters.map(({ id }) => id)) as [string[], string[]]
  const others = readIds(db, projectId, TABLES.chapters).filter((id) => known.includes(id) || !held.includes(id))
  const now = inListOrder(others, readListOrderOfCloud(db, projectId).chapters ?? [])
  arrange(db, projectId, TABLES.chapters, joinedOrder(known, held, now, 'stands'))
}

/**
 * Pages count the places in their lists. Without this, what a page adds later would stand before what the cloud has
 * added, or behind a gap that it has left.
 */
export function numberPlaces(db: SqliteDatabase, projectId: string): void {
  for (const table of Object.values(LISTS)) arrange(db, projectId, table, readIds(db, projectId, table))
}

/**
 * Sorts the lists of a project by an order from the cloud, once the records of the pull are written. What was moved here
 * stays so, unless others have moved the same: these rows are answered. Episodes that `areCounted` by their places have no
 * numbers that could tell them.
 */
export function applyListOrderOfCloud(
  db: SqliteDatabase,
  projectId: string,
  order: CloudListOrder,
  { areCounted = false } = {},
): Row[] {
  const known = readListOrderOfCloud(db, projectId)
  const movedBack: Row[] = []
  for (const [name, table] of Object.entries(LISTS)) {
    if (isSameValue(known[name], order[name])) continue
    const goesBefore = areCounted && name === 'chapters' ? undefined : numbersIn(db, projectId, name)
    const ids = sectionsOf(db, projectId, name).flatMap((section) => {
      const present = new Set(section)
      const before = (known[name] ?? section).filter((id) => present.has(id))
      const ofCloud = uniqueTrimmedList(order[name]).filter((id) => present.has(id))
      const [heard, named] = [new Set(before), new Set(ofCloud)]
      const arrangedHere = section.filter((id) => heard.has(id) || !named.has(id))
      const apart = movedApart(before, arrangedHere, ofCloud)
      movedBack.push(...apart.map((id) => selectRow(db, table, { project_id: projectId, id }) ?? {}))
      return joinedOrder(before, arrangedHere, ofCloud, 'yields', goesBefore)
    })
    arrange(db, projectId, table, ids)
  }
  noteListOrderOfCloud(db, projectId, order)
  return movedBack
}
