// The pictures that were deleted from their card and that nothing else shows. In doubt they stay.
import { readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { WORKSPACE_DATABASE_KEY } from '@main/backups/layout'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { textColumnsOf } from '@main/projects/references'
import { readTableCatalog } from '@main/projects/table-catalog'
import { isMissing } from '@main/support/missing'
import { quoteIdentifier as quoted, type SqliteDatabase } from '@main/support/sqlite'
import { errorMessage } from '@shared/values'
import { readCheckedDatabase } from './checks'
import { filesAt, type Inventory, type StorageInventoryFile } from './inventory'
import { regenerableFiles } from './selections'

const DAY_MS = 24 * 60 * 60 * 1000
/** As long a team can take a deletion back. */
const TEAM_DAYS = 30
const MAX_TEXT_BYTES = 64 * 1024 * 1024
const DATABASE = /\.(?:db|sqlite3?)$/i
const DOCUMENT = /\.json$|^\.workflow-/i
const PICTURE_NAMES = /[\w.-]+\.(?:avif|gif|jpe?g|png|webp)/gi
const EXTENSIONS = ['avif', 'gif', 'jpg', 'jpeg', 'png', 'webp']
/** They keep account of pictures, also of deleted ones, and show none. */
const LEDGER = /^(?:removed_images|workspace_image_)/
const TEAM_LEDGER = /^(?:cloud_|workspace_asset)/

/** Found wherever a record, a board or an address names the file, whatever stands before the name. */
function addNames(names: Set<string>, text: string): void {
  for (const [name] of text.replace(/%(?:25)*2f/gi, '/').matchAll(PICTURE_NAMES)) names.add(name.toLowerCase())
}

function addNamesOf(db: SqliteDatabase, namesFor: (table: string) => Set<string> | undefined): void {
  for (const table of readTableCatalog(db)) {
    const names = namesFor(table.name)
    if (!names) continue
    for (const column of textColumnsOf(table)) {
      const text = `CAST(${column} AS TEXT)`
      const hasPicture = EXTENSIONS.map((extension) => `${text} LIKE '%.${extension}%'`).join(' OR ')
      const rows = db.prepare<[], string>(`SELECT ${text} FROM ${quoted(table.name)} WHERE ${hasPicture}`).pluck()
      for (const found of rows.iterate()) addNames(names, found)
    }
  }
}

/** The names of pictures that a team knows, and whose deletion it may still take back. */
function withoutExpired(db: SqliteDatabase, shared: Set<string>): Set<string> {
  const [expired, recent] = [new Set<string>(), new Set<string>()]
  const deletions = db.prepare<[], { images: string; time: string }>(
    'SELECT removed_images_json AS images, created_at AS time FROM cloud_sync_image_deletions',
  )
  for (const { images, time } of deletions.iterate())
    addNames(Date.parse(time) < Date.now() - TEAM_DAYS * DAY_MS ? expired : recent, images)
  return new Set([...shared].filter((name) => !expired.has(name) || recent.has(name)))
}

function readDeletions(db: SqliteDatabase, inventory: Inventory) {
  const paths = db.prepare<[], string>('SELECT DISTINCT path FROM removed_images').pluck().all()
  const own = paths.filter((path) => /^assets\/projects\/(?!.*\.\.)/.test(path))
  const files = filesAt(
    inventory,
    own.map((path) => join(inventory.root, 'data', path)),
  )
  const [used, shared] = [new Set<string>(), new Set<string>()]
  // Reading all texts takes a while, and the notes of deletions outlast their files.
  if (files.length === 0) return { files, used, shared }
  addNamesOf(db, (table) => (LEDGER.test(table) ? undefined : TEAM_LEDGER.test(table) ? shared : used))
  return { files, used, shared: withoutExpired(db, shared) }
}

/** Boards, jobs and other libraries beside the workspace. */
function addNamesElsewhere(inventory: Inventory, names: Set<string>): void {
  const { root } = inventory
  const passed = new Set([
    join(root, WORKSPACE_DATABASE_KEY),
    join(root, 'data', IP_MONITOR_DATABASE),
    ...regenerableFiles(inventory).map(({ path }) => path),
  ])
  for (const { path, size } of filesAt(inventory, [join(root, 'data'), join(root, 'jimeng-local')])) {
    const name = basename(path)
    if (passed.has(path) || size === 0) continue
    if (DATABASE.test(name)) readCheckedDatabase(root, path, (db) => addNamesOf(db, () => names))
    else if (DOCUMENT.test(name)) {
      if (size > MAX_TEXT_BYTES) throw new Error(`${name} 过大`)
      addNames(names, readFileSync(path, 'utf8'))
    }
  }
}

export function deletedPictureFiles(inventory: Inventory): StorageInventoryFile[] {
  const { root, warnings } = inventory
  try {
    const { files, used, shared } = readCheckedDatabase(root, join(root, WORKSPACE_DATABASE_KEY), (db) =>
      readDeletions(db, inventory),
    )
    if (files.length === 0) return []
    addNamesElsewhere(inventory, used)
    return files.filter(({ path }) => {
      const name = basename(path).toLowerCase()
      // A name of other characters could not have been found.
      return name.replace(PICTURE_NAMES, '') === '' && !used.has(name) && !shared.has(name)
    })
  } catch (error) {
    if (!isMissing(error)) warnings.add(`无法确认已删除的图片是否还在使用，均已保留：${errorMessage(error)}`)
    return []
  }
}
