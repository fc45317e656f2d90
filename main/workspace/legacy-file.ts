import { readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { BROUGHT_BACK, findNewestBackupWithBooks } from '@main/backups/rescue'
import { logError } from '@main/support/log-error'
import { isMissing } from '@main/support/missing'
import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import { createWorkspaceEntityIdMap, remapWorkspaceEntityIds } from '@shared/copies/remap'
import { isRecord, uniqueId } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import { getWorkspaceFilePath } from './paths'
import { linkBooks } from './schema/60-plan-links'
import { normalizeReceivedPayload } from './snapshot/base'

/** Most tables are keyed by id alone, so one id that two projects of the file share would fail the whole import. */
function withDistinctIds(payload: WorkspacePayload): WorkspacePayload {
  const taken = new Set<string>()
  const keyedInProject = { outlineVolumes: [], messages: [], globalAssistantSessions: [], aiRuns: [] }
  const workspaces = Object.entries(payload.workspaces).map(([projectId, workspace]) => {
    const newIds = createWorkspaceEntityIdMap({ ...workspace, ...keyedInProject }, uniqueId)
    const repeated = new Map([...newIds].filter(([id]) => taken.has(id)))
    for (const id of newIds.keys()) taken.add(id)
    return [projectId, repeated.size > 0 ? remapWorkspaceEntityIds(workspace, repeated) : workspace]
  })
  return { ...payload, workspaces: Object.fromEntries(workspaces) }
}

/** The number in the database's head that says so. It goes along into backups. */
const TAKEN_OVER = 1
const ANY_CONTENT = ['projects', 'deleted_local_projects', 'reference_works', 'knowledge_documents']
  .map((table) => `SELECT 1 FROM ${table}`)
  .join(' UNION ALL ')

/** Imports `workspace.json` once, into a database that holds nothing yet. The file stays; no failure stops the host. */
export async function migrateLegacyWorkspaceFile(
  db: SqliteDatabase,
  dataDirectory: string,
  write: (payload: WorkspacePayload) => void,
): Promise<void> {
  try {
    if (db.pragma('application_id', { simple: true }) !== 0 || db.prepare(ANY_CONTENT).get()) return
    const stored: unknown = JSON.parse(await readFile(getWorkspaceFilePath(dataDirectory), 'utf8'))
    if (!isRecord(stored)) return
    const payload = withDistinctIds(normalizeReceivedPayload(stored, undefined))
    // Backups with books say that this is no upgrade: the database was lost, and with it what came after the file.
    const wasLost = findNewestBackupWithBooks(dirname(dataDirectory)) !== undefined
    await runWithSqliteBusyRetry(() => write(payload))
    linkBooks(db)
    db.pragma(`application_id = ${wasLost ? BROUGHT_BACK : TAKEN_OVER}`)
  } catch (error) {
    if (!isMissing(error)) logError('[workspace] workspace.json was not imported:', error)
  }
}
