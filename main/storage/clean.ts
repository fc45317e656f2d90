import { lstatSync, readdirSync, rmdirSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { getBackupRootPath } from '@main/backups/layout'
import { relativeManagedPath } from '@main/support/managed-path'
import type { StorageCleanupResult, WholeStorageCleanup } from '@shared/storage/types'
import { errorCode } from '@shared/values'
import { assertParents } from './checks'
import { compactDatabase } from './compact'
import { deletedPictureFiles } from './deleted-pictures'
import { cleanEndedJobs } from './ended-jobs'
import { freeBytesOf, type Inventory, reportedWarnings, type StorageInventoryFile, takeInventory } from './inventory'
import { readWorkspaceFacts } from './project-usage'
import { removeFiles } from './remove-files'
import { cleanRemovedCards } from './removed-cards'
import { deletedProjectBackupFiles, oldBackupFiles, regenerableFiles } from './selections'

function selectFiles(inventory: Inventory, kind: WholeStorageCleanup): StorageInventoryFile[] {
  if (kind === 'safe-cache') return regenerableFiles(inventory)
  if (kind === 'old-backups') return oldBackupFiles(inventory)
  if (kind === 'deleted-pictures') return deletedPictureFiles(inventory)
  if (kind !== 'deleted-projects') throw new Error('文件清理类型无效')
  return deletedProjectBackupFiles(inventory, readWorkspaceFacts(inventory.root).deletedIds)
}

/** Also the folders that never held a file: they would keep the shell of a removed backup alive. */
function removeEmptyBackupFolders({ root, warnings }: Inventory, removed: readonly string[]): void {
  const backupRoot = getBackupRootPath(root)
  function prune(folder: string): void {
    try {
      assertParents(root, folder)
      if (!lstatSync(folder).isDirectory()) return
      for (const name of readdirSync(folder)) prune(join(folder, name))
      rmdirSync(folder)
    } catch (error) {
      const isExpected = ['ENOENT', 'ENOTEMPTY', 'EEXIST'].includes(errorCode(error))
      if (!isExpected) warnings.add(`空备份目录未能移除：${relative(root, folder)}`)
    }
  }
  const names = new Set(removed.flatMap((path) => relativeManagedPath(backupRoot, path)?.split(sep, 1) ?? []))
  for (const name of names) prune(join(backupRoot, name))
}

/** `openSessions` are the canvas sessions that a window uses. */
export async function cleanStorage(
  root: string,
  kind: WholeStorageCleanup,
  openSessions: readonly string[] = [],
): Promise<StorageCleanupResult> {
  if (kind === 'database') return compactDatabase(root)
  if (kind === 'ended-jobs') return cleanEndedJobs(root)
  const freeBytesBefore = freeBytesOf(root)
  const inventory = takeInventory(root)
  if (!inventory.isComplete) {
    throw new Error(`扫描未完成，未清理文件。${reportedWarnings(inventory).slice(0, 3).join('；')}`)
  }
  const { removed, reclaimedBytes } =
    kind === 'removed-cards'
      ? cleanRemovedCards(inventory, openSessions)
      : removeFiles(inventory, selectFiles(inventory, kind))
  removeEmptyBackupFolders(inventory, removed)
  return {
    removedFiles: removed.length,
    reclaimedBytes,
    freeBytesBefore,
    freeBytesAfter: freeBytesOf(root),
    warnings: reportedWarnings(inventory),
  }
}
