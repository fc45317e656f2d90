import { cpSync, existsSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { aPayload, aProject } from '@shared/testing/builders'
import { isRefusedByDisk } from '@shared/workspace/storage-error'
import { expect, it, onTestFinished } from 'vitest'
import type { DecompositionCore } from './decomposition/core/core'
import { aJobInput } from './decomposition/testing'
import type { AssetExtractionStore } from './extraction/store'
import type { LongTextStorageWorkerApi } from './long-text-decomposition/store/api'
import { PLAIN_JOB } from './long-text-decomposition/store/testing'
import { createWorkerClient, startWorker } from './support/workers'
import { getWorkspaceDbPath } from './workspace/paths'
import { openSeededWorkspace } from './workspace/testing'

/** Each starts the worker of a database, and answers how to add a job of a project, and how to find it. */
const WORKERS = {
  decomposition(folder: string) {
    const workerData = { dbPath: join(folder, 'jobs.sqlite'), workspaceDbPath: getWorkspaceDbPath(folder) }
    const { call, stop } = createWorkerClient<DecompositionCore>(() =>
      startWorker('decomposition/core-worker', { workerData }),
    )
    const add = (projectId: string) => call('create', aJobInput({ projectId }))
    return { stop, add, find: async (projectId: string) => (await call('list', projectId))[0] }
  },
  'long texts'(folder: string) {
    const workerData = { dbPath: join(folder, 'jobs.sqlite') }
    const { call, stop } = createWorkerClient<LongTextStorageWorkerApi>(() =>
      startWorker('long-text-decomposition/store/long-text-storage-worker', { workerData }),
    )
    const add = (projectId: string) => call('createJob', { ...PLAIN_JOB, projectId })
    return { stop, add, find: async (projectId: string) => (await call('listJobs', { projectId })).items[0] }
  },
  extraction(folder: string) {
    const workerData = { dbPath: getWorkspaceDbPath(folder) }
    const { call, stop } = createWorkerClient<AssetExtractionStore>(() =>
      startWorker('extraction/asset-extraction-worker', { workerData }),
    )
    const chapters = [{ id: 'c1', title: '渡口', text: '林晚上了船。' }]
    const add = (projectId: string) =>
      call('start', { projectId, assetType: 'props', mode: 'full', chapters, context: {} })
    return { stop, add, find: (projectId: string) => call('get', projectId, 'props') }
  },
}

it.skipIf(process.platform === 'win32').each(Object.entries(WORKERS))(
  'the jobs of %s wait for a disk that was pulled out, and go on where it is plugged in again',
  async (_, start) => {
    const projects = ['before', 'meanwhile', 'after'].map((id) => aProject({ id }))
    const { store } = await openSeededWorkspace(aPayload({}, { projects }))
    await store.close()
    const folder = store.dataDirectory
    const jobs = start(folder)
    onTestFinished(jobs.stop)
    await jobs.add('before')

    renameSync(folder, `${folder}-away`)
    expect(await jobs.add('meanwhile').catch(isRefusedByDisk)).toBe(true)
    expect(existsSync(folder)).toBe(false)

    // Like the disk, the copy has another number.
    cpSync(`${folder}-away`, folder, { recursive: true })
    rmSync(`${folder}-away`, { recursive: true })
    await jobs.add('after')
    await jobs.stop()
    expect(await Promise.all(['before', 'meanwhile', 'after'].map((projectId) => jobs.find(projectId)))).toEqual([
      expect.objectContaining({ projectId: 'before' }),
      undefined,
      expect.objectContaining({ projectId: 'after' }),
    ])
  },
)
