import { inReadTransaction, type SqliteDatabase, sqliteErrorKind } from '@main/support/sqlite'
import { formatProjectWordCount } from '@shared/projects/display'
import type { WorkspacePayload } from '@shared/workspace/types'
import { cellText, type Row } from '../rows/codec'
import { payloadFromRows } from '../rows/from-rows'
import { selectRow, statement } from '../rows/statements'
import { isOfBook, ownerColumn, TABLES, type Table, type TableRows } from '../rows/tables'
import { DIGESTED_TEXTS, type DigestedTexts } from '../schema/50-text-digests'
import { columnNames } from '../schema/columns'
import { readTextDigests } from '../text-digests'

export interface ReadOptions {
  /** Leaves out the `content` of chapters, and nothing else. */
  coldChapterBodies?: boolean
  /** In the place of versions and de-AI texts stand their digests. Of a damaged database the texts are read while they can be. */
  textDigests?: boolean
  /** For a copy of the project: in it, too, an outdated de-AI version must not pass for one of today. */
  humanizedSources?: boolean
  /** Only the rows of this project; every table must then be one that has projects. */
  projectId?: string
  /** All projects are listed, but only these have a workspace. */
  books?: readonly string[]
  /** Leaves out the rows that lie on damaged pages. Without its list of projects there is still no library. */
  skipsDamage?: boolean
  /** All, unless they are named. */
  tables?: readonly Table[]
}

function chapterQuery(db: SqliteDatabase, withBodies: boolean, withHumanized = true, withSources = false): string {
  // A damaged file is read as it is, also before its upgrade.
  const hasMembers = !db.readonly || columnNames(db, 'chapters').includes('extra_json')
  return `SELECT chapter.id, chapter.project_id, volume_id, outline_item_id, title, summary, status, word_target,
      word_count, sort_order, ${withSources ? 'humanized_from,' : ''} ${withHumanized ? 'humanized_content,' : ''} ${hasMembers ? 'extra_json,' : ''}
      ${withBodies ? "coalesce(content, '') AS content," : ''}
      coalesce(overrides_json, asset_association_overrides_json) AS asset_association_overrides_json
    FROM chapters AS chapter LEFT JOIN chapter_asset_associations AS association
      ON association.project_id = chapter.project_id AND association.chapter_id = chapter.id`
}

/** What is stored behind the text, its pages lie in the way of. */
const VERSION_QUERY = `SELECT id, project_id, chapter_id, title, summary, status, word_target, created_at
  FROM chapter_versions`

function unlessDamaged<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    if (sqliteErrorKind(error) !== 'damaged') throw error
    return undefined
  }
}

/** Damage counts as nothing only on a connection that cannot write. Any other must learn of it. */
const readPastDamage = <T>(db: SqliteDatabase, read: () => T) => (db.readonly ? unlessDamaged(read) : read())

function readSoundRows(db: SqliteDatabase, table: Table, source: string, name: string): Row[] {
  const last = unlessDamaged(() => statement(db, `SELECT max(rowid) AS last FROM ${table.name}`).get()?.last)
  const row = statement(db, `${source} WHERE ${name}.rowid = ?`)
  const rows: Row[] = []
  for (let rowid = 1; rowid <= Number(last); rowid++) rows.push(...(unlessDamaged(() => row.all(rowid)) ?? []))
  return rows
}

function withDigests(db: SqliteDatabase, texts: DigestedTexts, rows: Row[]): Row[] {
  const projects = new Map<unknown, Map<unknown, string>>()
  for (const row of rows) {
    const digests = projects.get(row.project_id) ?? readTextDigests(db, texts, cellText(row.project_id))
    projects.set(row.project_id, digests)
    row[texts.column] = digests.get(row.id) ?? ''
  }
  return rows
}

export function readTableRows(db: SqliteDatabase, options: ReadOptions = {}): TableRows {
  const { coldChapterBodies, projectId, books, tables = Object.values(TABLES) } = options
  const digestedTexts = options.textDigests && !options.skipsDamage ? DIGESTED_TEXTS : []
  function queryOf(table: Table, isDigested: boolean): [source: string, name: string] {
    if (table === TABLES.chapters)
      return [chapterQuery(db, !coldChapterBodies, !isDigested, options.humanizedSources), 'chapter']
    return [isDigested ? VERSION_QUERY : `SELECT * FROM ${table.name}`, table.name]
  }
  function read(table: Table): Row[] {
    const digested = digestedTexts.find((texts) => texts.table === table.name)
    const [source, name] = queryOf(table, digested !== undefined)
    const owners = projectId === undefined ? isOfBook(table) && books : [projectId]
    const owner = ownerColumn(table)
    const filter = owners ? `WHERE ${name}.${owner} = ?` : ''
    const query = () => statement(db, `${source} ${filter} ORDER BY ${name}.rowid`)
    const readAll = () => (owners ? owners.flatMap((id) => query().all(id)) : query().all())
    if (digested) return withDigests(db, digested, readAll())
    if (!options.skipsDamage || table === TABLES.projects) return readAll()
    const isWanted = (row: Row) => !owners || owners.includes(cellText(row[owner]))
    return unlessDamaged(readAll) ?? readSoundRows(db, table, source, name).filter(isWanted)
  }
  // A transaction that has met damage cannot be ended in order, and nobody writes to such a file.
  if (options.skipsDamage) return new Map(tables.map((table) => [table, read(table)]))
  return inReadTransaction(db, () => new Map(tables.map((table) => [table, read(table)])))
}

/** The stored twin of a row, as a snapshot would show it. */
export function readStoredRow(db: SqliteDatabase, table: Table, row: Row): Row | undefined {
  if (table !== TABLES.chapters) return selectRow(db, table, row)
  return statement(db, `${chapterQuery(db, true)} WHERE chapter.project_id = ? AND chapter.id = ?`).get(
    row.project_id,
    row.id,
  )
}

/** The stored totals lag behind the texts, and only books that are read tell theirs. */
function withTotals(db: SqliteDatabase, payload: WorkspacePayload): WorkspacePayload {
  const sql = 'SELECT project_id, sum(word_count) AS total FROM chapters GROUP BY project_id'
  const rows = readPastDamage(db, () => statement(db, sql).all()) ?? []
  const totals = new Map(rows.map(({ project_id, total }) => [project_id, formatProjectWordCount(Number(total))]))
  const projects = payload.projects.map((project) => ({
    ...project,
    wordCount: totals.get(project.id) ?? project.wordCount,
  }))
  return { ...payload, projects }
}

/** Before any settings are stored, it is the first project. */
export function readSelectedProjectId(db: SqliteDatabase): string {
  const settings = readPastDamage(db, () => selectRow(db, TABLES.appSettings, { id: 1 }))
  return cellText(settings ? settings.selected_project_id : statement(db, 'SELECT id FROM projects LIMIT 1').get()?.id)
}

/** `rows` were read with the same options. */
export function snapshotOfRows(db: SqliteDatabase, rows: TableRows, options: ReadOptions): WorkspacePayload {
  const payload = payloadFromRows(rows, options.coldChapterBodies === true, options.books)
  return options.books ? withTotals(db, payload) : payload
}

export const readWorkspaceSnapshot = (db: SqliteDatabase, options: ReadOptions = {}): WorkspacePayload =>
  snapshotOfRows(db, readTableRows(db, options), options)

/** The workspaces of some projects, with only the records that have images. */
export function readStoredAssets(db: SqliteDatabase, projectIds: readonly string[]): WorkspacePayload['workspaces'] {
  const tables = [TABLES.projects, TABLES.characters, TABLES.sceneFamilies, TABLES.sceneLocations, TABLES.propItems]
  const read = (projectId: string) => payloadFromRows(readTableRows(db, { tables, projectId }), false).workspaces
  return Object.assign({}, ...projectIds.map(read))
}
