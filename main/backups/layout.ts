// What a backup holds and what it is called. The storage clean-up reads the same layout.
import { basename, join } from 'node:path'

export const BACKUP_REASONS = [
  'startup',
  'before-update-install',
  'before-cloud-sync',
  'before-archive-import',
  'before-import',
] as const

export type BackupReason = (typeof BACKUP_REASONS)[number]

export const BACKUP_DIR_NAME = 'backups'
export const SAFETY_DIR_NAME = 'workspace-db-safety'
export const MANIFEST_FILE_NAME = 'manifest.json'
export const PARTIAL_MARK = '.partial-'
export const SQLITE_FILE_NAME = 'workspace.db'
export const WORKSPACE_DATABASE_KEY = `data/${SQLITE_FILE_NAME}`
export const IMAGE_INVENTORY_KEY = 'data/workspace-image-inventory.json'

/** The key of the session files stays out: a backup that is carried away opens no account. */
export const BACKUP_ENTRY_NAMES = ['data', 'project-skills', 'jimeng-local', 'auth', 'kept-lists.json']

const GENERATED_NAME = String.raw`^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-(?:${BACKUP_REASONS.join('|')})`
export const GENERATED_BACKUP_DIR_PATTERN = new RegExp(`${GENERATED_NAME}$`)
export const SAFETY_BACKUP_PATTERN = new RegExp(String.raw`${GENERATED_NAME}-workspace\.db$`)

/** Beside the copy of a database: the folder with what else cannot be made again, laid out like the user-data directory. */
export const filesBeside = (databaseBackup: string): string =>
  databaseBackup.replace(new RegExp(`-${SQLITE_FILE_NAME.replace('.', '\\.')}$`), '-files')

export const getBackupRootPath = (userDataDir: string): string => join(userDataDir, BACKUP_DIR_NAME)

/** The folder of a backup that can serve as a user-data directory. */
export const mirrorOf = (backupPath: string): string => join(backupPath, 'userData')

export const partialPathOf = (path: string): string => `${path}${PARTIAL_MARK}${process.pid}`

/** Names sort by time. */
export function backupName(reason: BackupReason, time: Date): string {
  return `${time.toISOString().replace(/[:.]/g, '-')}-${reason}`
}

/** Whether a clock that has been set back since has dated the backup. It is older than it says. */
export function isDatedAhead(path: string, now = new Date()): boolean {
  return basename(path) >= backupName('startup', new Date(now.getTime() + 1))
}
