// What the author has deleted stays on his disk, and is no business of whoever gets the archive.
import { VOICE_EXTENSIONS } from '@main/asset-files/paths'
import { readRemovedImages } from '@main/assets/rows'
import { createNameSearch, PICTURE_EXTENSIONS } from '@main/storage/named-files'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { ArchiveRecords } from '@shared/archives/types'
import { ASSET_KIND_LIST } from '@shared/assets/kinds'

const CARD_FOLDERS = new Set<string>(ASSET_KIND_LIST.map(({ folder }) => folder))

const { addNames, nameOf } = createNameSearch([...PICTURE_EXTENSIONS, ...VOICE_EXTENSIONS], 1)

/**
 * Tells a picture that was deleted, and what lies in the folder of a deleted card. Whatever the archive still names in any
 * of its entries belongs to it.
 */
export function createDeletedFileCheck(
  db: SqliteDatabase,
  { project, workspace }: ArchiveRecords,
  entries: Iterable<unknown>,
) {
  const { characters, sceneFamilies, sceneLocations, propItems } = workspace
  const cards = new Set([characters, sceneFamilies, sceneLocations, propItems].flat().map(({ id }) => id))
  const removed = readRemovedImages(db, project.id)
  let named: Set<string> | undefined

  function isOfDeletedCard(path: string): boolean {
    const [folder = '', cardId = ''] = path.split('/').slice(3)
    return CARD_FOLDERS.has(folder) && !cards.has(cardId)
  }

  function isNamed(file: string): boolean {
    if (!named) {
      named = new Set()
      for (const entry of entries) addNames(named, JSON.stringify(entry))
    }
    const name = nameOf(file)
    return name === undefined || named.has(name)
  }

  /** `path` is the stored form of `file`. */
  return (path: string, file: string): boolean => (removed.has(path) || isOfDeletedCard(path)) && !isNamed(file)
}
