// Which files the texts of the user-data directory name: records, boards, jobs and addresses.
import { readFileSync } from 'node:fs'
import { basename, join, sep } from 'node:path'
import { WORKSPACE_DATABASE_KEY } from '@main/backups/layout'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { textColumnsOf } from '@main/projects/references'
import { readTableCatalog } from '@main/projects/table-catalog'
import { quoteIdentifier as quoted, type SqliteDatabase } from '@main/support/sqlite'
import { readCheckedDatabase } from './checks'
import { filesAt, type Inventory } from './inventory'
import { regenerableFiles } from './selections'

export const PICTURE_EXTENSIONS = ['avif', 'gif', 'jpeg', 'jpg', 'png', 'webp']

const MAX_TEXT_BYTES = 64 * 1024 * 1024
const DATABASE = /\.(?:db|sqlite3?)$/i
const DOCUMENT = /\.json$|^\.workflow-/i

/** For files of some kinds, by their names, each with so many of the `folders` above it. */
export function createNameSearch(extensions: readonly string[], folders = 0) {
  const pattern = String.raw`(?<![\w.-])(?:[\w.-]+/){${folders}}[\w.-]+\.(?:${extensions.join('|')})`
  const names = new RegExp(pattern, 'gi')
  const wholeName = new RegExp(`^${pattern}$`, 'i')

  /** Found whatever stands before the name. */
  function addNames(found: Set<string>, text: string): void {
    const plain = text.replace(/%(?:25)*2f|\\+\/?/gi, '/')
    for (const [name] of plain.matchAll(names)) found.add(name.toLowerCase())
  }

  function addNamesOf(db: SqliteDatabase, namesFor: (table: string) => Set<string> | undefined): void {
    for (const table of readTableCatalog(db)) {
      const found = namesFor(table.name)
      if (!found) continue
      for (const column of textColumnsOf(table)) {
        const text = `CAST(${column} AS TEXT)`
        const hasName = extensions.map((extension) => `${text} LIKE '%.${extension}%'`).join(' OR ')
        const rows = db.prepare<[], string>(`SELECT ${text} FROM ${quoted(table.name)} WHERE ${hasName}`).pluck()
        for (const row of rows.iterate()) addNames(found, row)
      }
    }
  }

  return {
    addNames,
    addNamesOf,

    /** Boards, jobs and other libraries beside the workspace. */
    addNamesElsewhere(inventory: Inventory, found: Set<string>, leftOut: readonly string[] = []): void {
      const { root } = inventory
      const passed = new Set([
        join(root, WORKSPACE_DATABASE_KEY),
        join(root, 'data', IP_MONITOR_DATABASE),
        ...regenerableFiles(inventory).map(({ path }) => path),
        ...leftOut,
      ])
      for (const { path, size } of filesAt(inventory, [join(root, 'data'), join(root, 'jimeng-local')])) {
        const name = basename(path)
        if (passed.has(path) || size === 0) continue
        if (DATABASE.test(name)) readCheckedDatabase(root, path, (db) => addNamesOf(db, () => found))
        else if (DOCUMENT.test(name)) {
          if (size > MAX_TEXT_BYTES) throw new Error(`${name} 过大`)
          addNames(found, readFileSync(path, 'utf8'))
        }
      }
    },

    /** Undefined for one that could not have been found. */
    nameOf(path: string): string | undefined {
      const name = path
        .split(sep)
        .slice(-1 - folders)
        .join('/')
      return wholeName.test(name) ? name.toLowerCase() : undefined
    },
  }
}
