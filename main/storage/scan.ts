import { getBackupRootPath } from '@main/backups/layout'
import type { StorageOverview } from '@shared/storage/types'
import { nowIso } from '@shared/values'
import { deletedPictureFiles } from './deleted-pictures'
import { endedJobBytes } from './ended-jobs'
import { allocatedBytes, filesAt, freeBytesOf, reclaimableBytes, reportedWarnings, takeInventory } from './inventory'
import { partitionsOnDisk, projectStorage, readWorkspaceFacts } from './project-usage'
import { removedCardFiles } from './removed-cards'
import { deletedProjectBackupFiles, oldBackupFiles, regenerableFiles } from './selections'

/** The browser caches are left at 0: only the host can ask a session. */
export function scanStorage(root: string, onProgress?: (files: number) => void): StorageOverview {
  const inventory = takeInventory(root, onProgress)
  const { files, isComplete } = inventory
  const totalBytes = allocatedBytes(files)
  const safeCacheBytes = reclaimableBytes(regenerableFiles(inventory))
  const oldBackupBytes = isComplete ? reclaimableBytes(oldBackupFiles(inventory)) : 0
  const facts = readWorkspaceFacts(root)
  const { projects, deletedProjects } = projectStorage(inventory, facts)
  const deletedBackupBytes = isComplete ? reclaimableBytes(deletedProjectBackupFiles(inventory, facts.deletedIds)) : 0
  return {
    root,
    scannedAt: nowIso(),
    totalBytes,
    freeBytes: freeBytesOf(root),
    safeCacheBytes,
    backupBytes: allocatedBytes(filesAt(inventory, [getBackupRootPath(root)])),
    oldBackupBytes,
    browserCacheBytes: 0,
    protectedBytes: Math.max(0, totalBytes - safeCacheBytes - oldBackupBytes),
    databaseReclaimableBytes: facts.freeBytes,
    files: files.length,
    projects,
    deletedProjects,
    deletedProjectBytes: deletedProjects.reduce((sum, project) => sum + project.reclaimableBytes, deletedBackupBytes),
    deletedPictureBytes: isComplete ? allocatedBytes(deletedPictureFiles(inventory)) : 0,
    removedCardBytes: isComplete ? allocatedBytes(removedCardFiles(inventory)) : 0,
    endedJobBytes: endedJobBytes(inventory),
    partitions: partitionsOnDisk(inventory),
    warnings: reportedWarnings(inventory),
  }
}
