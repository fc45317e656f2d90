import { join, resolve } from 'node:path'
import { relativeManagedPath } from '@main/support/managed-path'
import type { SqliteDatabase } from '@main/support/sqlite'
import { ACTIVE_TASK_STATUSES } from '@shared/jimeng/tasks'
import { isOneOf } from '@shared/values'

export const jimengTaskDatabasePath = (root: string) => join(root, 'jimeng-local', 'tasks.sqlite')

export const jimengOutputRoot = (root: string) => join(root, 'jimeng-local', 'outputs')

/** The output folders that go with the project. Fails while a task runs, or when another project shares one. */
export function readJimengOutputPaths(db: SqliteDatabase, root: string, projectId: string): string[] {
  const tasks = db
    .prepare<[string], { folder: string | null; status: string }>(
      'SELECT output_dir AS folder, status FROM jimeng_local_tasks WHERE project_id = ?',
    )
    .all(projectId)
  if (tasks.some(({ status }) => isOneOf(status, ACTIVE_TASK_STATUSES))) {
    throw new Error('该项目仍有即梦任务运行，请完成或取消任务后重试删除')
  }
  const otherUse = db.prepare('SELECT 1 FROM jimeng_local_tasks WHERE output_dir = ? AND project_id IS NOT ?')
  const paths = new Set<string>()
  for (const { folder } of tasks) {
    if (!folder || !relativeManagedPath(jimengOutputRoot(root), resolve(folder))) continue
    if (otherUse.get(folder, projectId)) throw new Error('即梦输出目录由多个项目共用，未删除共享文件')
    paths.add(resolve(folder))
  }
  return [...paths]
}
