import { readFile } from 'node:fs/promises'
import { logError } from '@main/support/log-error'
import { isMissing } from '@main/support/missing'
import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import { createWorkspaceEntityIdMap, remapWorkspaceEntityIds } from '@shared/projects/copy-remap'
import { isRecord, uniqueId } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import { getWorkspaceFilePath } from './paths'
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

/** Imports `workspace.json` into a database that never had a project. The file stays; no failure stops the host. */
export async function migrateLegacyWorkspaceFile(
  db: SqliteDatabase,
  dataDirectory: string,
  write: (payload: WorkspacePayload) => void,
): Promise<void> {
  try {
    if (db.prepare('SELECT 1 FROM projects UNION ALL SELECT 1 FROM deleted_local_projects').get()) return
    const stored: unknown = JSON.parse(await readFile(getWorkspaceFilePath(dataDirectory), 'utf8'))
    if (!isRecord(stored)) return
    const payload = withDistinctIds(normalizeReceivedPayload(stored, undefined))
    await runWithSqliteBusyRetry(() => write(payload))
  } catch (error) {
    if (!isMissing(error)) logError('[workspace] workspace.json was not imported:', error)
  }
}
