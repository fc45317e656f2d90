// The backup that an author needs when the library is gone or damaged.
import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { readDatabase, type SqliteDatabase } from '@main/support/sqlite'
import {
  filesBeside,
  GENERATED_BACKUP_DIR_PATTERN,
  getBackupRootPath,
  isDatedAhead,
  mirrorOf,
  SAFETY_BACKUP_PATTERN,
  SAFETY_DIR_NAME,
  WORKSPACE_DATABASE_KEY,
} from './layout'
import { IP_MONITOR_DATABASE } from './regenerable'

interface BackupWithBooks {
  /** Its folder, or the file of a backup that is the database alone. */
  path: string
  isDatabaseAlone: boolean
}

/** In the head of a library: it was lost, and an old `workspace.json` has taken its place. */
export const BROUGHT_BACK = 2

/** Nothing where the file cannot be read. */
function readFrom<T>(file: string, read: (db: SqliteDatabase) => T): T | undefined {
  try {
    return readDatabase(file, read)
  } catch {
    return undefined
  }
}

const readIds = (file: string, table: 'projects' | 'deleted_local_projects'): string[] =>
  readFrom(file, (db) => db.prepare<[], string>(`SELECT id FROM ${table}`).pluck().all()) ?? []

const isBroughtBack = (file: string): boolean =>
  readFrom(file, (db) => db.pragma('application_id', { simple: true })) === BROUGHT_BACK

function pathsIn(folder: string, pattern: RegExp): string[] {
  try {
    return readdirSync(folder).flatMap((name) => (pattern.test(name) ? join(folder, name) : []))
  } catch {
    return []
  }
}

/** The newest first. */
function listBackups(userDataDir: string): BackupWithBooks[] {
  const root = getBackupRootPath(userDataDir)
  const whole = pathsIn(root, GENERATED_BACKUP_DIR_PATTERN)
  const databases = pathsIn(join(root, SAFETY_DIR_NAME), SAFETY_BACKUP_PATTERN)
  return [...whole, ...databases]
    .sort((a, b) => Number(isDatedAhead(a)) - Number(isDatedAhead(b)) || (basename(a) < basename(b) ? 1 : -1))
    .map((path) => ({ path, isDatabaseAlone: databases.includes(path) }))
}

const databaseOf = ({ path, isDatabaseAlone }: BackupWithBooks) =>
  isDatabaseAlone ? path : join(mirrorOf(path), WORKSPACE_DATABASE_KEY)

/** The newest backup with a book that the author has not deleted. */
export function findNewestBackupWithBooks(userDataDir: string): BackupWithBooks | undefined {
  const deleted = new Set(readIds(join(userDataDir, WORKSPACE_DATABASE_KEY), 'deleted_local_projects'))
  return listBackups(userDataDir).find((backup) =>
    readIds(databaseOf(backup), 'projects').some((id) => !deleted.has(id)),
  )
}

/** That backup, while the library shows no book although nobody deleted them. */
export function findBackupOfLostLibrary(userDataDir: string): BackupWithBooks | undefined {
  const isEmpty = readIds(join(userDataDir, WORKSPACE_DATABASE_KEY), 'projects').length === 0
  return isEmpty ? findNewestBackupWithBooks(userDataDir) : undefined
}

/** The newest backup of the library that an old `workspace.json` has taken the place of. */
export function findBackupOfReplacedLibrary(userDataDir: string): BackupWithBooks | undefined {
  if (!isBroughtBack(join(userDataDir, WORKSPACE_DATABASE_KEY))) return undefined
  return listBackups(userDataDir)
    .filter((backup) => readIds(databaseOf(backup), 'projects').length > 0)
    .find((backup) => !isBroughtBack(databaseOf(backup)))
}

/** Of backups in their order, the first of each book that is not accounted for. */
function firstOfEachBook(backups: BackupWithBooks[], accounted: Iterable<string>): string[] {
  const accountedFor = new Set(accounted)
  return backups.flatMap((backup) => {
    const database = databaseOf(backup)
    const lost = readIds(database, 'projects').filter((id) => !accountedFor.has(id))
    for (const id of [...lost, ...readIds(database, 'deleted_local_projects')]) accountedFor.add(id)
    return lost.length > 0 ? [backup.path] : []
  })
}

/**
 * The newest backup of each book that is neither in the library nor was deleted there. Nothing may remove these. What came
 * back from an old `workspace.json` stands for no book that was written on after that.
 */
export function findLastBackups(userDataDir: string): string[] {
  const library = join(userDataDir, WORKSPACE_DATABASE_KEY)
  const inLibrary = [...readIds(library, 'projects'), ...readIds(library, 'deleted_local_projects')]
  const backups = listBackups(userDataDir)
  const old = new Set(backups.filter((backup) => isBroughtBack(databaseOf(backup))))
  const written = backups.filter((backup) => !old.has(backup))
  return [...firstOfEachBook([...old], inLibrary), ...firstOfEachBook(written, isBroughtBack(library) ? [] : inLibrary)]
}

export function describeWayBack(userDataDir: string, backup: BackupWithBooks | undefined): string {
  if (!backup) return '没有找到可用的备份，请先导出还能打开的作品。'
  const data = join(userDataDir, 'data')
  const hasMarketData = (folder: string) => existsSync(join(folder, IP_MONITOR_DATABASE))
  const isLeftOut = hasMarketData(data) && !hasMarketData(join(mirrorOf(backup.path), 'data'))
  const files = filesBeside(backup.path)
  const others = backup.isDatabaseAlone && existsSync(files) ? `缺少的画布、任务记录和技能在 ${files} 里。` : ''
  const copy = backup.isDatabaseAlone
    ? '把该文件复制为新的 data/workspace.db，并放回其余文件和文件夹（名称以 workspace.db 开头的除外）'
    : `把备份中的 userData/data 复制到原处${isLeftOut ? `，并放回备份里没有的 ${IP_MONITOR_DATABASE}（IP 每日监控的数据）` : ''}`
  return `最近一份含有作品的备份：${backup.path}。恢复步骤：退出砚舟写作（用浏览器写作时，结束 npm run web 或 npm start，只关网页不够），把 ${data} 改名留存，${copy}，再重新启动。${others}`
}
