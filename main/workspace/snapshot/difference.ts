import { chapterKey } from '@shared/chapters/chapter-key'
import { isDigest, isSameText } from '@shared/text/digest'
import { isTitleAsLoaded } from '@shared/text/episode-titles'
import { isSameValue } from '@shared/values'
import { readColdChapterKeys } from '@shared/workspace/envelope'
import { NAMES_OF_NAMELESS } from '@shared/workspace/normalize'
import type { ExplicitCloudDelete, WorkspacePayload } from '@shared/workspace/types'
import { cellText, type Row } from '../rows/codec'
import { rowKey, TABLES, type Table, type TableRows } from '../rows/tables'
import { sharedRowsOf, workspaceRowsOf } from '../rows/to-rows'
import { touchedProjects, type WorkspaceBase } from './base'

export interface ChangedRow {
  table: Table
  row: Row
  /** As it is in the base. */
  before?: Row | undefined
  /** The columns that differ from the base: all of them when it lacks the row. */
  columns: string[]
}

interface RemovedRow {
  table: Table
  row: Row
  /** The user deleted it, which holds even against a guard. */
  explicit?: boolean
}

/** What a writer did to its base. */
export interface Difference {
  changed: ChangedRow[]
  removed: RemovedRow[]
}

/** Of a text, one side may have the digest. Alone, a digest is no text that could be written. */
function isChanged(value: Row[string], before: Row[string]): boolean {
  if (value === before || isDigest(value)) return false
  return !(isDigest(before) && isSameText(cellText(value), cellText(before)))
}

const changedColumns = (row: Row, before: Row | undefined) =>
  Object.keys(row).filter((column) => isChanged(row[column], before?.[column]))

const NAMELESS = new Map([
  [TABLES.outlineItems, NAMES_OF_NAMELESS.item],
  [TABLES.chapters, NAMES_OF_NAMELESS.chapter],
])

/** Opening a drama is no edit of it: for a team its author would have to publish that, and might contradict a teammate. */
function isOnlyLoaded(table: Table, { title }: Row, before: Row | undefined): boolean {
  const fallbackLabel = NAMELESS.get(table)
  return !!before && !!fallbackLabel && isTitleAsLoaded(cellText(title), cellText(before.title), fallbackLabel)
}

function compareRows(
  next: TableRows,
  base: TableRows | undefined,
  columnsOf: (table: Table, key: string, row: Row, before?: Row) => string[],
  into: Difference,
): void {
  for (const [table, rows] of next) {
    const before = new Map(base?.get(table)?.map((row) => [rowKey(table, row), row]))
    for (const row of rows) {
      const key = rowKey(table, row)
      const known = before.get(key)
      const columns = columnsOf(table, key, row, known)
      if (columns.length > 0) into.changed.push({ table, row, before: known, columns })
      before.delete(key)
    }
    for (const row of before.values()) into.removed.push({ table, row })
  }
}

/**
 * Only the deletion of a project removes it or its documents; a payload that merely lacks it does not. Nor does one that
 * lacks a version remove that: a page need not know any.
 */
function withoutLackingRecords(removed: RemovedRow[]): RemovedRow[] {
  const lacking = new Set(removed.filter(({ table }) => table === TABLES.projects).map(({ row }) => row.id))
  const isDeleted = ({ table, row }: RemovedRow) =>
    table !== TABLES.projects && table !== TABLES.chapterVersions && !lacking.has(row.project_id)
  return removed.filter(isDeleted)
}

function explicitRemovals(
  payload: WorkspacePayload,
  deletes: readonly ExplicitCloudDelete[],
  shared: TableRows,
): RemovedRow[] {
  return deletes.flatMap(({ projectId, entityType, entityId }) => {
    const table = Object.values(TABLES).find((entry) => entry.entityType === entityType)
    if (!table) return []
    const workspace = payload.workspaces[projectId]
    const held = shared.get(table) ?? (workspace && workspaceRowsOf(projectId, workspace).get(table))
    if (held?.some((row) => row.id === entityId)) return []
    return [{ table, row: { project_id: projectId, id: entityId }, explicit: true }]
  })
}

/** Most saves change one project at most, and need not encode the records of all others. */
function withoutProjectsOf(payload: WorkspacePayload, other: WorkspacePayload | undefined): WorkspacePayload {
  const others = new Set(other?.projects)
  return { ...payload, projects: payload.projects.filter((project) => !others.has(project)) }
}

/** Compares stored forms. Without a base everything counts as changed and nothing as removed. */
export function differenceOf(
  payload: WorkspacePayload,
  base: WorkspaceBase | undefined,
  explicitDeletes: readonly ExplicitCloudDelete[] = [],
): Difference {
  const touched = touchedProjects(payload, base)
  const cold = readColdChapterKeys(payload, (projectId) => touched.includes(projectId))
  const isKnownBody = (key: string, content: unknown) => cold.has(key) || content === base?.bodies.get(key)
  const dramas = new Set(payload.projects.flatMap(({ id, projectKind }) => (projectKind === 'short-drama' ? id : [])))
  const columnsOf = (table: Table, key: string, row: Row, before?: Row) => {
    const isKept = (column: string) =>
      column === 'title' && dramas.has(cellText(row.project_id)) && isOnlyLoaded(table, row, before)
    const columns = changedColumns(row, before).filter((column) => !isKept(column))
    if (table !== TABLES.chapters) return columns
    const others = columns.filter((column) => column !== 'content')
    return isKnownBody(key, row.content) ? others : [...others, 'content']
  }

  const difference: Difference = { changed: [], removed: [] }
  const shared = sharedRowsOf(withoutProjectsOf(payload, base?.payload))
  compareRows(shared, base && sharedRowsOf(withoutProjectsOf(base.payload, payload)), columnsOf, difference)
  for (const projectId of touched) {
    const workspace = payload.workspaces[projectId]!
    const before = base?.payload.workspaces[projectId]
    // A save mostly concerns one project, and the others need not be encoded.
    const hasKnownBodies = workspace.chapters.every(({ id, content }) =>
      isKnownBody(chapterKey(projectId, id), content),
    )
    if (hasKnownBodies && isSameValue(workspace, before)) continue
    compareRows(
      workspaceRowsOf(projectId, workspace),
      before && workspaceRowsOf(projectId, before),
      columnsOf,
      difference,
    )
  }
  return {
    changed: difference.changed,
    removed: [...explicitRemovals(payload, explicitDeletes, shared), ...withoutLackingRecords(difference.removed)],
  }
}
