import { posix } from 'node:path'
import { nameOfRecord } from '@shared/changes/record-texts'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { WorkspaceCloudAssetIntegrityIssue } from '@shared/cloud-sync/outcomes'
import { groupBy } from '@shared/values'

/** A record that waits for a file which is neither here nor in the cloud, so that only its author can go on. */
export interface HeldBackRecord {
  entityType: string
  entityId: string
  /** Names the record and the files. */
  message: string
}

export function readHeldBackRecords(
  changes: readonly WorkspaceEntityChange[],
  issues: readonly WorkspaceCloudAssetIntegrityIssue[],
): HeldBackRecord[] {
  const lost = groupBy(
    issues.filter(({ reason }) => reason === 'source-missing'),
    entityKey,
  )
  return changes.flatMap(({ op, entityType, entityId, payload }) => {
    const files = lost.get(entityKey({ entityType, entityId }))
    if (op === 'delete' || !files) return []
    const shown = nameOfRecord(payload)
    const names = [...new Set(files.map(({ localPath }) => posix.basename(localPath)))].join('、')
    const message = `${shown && `“${shown}”的`}修改还没有同步：本机没有原始文件 ${names}，云端也没有。补上或移除它后会继续同步`
    return [{ entityType, entityId, message }]
  })
}
