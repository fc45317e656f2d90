import { readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { logWarning } from '@main/support/log-error'
import { openDatabase, type SqliteDatabase } from '@main/support/sqlite'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import { assertDeletedLocalProject } from '@main/workspace/tombstones'
import { stableVqCanvasLegacySessionPartition, stableVqCanvasSessionPartition } from '@shared/canvas/scope-storage'
import { isProjectId } from '@shared/projects/id'
import { asRecord, parseJson } from '@shared/values'
import {
  assertDatabaseCompanions,
  listIfPresent,
  removeManagedPath,
  statIfPresent,
  validateCleanupPaths,
} from './cleanup-paths'
import { userDataRoot } from './places'

// A window may still hold the session folders of a project that is being deleted. They are only noted then, and go
// at the next start, before any window exists.

export interface PendingSessionCleanupRecord {
  version: 1
  projectId: string
  chapterIds: string[]
}

const MAX_RECORD_BYTES = 2 * 1024 * 1024
const MAX_CHAPTER_IDS = 10_000

export const pendingSessionFolder = (dataDir: string) => join(userDataRoot(dataDir), 'project-session-cleanup-v1')

function areChapterIds(value: unknown): value is string[] {
  return Array.isArray(value) && value.length <= MAX_CHAPTER_IDS && value.every(isProjectId)
}

export function pendingSessionPath(dataDir: string, projectId: string): string {
  if (!isProjectId(projectId)) throw new Error('项目 ID 无效')
  return join(pendingSessionFolder(dataDir), `${projectId}.json`)
}

export function projectSessionPaths(dataDir: string, projectId: string, chapterIds: readonly string[]): string[] {
  const partitions = new Set([
    stableVqCanvasSessionPartition({ projectId }),
    ...chapterIds.map((chapterId) => stableVqCanvasLegacySessionPartition({ projectId, chapterId })),
  ])
  return [...partitions].map((name) => join(userDataRoot(dataDir), 'Partitions', name.replace(/^persist:/, '')))
}

export function readPendingSessions(dataDir: string, projectId: string): PendingSessionCleanupRecord | undefined {
  const path = pendingSessionPath(dataDir, projectId)
  validateCleanupPaths(userDataRoot(dataDir), [path])
  const stats = statIfPresent(path)
  if (!stats) return undefined
  if (stats.size > MAX_RECORD_BYTES) throw new Error('项目会话清理记录过大')
  const { version, projectId: owner, chapterIds } = asRecord(parseJson(readFileSync(path, 'utf8')))
  if (version !== 1 || owner !== projectId || !areChapterIds(chapterIds)) throw new Error('项目会话清理记录无效')
  return { version, projectId, chapterIds }
}

/** Answers whether there was a session folder to note. */
export async function deferProjectSessions(dataDir: string, projectId: string, chapterIds: readonly string[]) {
  if (!projectSessionPaths(dataDir, projectId, chapterIds).some(statIfPresent)) return false
  const record: PendingSessionCleanupRecord = { version: 1, projectId, chapterIds: [...new Set(chapterIds)] }
  if (!areChapterIds(record.chapterIds)) throw new Error('项目会话归属无效，未清理文件')
  const path = pendingSessionPath(dataDir, projectId)
  validateCleanupPaths(userDataRoot(dataDir), [path])
  await writePrivateFile(path, JSON.stringify(record))
  return true
}

async function removeSessions(db: SqliteDatabase, dataDir: string, projectId: string): Promise<boolean> {
  const record = readPendingSessions(dataDir, projectId)
  if (!record) return false
  assertDeletedLocalProject(db, projectId)
  const root = userDataRoot(dataDir)
  const folders = projectSessionPaths(dataDir, projectId, record.chapterIds)
  validateCleanupPaths(root, folders)
  for (const folder of folders) await removeManagedPath(root, folder)
  await rm(pendingSessionPath(dataDir, projectId), { force: true })
  return true
}

/** For the start. A record that cannot be completed stays for the next one. */
export async function cleanupPendingProjectSessions(dataDir: string): Promise<{ cleaned: number; pending: number }> {
  const root = userDataRoot(dataDir)
  const counts = { cleaned: 0, pending: 0 }
  validateCleanupPaths(root, [pendingSessionFolder(dataDir)])
  const projectIds = listIfPresent(pendingSessionFolder(dataDir))
    .filter((entry) => entry.isFile() && entry.name.endsWith('.json'))
    .map(({ name }) => basename(name, '.json'))
    .filter(isProjectId)
  if (projectIds.length === 0) return counts

  const file = getWorkspaceDbPath(dataDir)
  validateCleanupPaths(root, [file])
  assertDatabaseCompanions(file)
  const db = openDatabase(file, { readonly: true })
  for (const projectId of projectIds) {
    try {
      if (await removeSessions(db, dataDir, projectId)) counts.cleaned++
    } catch (error) {
      logWarning(`[project-cleanup] session cleanup of ${projectId} deferred:`, error)
      counts.pending++
    }
  }
  db.close()
  return counts
}
