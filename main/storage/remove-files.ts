import { lstatSync, unlinkSync } from 'node:fs'
import { relative } from 'node:path'
import { isMissing } from '@main/support/missing'
import { errorMessage } from '@shared/values'
import { assertParents } from './checks'
import { describeFile, type Inventory, type StorageInventoryFile } from './inventory'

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
