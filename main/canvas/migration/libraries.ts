import { constants } from 'node:fs'
import { access, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { unlessMissing } from '@main/support/missing'
import { readDatabase } from '@main/support/sqlite'
import { asRecord, parseJson, trimmedList } from '@shared/values'
import { BLANK_BOARD } from './merge-databases'

/** Tells the library of a project from those that its chapters once had. */
export const JOINED_MARKER = '.vq-project-library-migration'

const exists = (path: string, mode = constants.F_OK): Promise<boolean> =>
  access(path, mode).then(
    () => true,
    () => false,
  )

export const libraryDatabase = (userFolder: string) => join(userFolder, 'library', 'workflows.db')

export const hasLibraryDatabase = (userFolder: string) => exists(libraryDatabase(userFolder), constants.R_OK)

/** Earlier versions began such a one where they did not find the library of a moved data folder. */
export function isBlankLibrary(userFolder: string): boolean {
  return readDatabase(libraryDatabase(userFolder), (db) => {
    try {
      return !db.prepare(`SELECT 1 FROM workflows WHERE NOT (${BLANK_BOARD}) LIMIT 1`).get()
    } catch {
      // Another canvas keeps its boards in a form of its own.
      return false
    }
  })
}

/** The users whose libraries this one has taken in. */
export const readJoined = async (userFolder: string): Promise<string[]> =>
  trimmedList(asRecord(parseJson(await unlessMissing(readFile(join(userFolder, JOINED_MARKER), 'utf8')))).sourceUserIds)

/**
 * The library that served the whole project while the data lay elsewhere. Of several without a marker each served one
 * chapter, and they have yet to be joined.
 */
export async function findMovedLibrary(userFolders: readonly string[]): Promise<string | undefined> {
  for (const folder of userFolders) if (await exists(join(folder, JOINED_MARKER))) return folder
  return userFolders.length === 1 ? userFolders[0] : undefined
}
