// The pictures that were deleted from their card and that nothing else shows. In doubt they stay.
import { join } from 'node:path'
import { WORKSPACE_DATABASE_KEY } from '@main/backups/layout'
import { isMissing } from '@main/support/missing'
import type { SqliteDatabase } from '@main/support/sqlite'
import { errorMessage } from '@shared/values'
import { readCheckedDatabase } from './checks'
import { filesAt, type Inventory, type StorageInventoryFile } from './inventory'
import { createNameSearch, PICTURE_EXTENSIONS } from './named-files'

const DAY_MS = 24 * 60 * 60 * 1000
/** As long a team can take a deletion back. */
const TEAM_DAYS = 30
/** They keep account of pictures, also of deleted ones, and show none. */
const LEDGER = /^(?:removed_images|workspace_image_)/
const TEAM_LEDGER = /^(?:cloud_|workspace_asset)/

const { addNames, addNamesOf, addNamesElsewhere, nameOf } = createNameSearch(PICTURE_EXTENSIONS)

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

export function deletedPictureFiles(inventory: Inventory): StorageInventoryFile[] {
  const { root, warnings } = inventory
  try {
    const { files, used, shared } = readCheckedDatabase(root, join(root, WORKSPACE_DATABASE_KEY), (db) =>
      readDeletions(db, inventory),
    )
    if (files.length === 0) return []
    addNamesElsewhere(inventory, used)
    return files.filter(({ path }) => {
      const name = nameOf(path)
      return name !== undefined && !used.has(name) && !shared.has(name)
    })
  } catch (error) {
    if (!isMissing(error)) warnings.add(`无法确认已删除的图片是否还在使用，均已保留：${errorMessage(error)}`)
    return []
  }
}
