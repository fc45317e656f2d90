import { quoteIdentifier as quoted, type SqliteDatabase } from '@main/support/sqlite'
import type { WorkspacePayload } from '@shared/workspace/types'
import { type CatalogTable, readTableCatalog } from './table-catalog'

const STILL_IN_USE = '该项目的素材仍被未删除项目引用，已停止清理以保护正在使用的项目；请先在引用项目中保存独立副本'

/** The last form is a Windows path as it stands inside JSON text. */
const PATH_SEPARATORS = ['/', '\\', '\\\\']

function columnsOfType({ columns }: CatalogTable, type: RegExp): string[] {
  return columns.filter((column) => type.test(column.type)).map(({ name }) => quoted(name))
}

/** A project's settings, with the pictures of its visual style, name their owner only through a foreign key. */
function projectColumns({ ownerColumns, foreignKeys }: CatalogTable): string[] {
  const keyed = foreignKeys.filter(({ parent }) => parent === 'projects').flatMap(({ columns }) => columns)
  return [...new Set([...ownerColumns, ...keyed.map(({ from }) => from)])].map(quoted)
}

export function assertProjectFilesUnusedByOtherProjects(db: SqliteDatabase, projectId: string): void {
  const [slashed, backslashed, escaped] = PATH_SEPARATORS.map((mark) =>
    ['assets', 'projects', projectId, ''].join(mark),
  )
  for (const table of readTableCatalog(db)) {
    const owned = projectColumns(table).map((column) => `${column} IN (SELECT id FROM projects WHERE id <> @projectId)`)
    const mentions = columnsOfType(table, /TEXT/i).map(
      (column) => `instr(${column}, @slashed) OR instr(${column}, @backslashed) OR instr(${column}, @escaped)`,
    )
    if (owned.length === 0 || mentions.length === 0) continue
    const query = `SELECT 1 FROM ${quoted(table.name)} WHERE (${owned.join(' OR ')}) AND (${mentions.join(' OR ')})`
    if (db.prepare(query).get({ projectId, slashed, backslashed, escaped })) throw new Error(STILL_IN_USE)
  }
}

/** The same for what pages hold and no disk has taken yet. */
export function assertProjectFilesUnusedByUnsavedWork(unsaved: readonly WorkspacePayload[], projectId: string): void {
  const isBorrowing = unsaved.some(({ workspaces }) => {
    const others = Object.entries(workspaces).filter(([id]) => id !== projectId)
    return JSON.stringify(others).replaceAll(/\\+/g, '/').includes(`assets/projects/${projectId}/`)
  })
  if (isBorrowing) throw new Error(STILL_IN_USE)
}

/** To be looked for in text that is in lower case and has its slashes unescaped. */
export const canvasImportReference = (segment: string) => `/vq-canvas-imports/${segment.toLowerCase()}/`

export const textColumnsOf = (table: CatalogTable) => columnsOfType(table, /TEXT|CHAR|CLOB|JSON|BLOB|ANY|^$/i)

/** Whether a row refers to the import folder. Rows that are wholly the owner's do not count. */
export function hasCanvasImportReference(db: SqliteDatabase, segment: string, ownerProjectId?: string): boolean {
  return readTableCatalog(db).some((table) => {
    const mentions = textColumnsOf(table).map(
      (column) => `instr(replace(lower(CAST(${column} AS TEXT)), '\\/', '/'), @reference)`,
    )
    if (mentions.length === 0) return false
    const foreign = ownerProjectId ? table.ownerColumns.map((column) => `${quoted(column)} IS NOT @owner`) : []
    const query = `SELECT 1 FROM ${quoted(table.name)} WHERE (${foreign.join(' OR ') || 1}) AND (${mentions.join(' OR ')})`
    return db.prepare(query).get({ reference: canvasImportReference(segment), owner: ownerProjectId }) !== undefined
  })
}

export function readOtherProjectIds(db: SqliteDatabase, projectId: string): string[] {
  return db.prepare<[string], string>('SELECT id FROM projects WHERE id <> ?').pluck().all(projectId)
}
