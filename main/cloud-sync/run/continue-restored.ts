import type { SqliteDatabase } from '@main/support/sqlite'
import { markProjectCloudRestored } from '../state/project-marks'
import type { SyncRequest } from './coordinator'

/** The copies here go on from where they were when the work went into the recycle bin. */
export function continueRestored(
  db: SqliteDatabase,
  cloudProjectId: string,
  schedule: (request: SyncRequest) => void,
): void {
  for (const projectId of markProjectCloudRestored(db, cloudProjectId)) {
    schedule({ reason: 'cloud-project-restored', projectId, immediate: true })
  }
}
