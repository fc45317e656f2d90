import { lstatSync, readdirSync, rmdirSync, unlinkSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { getBackupRootPath } from '@main/backups/layout'
import { relativeManagedPath } from '@main/support/managed-path'
import { isMissing } from '@main/support/missing'
import type { StorageCleanupResult, WholeStorageCleanup } from '@shared/storage/types'
import { errorCode, errorMessage } from '@shared/values'
import { assertParents } from './checks'
import { compactDatabase } from './compact'
import { deletedPictureFiles } from './deleted-pictures'
import {
  describeFile,
  freeBytesOf,
  type Inventory,
  reportedWarnings,
  type StorageInventoryFile,
  takeInventory,
} from './inventory'
import { readWorkspaceFacts } from './project-usage'
import { deletedProjectBackupFiles, oldBackupFiles, regenerableFiles } from './selections'

function selectFiles(inventory: Inventory, kind: WholeStorageCleanup): StorageInventoryFile[] {
  if (kind === 'safe-cache') return regenerableFiles(inventory)
  if (kind === 'old-backups') return oldBackupFiles(inventory)
  if (kind === 'deleted-pictures') return deletedPictureFiles(inventory)
  if (kind !== 'deleted-projects') throw new Error('文件清理类型无效')
  return deletedProjectBackupFiles(inventory, readWorkspaceFacts(inventory.root).deletedIds)
}

/** Removing one link of a file changes the status time of its others. */
function isUnchanged(counted: StorageInventoryFile, now: StorageInventoryFile): boolean {
  const isSameContent = counted.key === now.key && counted.size === now.size && counted.mtime === now.mtime
  return isSameContent && (counted.links > 1 || counted.ctime === now.ctime)
}

/** Removes each file that is still the one that was counted. */
export function removeFiles({ root, warnings }: Inventory, files: readonly StorageInventoryFile[]) {
  const removed: string[] = []
  let reclaimedBytes = 0
  for (const file of files) {
    try {
      assertParents(root, file.path)
      const status = lstatSync(file.path, { bigint: true })
      const now = describeFile(file.path, status)
      if (!status.isFile() || !isUnchanged(file, now)) {
        warnings.add(`文件已变化，跳过：${relative(root, file.path)}`)
        continue
      }
      unlinkSync(file.path)
      removed.push(file.path)
      if (now.links <= 1) reclaimedBytes += now.allocated
    } catch (error) {
      if (!isMissing(error)) warnings.add(`未清理 ${relative(root, file.path)}：${errorMessage(error)}`)
    }
  }
  return { removed, reclaimedBytes }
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

export async function cleanStorage(root: string, kind: WholeStorageCleanup): Promise<StorageCleanupResult> {
  if (kind === 'database') return compactDatabase(root)
  const freeBytesBefore = freeBytesOf(root)
  const inventory = takeInventory(root)
  if (!inventory.isComplete) {
    throw new Error(`扫描未完成，未清理文件。${reportedWarnings(inventory).slice(0, 3).join('；')}`)
  }
  const { removed, reclaimedBytes } = removeFiles(inventory, selectFiles(inventory, kind))
  removeEmptyBackupFolders(inventory, removed)
  return {
    removedFiles: removed.length,
    reclaimedBytes,
    freeBytesBefore,
    freeBytesAfter: freeBytesOf(root),
    warnings: reportedWarnings(inventory),
  }
}
