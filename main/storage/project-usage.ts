import { join, resolve } from 'node:path'
import { WORKSPACE_DATABASE_KEY } from '@main/backups/layout'
import { projectAssetPaths } from '@main/projects/asset-paths'
import { jimengOutputRoot, jimengTaskDatabasePath } from '@main/projects/jimeng-tasks'
import { relativeManagedPath } from '@main/support/managed-path'
import { isMissing } from '@main/support/missing'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { StorageProjectUsage } from '@shared/storage/types'
import { errorMessage, groupBy } from '@shared/values'
import { freePageBytes, readCheckedDatabase } from './checks'
import { allocatedBytes, filesAt, foldersIn, type Inventory, reclaimableBytes } from './inventory'

export const PARTITIONS_DIR_NAME = 'Partitions'

interface ProjectName {
  id: string
  title: string
}

interface WorkspaceFacts {
  projects: ProjectName[]
  deletedIds: string[]
  chapters: { id: string; projectId: string }[]
  freeBytes: number
}

function readFacts(db: SqliteDatabase): WorkspaceFacts {
  const all = <Row>(sql: string) => db.prepare<[], Row>(sql).all()
  const hasTombstones = all("SELECT 1 FROM sqlite_master WHERE name = 'deleted_local_projects'").length > 0
  const deleted = 'SELECT id FROM deleted_local_projects WHERE id NOT IN (SELECT id FROM projects)'
  return {
    projects: all('SELECT id, title FROM projects'),
    deletedIds: hasTombstones ? all<{ id: string }>(deleted).map(({ id }) => id) : [],
    chapters: all('SELECT id, project_id AS projectId FROM chapters'),
    freeBytes: freePageBytes(db),
  }
}

/** A missing database holds nothing; an invalid one is an error. */
export function readWorkspaceFacts(root: string): WorkspaceFacts {
  try {
    return readCheckedDatabase(root, join(root, WORKSPACE_DATABASE_KEY), readFacts)
  } catch (error) {
    if (isMissing(error)) return { projects: [], deletedIds: [], chapters: [], freeBytes: 0 }
    throw error
  }
}

/** The output folders that the tasks of one project alone name. */
function readJimengOutputs({ root, warnings }: Inventory): { projectId: string; folder: string }[] {
  const sql =
    "SELECT DISTINCT project_id AS projectId, output_dir AS folder FROM jimeng_local_tasks WHERE output_dir != ''"
  try {
    const read = (db: SqliteDatabase) => db.prepare<[], { projectId: string; folder: string }>(sql).all()
    const tasks = readCheckedDatabase(root, jimengTaskDatabasePath(root), read)
    return [...groupBy(tasks, ({ folder }) => resolve(folder))].flatMap(([folder, [first, ...others]]) => {
      const isOwn = first && others.every(({ projectId }) => projectId === first.projectId)
      return isOwn && relativeManagedPath(jimengOutputRoot(root), folder)
        ? [{ projectId: first.projectId, folder }]
        : []
    })
  } catch (error) {
    if (!isMissing(error)) warnings.add(`即梦输出统计不完整：${errorMessage(error)}`)
    return []
  }
}

/** The canvas session partitions that hold a file. */
export function partitionsOnDisk(inventory: Inventory): string[] {
  const names = foldersIn(inventory, join(inventory.root, PARTITIONS_DIR_NAME))
  return names.filter((name) => /^vq-canvas-[0-9a-f]{32}$/.test(name)).map((name) => `persist:${name}`)
}

export function projectStorage(inventory: Inventory, facts: WorkspaceFacts) {
  const { root, warnings } = inventory
  const chapters = groupBy(facts.chapters, ({ projectId }) => projectId)
  const outputs = groupBy(readJimengOutputs(inventory), ({ projectId }) => projectId)

  function measure({ id, title }: ProjectName): StorageProjectUsage {
    const { paths, pendingSessionCleanup } = projectAssetPaths({
      dataDir: join(root, 'data'),
      projectId: id,
      chapterIds: chapters.get(id)?.map((chapter) => chapter.id) ?? [],
      jimengOutputPaths: outputs.get(id)?.map(({ folder }) => folder),
    })
    const files = filesAt(inventory, paths)
    const partitionNames = paths.flatMap((path) => relativeManagedPath(join(root, PARTITIONS_DIR_NAME), path) ?? [])
    return {
      id,
      title,
      fileBytes: allocatedBytes(files),
      reclaimableBytes: reclaimableBytes(files),
      cacheBytes: 0,
      partitions: partitionNames.map((name) => `persist:${name}`),
      cacheProtected: false,
      pendingSessionCleanup,
    }
  }

  function measureAll(projects: ProjectName[]): StorageProjectUsage[] {
    const measured: StorageProjectUsage[] = []
    for (const project of projects) {
      try {
        measured.push(measure(project))
      } catch (error) {
        warnings.add(`项目“${project.title}”统计不完整：${errorMessage(error)}`)
      }
    }
    return measured
  }

  return {
    projects: measureAll(facts.projects).sort((a, b) => b.fileBytes - a.fileBytes),
    deletedProjects: measureAll(facts.deletedIds.map((id) => ({ id, title: `已删除项目 ${id.slice(0, 8)}` }))),
  }
}
