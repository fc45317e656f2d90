import { lstat, realpath } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { relativeManagedPath } from '@main/support/managed-path'
import { unlessMissing } from '@main/support/missing'

/** Whether a file is there, below `root` and behind no link. Whatever else stands in its way is refused. */
export async function isSafeReferenceFile(root: string, target: string): Promise<boolean> {
  const below = relativeManagedPath(root, target)
  if (!below) throw new Error('画布参考文件路径越界')
  // The author may keep all data behind a link; below the root there must be none.
  let path = await unlessMissing(realpath(root))
  const names = below.split(sep)
  for (const [index, name] of names.entries()) {
    path = path && join(path, name)
    const stats = path && (await unlessMissing(lstat(path)))
    if (!stats) return false
    if (stats.isSymbolicLink()) throw new Error('画布参考文件路径包含符号链接')
    const isExpected = index === names.length - 1 ? stats.isFile() : stats.isDirectory()
    if (!isExpected) throw new Error('画布参考文件路径类型无效')
  }
  return true
}
