import type { HostChannels } from '@main/channels/types'
import { logError } from '@main/support/log-error'
import type { SpareRoom } from '@main/support/spare-room'
import { type SqliteDatabase, sqliteErrorKind } from '@main/support/sqlite'
import { createWorkerClient, startWorker, type WorkerClient } from '@main/support/workers'
import type { WorkspaceStore } from '@main/workspace/store'
import { readDeletedLocalProjectIds } from '@main/workspace/tombstones'
import { createGate } from '@shared/async/gate'
import type { AnswerOf } from '@shared/channels'
import { isProjectId } from '@shared/projects/id'
import { asRecord, errorMessage, trimmedText } from '@shared/values'
import { storageErrorMessage } from '@shared/workspace/storage-error'
import type { WorkspacePayload } from '@shared/workspace/types'
import { statIfPresent } from './cleanup-paths'
import { removeUnfinishedCopies } from './copy-assets'
import { copyStoryState, type ProjectCopy } from './copy-story-state'
import type { ProjectLocalAssetOperations } from './operations'
import { projectAssetDirectory } from './places'
import { assertProjectFilesUnusedByUnsavedWork } from './references'

/** One thread per request. A worker that ends without a reply is a failure. */
const runProjectLocalAssetsWorker: WorkerClient<ProjectLocalAssetOperations>['call'] = (name, ...args) => {
  const client = createWorkerClient<ProjectLocalAssetOperations>(() =>
    startWorker('projects/project-local-assets-worker'),
  )
  return client.call(name, ...args).finally(client.stop)
}

const MAX_CLEANUP_WARNINGS = 5
const MAX_ID_PAIRS = 100_000
const MAX_ENTITY_ID_LENGTH = 256

export interface ProjectFilesDeps {
  channels: HostChannels
  workspace: Pick<
    WorkspaceStore,
    | 'dataDirectory'
    | 'steps'
    | 'ensureWorkspaceDb'
    | 'flushWorkspace'
    | 'writeHeldChanges'
    | 'unsavedWorkspaces'
    | 'announceReplacedWorkspace'
  >
  /** Sees to it that the work finds some room on a full disk. */
  withSpareRoom: SpareRoom['lendTo']
  /** Removes the backups that hold deleted projects only. */
  cleanDeletedProjectBackups(): Promise<{ warnings: readonly string[] }>
}

interface RemovedProject {
  pendingSessionCleanup: boolean
  /** What stayed behind although the project is gone, in a sentence for the author. */
  warning?: string
}

export interface DeletedProjectsCleanup {
  deletedProjectIds: string[]
  warnings: string[]
  pendingSessionCleanup: boolean
}

const isEntityId = (id: unknown) =>
  typeof id === 'string' && id !== '' && id.length <= MAX_ENTITY_ID_LENGTH && !id.includes('\0')

function isEntityIdList(value: unknown): value is [string, string][] {
  const isPair = (pair: unknown) => Array.isArray(pair) && pair.length === 2 && pair.every(isEntityId)
  return Array.isArray(value) && value.length <= MAX_ID_PAIRS && value.every(isPair)
}

/** Deletes local projects and copies their files; registers both channels. */
export function createProjectFiles(deps: ProjectFilesDeps) {
  const { channels, workspace, withSpareRoom, cleanDeletedProjectBackups } = deps
  const dataDir = workspace.dataDirectory
  // One at a time across projects: deletions rewrite shared files, and a copy must not lose its source half-way.
  const turns = createGate(1)
  /** By the new id. Until its first save there is no such project, and it may never come. */
  const unsavedCopies = new Map<string, ProjectCopy>()

  /** What no page holds joins the copy in the very transaction that makes it a project. */
  function completeCopies(db: SqliteDatabase, payload: WorkspacePayload): WorkspacePayload {
    if (unsavedCopies.size === 0) return payload
    const isStored = db.prepare('SELECT 1 FROM projects WHERE id = ?')
    const deletedIds = readDeletedLocalProjectIds(db)
    for (const [id, copy] of unsavedCopies) {
      if (isStored.get(id) || deletedIds.has(id)) unsavedCopies.delete(id)
      else if (payload.projects.some((project) => project.id === id)) copyStoryState(db, copy)
    }
    return payload
  }
  workspace.steps.add('projects', { beforeSave: completeCopies })

  /** A picture that another window has only just borrowed must protect the folder too. */
  async function takeInUnsavedWork(projectId: string): Promise<void> {
    try {
      await workspace.flushWorkspace()
    } catch (error) {
      // It waits for room, and this deletion may be what makes some.
      if (sqliteErrorKind(error) !== 'full') throw error
      assertProjectFilesUnusedByUnsavedWork(workspace.unsavedWorkspaces(), projectId)
    }
  }

  /** Everything that can refuse comes before anything is closed or removed. */
  async function removeInOrder(projectId: string, deletedOnly: boolean): Promise<RemovedProject> {
    const { steps } = workspace
    const db = await workspace.ensureWorkspaceDb()
    const chapters = db.prepare<[string], string>('SELECT id FROM chapters WHERE project_id = ?').pluck()
    let deletion = { projectId, deletedOnly, chapterIds: chapters.all(projectId) }
    await steps.refuseDeletion(deletion)
    // The purge begins with the same refusals, so they need a run of their own only when something comes between.
    if (steps.has('closeForDeletion')) {
      deletion = { ...deletion, chapterIds: await runProjectLocalAssetsWorker('preflight', { dataDir, ...deletion }) }
      await steps.closeForDeletion(deletion)
    }
    await runProjectLocalAssetsWorker('purge', { dataDir, ...deletion })
    if (!deletedOnly) await workspace.announceReplacedWorkspace()
    const leftovers = { dataDir, ...deletion, deletedOnly: true }
    const result = await runProjectLocalAssetsWorker('removeFiles', leftovers).catch((error): RemovedProject => {
      if (deletedOnly) throw error
      logError('[project-cleanup] leftovers kept', error)
      return { pendingSessionCleanup: false, warning: '项目已删除，部分残留未清理，可在存储空间中重试。' }
    })
    // They may have waited for the room that the files took.
    await workspace.writeHeldChanges().catch((error) => logError('[project-cleanup] unsaved changes wait:', error))
    const failures = await steps.afterDeletion(deletion)
    if (deletedOnly && failures.length > 0) throw failures[0]
    return result
  }

  async function remove(projectId: unknown, deletedOnly: boolean) {
    if (!isProjectId(projectId)) throw new Error('项目 ID 无效')
    async function removeLocked() {
      await takeInUnsavedWork(projectId as string)
      return withSpareRoom(() => removeInOrder(projectId as string, deletedOnly))
    }
    return turns
      .run(() => workspace.steps.lockForDeletion(projectId, removeLocked))
      .catch((error) => {
        logError('[project-cleanup] deletion failed', error)
        throw new Error(storageErrorMessage(error))
      })
  }

  /** Never fails: the project is gone, whatever becomes of its backups. */
  async function cleanBackups(): Promise<{ warning?: string }> {
    try {
      const { warnings } = await cleanDeletedProjectBackups()
      return warnings.length > 0 ? { warning: '部分专属备份已保留，可在存储空间中重试清理。' } : {}
    } catch (error) {
      logError('[project-cleanup] backup cleanup deferred', error)
      return { warning: '项目已删除，部分专属备份未清理，可在存储空间中重试。' }
    }
  }

  async function cleanupDeletedProjects(projectIds: readonly string[]): Promise<DeletedProjectsCleanup> {
    const deletedProjectIds: string[] = []
    const warnings = new Set<string>()
    let pendingSessionCleanup = false
    for (const projectId of projectIds) {
      try {
        if ((await remove(projectId, true)).pendingSessionCleanup) pendingSessionCleanup = true
        deletedProjectIds.push(projectId)
      } catch (error) {
        warnings.add(`已删除项目 ${projectId} 清理失败：${errorMessage(error)}`)
      }
    }
    return { deletedProjectIds, warnings: [...warnings].slice(0, MAX_CLEANUP_WARNINGS), pendingSessionCleanup }
  }

  /** Goes on where a crash or a quit has cut off a deletion. */
  async function finishDeletions(): Promise<void> {
    const deletedIds = [...readDeletedLocalProjectIds(await workspace.ensureWorkspaceDb())]
    await cleanupDeletedProjects(deletedIds.filter((id) => statIfPresent(projectAssetDirectory(dataDir, id))))
  }

  async function copyProjectAssets(request: unknown): Promise<AnswerOf<'copyProjectAssets'>> {
    const { fromProjectId: source, toProjectId: target, entityIds = [], joins } = asRecord(request)
    const [fromProjectId, projectId] = [trimmedText(source), trimmedText(target)]
    if (!fromProjectId || !projectId) throw new Error('缺少源作品或目标作品 ID')
    if (!isEntityIdList(entityIds)) throw new Error('复制作品的资源标识映射无效')
    const copy = { dataDir, fromProjectId, projectId, entityIds, joins: joins === true }
    // What a teammate's machine had borrowed is known to the borrower only.
    const readers = new Set(copy.joins ? [fromProjectId, projectId] : [fromProjectId])
    const missingFiles: string[] = []
    for (const id of readers) missingFiles.push(...(await workspace.steps.beforeProjectFilesRead(id)))
    const copied = await turns.run(() => runProjectLocalAssetsWorker('copy', copy))
    if (!copy.joins) unsavedCopies.set(projectId, copy)
    return { success: true, ...copied, ...(missingFiles.length > 0 && { missingFiles }) }
  }

  channels.handle('copyProjectAssets', copyProjectAssets)
  channels.handle('deleteLocalProject', async (request) => {
    const { pendingSessionCleanup, ...leftovers } = await remove(asRecord(request).projectId, false)
    const warning = [leftovers.warning, (await cleanBackups()).warning].filter(Boolean).join('')
    return { success: true, pendingSessionCleanup, ...(warning && { warning }) }
  })

  return {
    cleanupDeletedProjects,
    /** For the start. */
    async removeLeftovers(): Promise<void> {
      await turns.run(() => removeUnfinishedCopies(dataDir))
      await finishDeletions()
    },
    /** Resolves when the deletions and copies asked for so far have ended. */
    settled: () => turns.run(async () => {}),
  }
}
