import { join } from 'node:path'
import type { Worker } from 'node:worker_threads'
import { ASSETS_DIR_NAME } from '@main/asset-files/paths'
import { resourcePath } from '@main/support/installation'
import { createWorkerClient, startWorker, type WorkerClient, WorkerExitError } from '@main/support/workers'
import { createGate } from '@shared/async/gate'
import { abortable } from '@shared/async/waits'
import { errorMessage } from '@shared/values'
import type { ImageWorkerFolders, ImageWorkerOperations } from './operations'
import type { CloudImageSet } from './persist-images'
import type { ThumbnailSource } from './thumbnail-cache'

const THUMBNAIL_TIMEOUT_MS = 60_000
const OPERATION_TIMEOUT_MS = 600_000
const DELIVERIES_AT_ONCE = 2

export const CHARACTER_TEMPLATES_FOLDER = resourcePath('character-templates')

export type ImageWorker = ReturnType<typeof createImageWorker>

type Call<T> = (worker: WorkerClient<ImageWorkerOperations>) => Promise<T>

function unavailable(cause: unknown): never {
  const detail = cause instanceof WorkerExitError ? '图片预览后台已退出，请重试' : errorMessage(cause)
  const error = new Error(`图片预览后台不可用：${detail}`, { cause })
  throw Object.assign(error, { code: 'asset-thumbnail-backend-unavailable' })
}

const startImageWorker = (workerData: ImageWorkerFolders) =>
  startWorker('assets/worker/asset-thumbnail-worker', { workerData })

/** Decodes and encodes pictures away from the host's thread. The worker starts at first use, and anew after its end. */
export function createImageWorker(
  dataDirectory: string,
  start: (folders: ImageWorkerFolders) => Worker = startImageWorker,
) {
  const folders = {
    assetRoot: join(dataDirectory, ASSETS_DIR_NAME),
    cacheRoot: join(dataDirectory, 'asset-thumbnails-v1'),
    templateRoot: CHARACTER_TEMPLATES_FOLDER,
  }
  const client = createWorkerClient<ImageWorkerOperations>(() => start(folders))
  // A request waits here and not in the worker, so that its time runs only while it is served.
  const turns = createGate(1)
  const deliveries = createGate(DELIVERIES_AT_ONCE)
  let life = new AbortController()

  function restart(): void {
    life.abort(new Error('图片预览后台任务超时，已重启后台进程'))
    life = new AbortController()
    void client.stop()
  }

  async function send<T>(call: Call<T>, timeoutMs: number): Promise<T> {
    // Held by this thread, the library stays loaded when a worker ends; on Linux it cannot be loaded a second time.
    await import('sharp').catch(unavailable)
    const timer = setTimeout(restart, timeoutMs)
    try {
      return await abortable(call(client), life.signal)
    } catch (error) {
      if (error instanceof WorkerExitError) unavailable(error)
      throw error
    } finally {
      clearTimeout(timer)
    }
  }

  const inTurn = <T>(call: Call<T>, timeoutMs = OPERATION_TIMEOUT_MS) => turns.run(() => send(call, timeoutMs))

  return {
    thumbnail: (source: ThumbnailSource) => inTurn(({ call }) => call('thumbnail', source), THUMBNAIL_TIMEOUT_MS),
    saveGeneratedGraphDataUrl: (dataUrl: string, relativePath: string) =>
      inTurn(({ call }) => call('persistGeneratedDataUrl', dataUrl, relativePath)),
    saveGeneratedGraphImageSet: (set: CloudImageSet) =>
      deliveries.run(() => send(({ call }) => call('persistCloudImageSet', set), OPERATION_TIMEOUT_MS)),
    saveTemplateImage: (fileName: string, destination: string) =>
      inTurn(({ call }) => call('saveTemplateImage', fileName, destination)),
    templateImageAsPng: (fileName: string) => inTurn(({ call }) => call('templateImageAsPng', fileName)),
    stop: client.stop,
  }
}
