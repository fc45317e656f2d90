// What one page has written, as the others take it in: the records as they are stored now.
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceMutation } from '@shared/mutations/types'
import { groupBy, nowIso, recordList, type UnknownRecord } from '@shared/values'
import { entityTypeOfList, type PagePatch, type PatchedRecord } from '@shared/workspace/patch'
import { chapterRowOf } from './mutations/apply-batch'
import { cellText, type Row } from './rows/codec'
import { payloadFromRows } from './rows/from-rows'
import { projectCodec, workspaceSettingsCodec } from './rows/projects'
import { selectRow, statement } from './rows/statements'
import { ownerColumn, rowKey, TABLES, type Table, type TableRows } from './rows/tables'
import type { RowWrite } from './snapshot/plan'

const OF_NO_PROJECT: readonly Table[] = [
  TABLES.appSettings,
  TABLES.knowledgeDocuments,
  TABLES.referenceWorks,
  TABLES.coverWorkbenchHistory,
]

export function writeOfMutation(mutation: WorkspaceMutation): RowWrite {
  return { kind: 'update', table: TABLES.chapters, row: chapterRowOf(mutation) }
}

/** The ids of a list in its order. */
export function readListOrder(db: SqliteDatabase, table: Table, projectId: string): string[] {
  const order = table.newestFirst ? 'created_at DESC, rowid DESC' : table.order ? 'sort_order, rowid' : 'rowid'
  const isOfProject = !OF_NO_PROJECT.includes(table)
  const sql = `SELECT id FROM ${table.name} ${isOfProject ? 'WHERE project_id = ?' : ''} ORDER BY ${order}`
  const rows = statement(db, sql).all(isOfProject ? [projectId] : [])
  return rows.map(({ id }) => cellText(id))
}

/** A document of a volume travels with it. */
function recordOf({ kind, table, row }: RowWrite): RowWrite {
  if (table !== TABLES.workflowDocuments) return { kind, table, row }
  return { kind: 'update', table: TABLES.outlineVolumes, row: { project_id: row.project_id, id: row.volume_id } }
}

/** The written rows without the texts of chapters, which can be long: a page reads them when it needs them. */
function readRows(db: SqliteDatabase, written: readonly RowWrite[]): TableRows {
  const rows = new Map<Table, Map<string, Row>>()
  function add(table: Table, row: Row): void {
    const { content, ...others } = row
    const found = rows.get(table) ?? new Map<string, Row>()
    rows.set(table, found.set(rowKey(table, row), table === TABLES.chapters ? others : row))
  }
  for (const { table, row } of written) {
    const stored = selectRow(db, table, row)
    if (stored) add(table, stored)
    if (table !== TABLES.outlineVolumes) continue
    const documents = statement(db, 'SELECT * FROM workflow_documents WHERE project_id = ? AND volume_id = ?')
    for (const document of documents.all(row.project_id, row.id)) add(TABLES.workflowDocuments, document)
  }
  return new Map([...rows].map(([table, found]) => [table, [...found.values()]]))
}

/** An idle page keeps its patches for long, and most of them tell of a text that was typed into. */
function withoutUnwrittenTexts(
  { content: _, humanizedContent, ...chapter }: UnknownRecord,
  writes: readonly RowWrite[],
) {
  const isWritten = writes.some(({ row }) => row.id === chapter.id && row.humanized_content !== undefined)
  return isWritten ? { ...chapter, humanizedContent } : chapter
}

const changesOrder = ({ kind, row }: RowWrite) => kind !== 'update' || row.sort_order !== undefined

function patchOf(db: SqliteDatabase, projectId: string, written: readonly RowWrite[]): PagePatch {
  const project = selectRow(db, TABLES.projects, { id: projectId })
  const rows = readRows(db, written)
  const payload = payloadFromRows(new Map([...rows, [TABLES.projects, project ? [project] : []]]), false)
  const { theme, appSettings } = payload
  const members: object = { ...payload, ...payload.workspaces[projectId] }
  const updatedAt = nowIso()
  const changes: PatchedRecord[] = []
  const put = (entityType: string, entityId: string, record: object) =>
    changes.push({ op: 'upsert', entityType, entityId, payload: record, updatedAt })

  if (project && rows.has(TABLES.projects)) put('project', projectId, projectCodec.fromRow(project))
  for (const settings of rows.get(TABLES.workspaceSettings) ?? [])
    put('workspace_settings', projectId, workspaceSettingsCodec.fromRow(settings))
  if (rows.has(TABLES.appSettings)) put('app_settings', '', { theme, appSettings })

  const listOrder: PagePatch['listOrder'] = {}
  for (const [list, table] of Object.entries(TABLES)) {
    const entityType = entityTypeOfList(list)
    const writes = written.filter((write) => write.table === table)
    if (!entityType || writes.length === 0) continue
    for (const { kind, row } of writes)
      if (kind === 'delete') changes.push({ op: 'delete', entityType, entityId: cellText(row.id), updatedAt })
    for (const record of recordList(Reflect.get(members, list)))
      put(entityType, cellText(record.id), table === TABLES.chapters ? withoutUnwrittenTexts(record, writes) : record)
    if (writes.some(changesOrder)) listOrder[list] = readListOrder(db, table, projectId)
  }

  const counts = new Map(rows.get(TABLES.chapters)?.map((row) => [row.id, Number(row.word_count)]))
  const bodies = written.filter(({ table, row }) => table === TABLES.chapters && row.content !== undefined)
  return {
    projectId,
    changes,
    listOrder,
    writtenBodies: Object.fromEntries(bodies.map(({ row }) => [row.id, counts.get(row.id) ?? 0])),
  }
}

/** One patch for each project. What belongs to none goes with the first; without any there is nothing to tell. */
export function patchesOfWrites(db: SqliteDatabase, writes: readonly RowWrite[]): PagePatch[] {
  const [first] = statement(db, 'SELECT id FROM projects LIMIT 1').all()
  const byProject = groupBy(writes.map(recordOf), ({ table, row }) =>
    cellText(OF_NO_PROJECT.includes(table) ? first?.id : row[ownerColumn(table)]),
  )
  return [...byProject].flatMap(([projectId, written]) => (projectId ? [patchOf(db, projectId, written)] : []))
}
