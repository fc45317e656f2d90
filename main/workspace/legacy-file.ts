import { readFile } from 'node:fs/promises'
import { runWithSqliteBusyRetry, type SqliteDatabase } from '@main/support/sqlite'
import { isRecord } from '@shared/values'
import type { WorkspacePayload } from '@shared/workspace/types'
import { getWorkspaceFilePath } from './paths'
import { normalizeReceivedPayload } from './snapshot/base'

/** Imports `workspace.json` into a database that never had a project. The file stays; no failure stops the host. */
export async function migrateLegacyWorkspaceFile(
  db: SqliteDatabase,
  dataDirectory: string,
  write: (payload: WorkspacePayload) => void,
): Promise<void> {
  try {
    if (db.prepare('SELECT 1 FROM projects UNION ALL SELECT 1 FROM deleted_local_projects').get()) return
    const stored: unknown = JSON.parse(await readFile(getWorkspaceFilePath(dataDirectory), 'utf8'))
    if (isRecord(stored)) await runWithSqliteBusyRetry(() => write(normalizeReceivedPayload(stored, undefined)))
  } catch {
    // Nearly always there is no such file.
  }
}
