import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { SystemShell } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import type { DeletedProjectsCleanup } from '@main/projects/service'
import type { SpareRoom } from '@main/support/spare-room'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { getErrorMessage } from '@shared/logging/error-message'
import { isProjectId } from '@shared/projects/id'
import {
  STORAGE_FOLDERS,
  type StorageCleanupRequest,
  type StorageCleanupResult,
  type StorageOverview,
  WHOLE_STORAGE_CLEANUPS,
} from '@shared/storage/types'
import { asRecord, isOneOf } from '@shared/values'
import { storageErrorMessage } from '@shared/workspace/storage-error'
import { clearIdleSessionCaches, type GetSession, measureIdleSessionCaches, openSessions } from './session-caches'
import type { StorageWork } from './work'

interface StorageChannelOptions {
  work: StorageWork
  shell: Pick<SystemShell, 'openFolder'>
  getSession: GetSession
  withSpareRoom: SpareRoom['lendTo']
  cleanupDeletedProjects(projectIds: string[]): Promise<DeletedProjectsCleanup>
}

function parseRequest(payload: unknown): StorageCleanupRequest {
  const { kind, projectId } = asRecord(payload)
  if (isOneOf(kind, WHOLE_STORAGE_CLEANUPS)) return { kind }
  if (kind === 'project-cache' && isProjectId(projectId)) return { kind, projectId }
  throw new Error('无效的存储清理请求')
}

async function cleanCaches({ work, getSession }: StorageChannelOptions): Promise<StorageCleanupResult> {
  const { partitions } = await work.scan()
  const files = await work.clean('safe-cache')
  const { bytes, warnings } = await clearIdleSessionCaches(partitions, getSession)
  return { ...files, reclaimedBytes: files.reclaimedBytes + bytes, warnings: [...files.warnings, ...warnings] }
}

async function cleanProjectCache({ work, getSession }: StorageChannelOptions, projectId: string) {
  const { projects, partitions, freeBytes } = await work.scan()
  const project = projects.find(({ id }) => id === projectId)
  if (!project) throw new Error('项目已不存在，请刷新列表')
  const own = partitions.filter((partition) => project.partitions.includes(partition))
  const { bytes, warnings } = await clearIdleSessionCaches(own, getSession)
  return { removedFiles: 0, reclaimedBytes: bytes, freeBytesBefore: freeBytes, freeBytesAfter: null, warnings }
}

async function cleanDeletedProjects(options: StorageChannelOptions): Promise<StorageCleanupResult> {
  const { work } = options
  const before = await work.scan()
  const ids = before.deletedProjects.map(({ id }) => id)
  const { deletedProjectIds, warnings, pendingSessionCleanup } = await options.cleanupDeletedProjects(ids)
  const backups = await work.cleanDeletedProjectBackups()
  const after = await work.scan()
  const leftovers = ({ deletedProjects }: StorageOverview) =>
    deletedProjects.reduce(
      (sum, project) => sum + (deletedProjectIds.includes(project.id) ? project.reclaimableBytes : 0),
      0,
    )
  return {
    ...backups,
    reclaimedBytes: backups.reclaimedBytes + Math.max(0, leftovers(before) - leftovers(after)),
    freeBytesAfter: after.freeBytes,
    warnings: [...backups.warnings, ...warnings],
    deletedProjectIds,
    pendingSessionCleanup,
  }
}

const cleanRemovedCards = async ({ work, getSession }: StorageChannelOptions) =>
  work.clean('removed-cards', await openSessions(work.root, getSession))

function cleanUp(options: StorageChannelOptions, request: StorageCleanupRequest): Promise<StorageCleanupResult> {
  if (request.kind === 'safe-cache') return cleanCaches(options)
  if (request.kind === 'project-cache') return cleanProjectCache(options, request.projectId)
  if (request.kind === 'deleted-projects') return cleanDeletedProjects(options)
  if (request.kind === 'removed-cards') return cleanRemovedCards(options)
  return options.work.clean(request.kind)
}

export function registerStorageIpc(channels: HostChannels, options: StorageChannelOptions): void {
  const { work, shell, getSession, withSpareRoom } = options
  const queue = createKeyedSerialQueue()

  async function answerInTurn<Result>(what: string, run: () => Promise<Result>) {
    try {
      return { success: true as const, result: await queue.run('storage', run) }
    } catch (error) {
      console.warn(`[storage] ${what} failed`, getErrorMessage(error))
      return { success: false as const, error: storageErrorMessage(error) }
    }
  }

  channels.handle('getStorageOverview', (_request, { windowId }) =>
    answerInTurn('scan', async () => {
      const scan = await work.scan((files) => channels.send(windowId, 'onStorageProgress', files))
      return measureIdleSessionCaches(scan, getSession)
    }),
  )
  channels.handle('cleanupStorage', (request) =>
    answerInTurn('cleanup', () => withSpareRoom(() => cleanUp(options, parseRequest(request)))),
  )
  channels.handle('openStorageFolder', async (folder) => {
    if (!isOneOf(folder, STORAGE_FOLDERS)) throw new Error('无效的目录')
    const path = join(work.root, folder)
    await mkdir(path, { recursive: true, mode: 0o700 })
    await shell.openFolder(path)
    return { success: true }
  })
}
