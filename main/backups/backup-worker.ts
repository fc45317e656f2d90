// Hashing and copying a whole data folder would stall the host's event loop.
import { serveWorker } from '@main/support/workers'
import { createWorkspaceDatabaseBackupAtPath } from './sqlite-snapshot'
import { createUserDataBackupAtPath, type UserDataBackupOptions } from './user-data-backup'

const quitting = new AbortController()

const operations = {
  backUpUserData: (options: UserDataBackupOptions) => createUserDataBackupAtPath(options, quitting.signal),
  backUpDatabase: createWorkspaceDatabaseBackupAtPath,
  abort: (reason: string) => quitting.abort(new Error(reason)),
}

export type BackupOperations = typeof operations

serveWorker(operations)
