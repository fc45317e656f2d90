import { randomUUID } from 'node:crypto'
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { downloadManagedCanvasMediaToFile } from '@main/canvas/media-fetch/download'
import type { ManagedMediaDependencies } from '@main/canvas/media-fetch/types'
import { syncDirectory } from '@main/support/atomic-file'
import { relativeManagedPath } from '@main/support/managed-path'
import { assertVideoContainer, assertVideoStream } from '@main/support/video-checks'
import { createGate } from '@shared/async/gate'
import { managedSeedanceOutputLocalPath } from './output-paths'
import type { ManagedSeedanceOutputResult, ManagedSeedancePersistRequest, PersistManagedSeedanceOutput } from './types'

/** For the file, and for the stream that plays in its place. */
export const MANAGED_SEEDANCE_OUTPUT_MAX_BYTES = 1024 ** 3
const DOWNLOADS_AT_ONCE = 2
const PREFIX_BYTES = 512

interface PersisterOptions {
  downloadDependencies?: ManagedMediaDependencies
  validateVideoStream?: typeof assertVideoStream
}

/** Answers the size of a whole video; fails for anything else. */
async function validatePersistedVideo(
  path: string,
  mimeType: string,
  ffprobe: string,
  validateVideoStream: typeof assertVideoStream,
): Promise<number> {
  const file = await open(path)
  try {
    const stats = await file.stat()
    if (!stats.isFile() || stats.size === 0) throw new Error('MANAGED_SEEDANCE_OUTPUT_EMPTY')
    if (stats.size > MANAGED_SEEDANCE_OUTPUT_MAX_BYTES) throw new Error('MANAGED_SEEDANCE_OUTPUT_TOO_LARGE')
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(PREFIX_BYTES) })
    assertVideoContainer(buffer.subarray(0, bytesRead), mimeType)
    await validateVideoStream(path, ffprobe)
    return stats.size
  } finally {
    await file.close()
  }
}

/** Brings finished videos to this machine. Who asks for one that is on its way gets the same. */
export function createManagedSeedanceOutputPersister({
  downloadDependencies: dependencies,
  validateVideoStream = assertVideoStream,
}: PersisterOptions = {}) {
  const underWay = new Map<string, { result: Promise<ManagedSeedanceOutputResult>; ending: AbortController }>()
  const gate = createGate(DOWNLOADS_AT_ONCE)

  async function persist(
    finalPath: string,
    localPath: string,
    { sourceUrl, ffprobe, onProgress }: ManagedSeedancePersistRequest,
    ending: AbortSignal,
  ): Promise<ManagedSeedanceOutputResult> {
    const resultOf = (byteLength: number) => ({ localPath, mimeType: 'video/mp4' as const, byteLength })
    const validate = (path: string, mimeType: string) =>
      validatePersistedVideo(path, mimeType, ffprobe, validateVideoStream)

    ending.throwIfAborted()
    const folder = dirname(finalPath)
    await mkdir(folder, { recursive: true })
    // A file that fails the check stays until a better one takes its place: the check itself may have failed.
    const kept = await validate(finalPath, 'video/mp4').catch(() => 0)
    if (kept) return resultOf(kept)

    const partialName = `.${basename(finalPath)}-`
    // What a crash has left: nobody else in this process fetches this video.
    const leftovers = (await readdir(folder)).filter((name) => name.startsWith(partialName))
    for (const name of leftovers) await rm(join(folder, name), { force: true })
    const partial = join(folder, `${partialName}${randomUUID()}.part`)
    try {
      const { byteLength, mimeType } = await downloadManagedCanvasMediaToFile(sourceUrl, partial, {
        maxBytes: MANAGED_SEEDANCE_OUTPUT_MAX_BYTES,
        dependencies,
        onProgress(receivedBytes, totalBytes) {
          ending.throwIfAborted()
          onProgress?.({ phase: 'downloading', receivedBytes, totalBytes })
        },
      })
      onProgress?.({ phase: 'validating', receivedBytes: byteLength, totalBytes: byteLength })
      await validate(partial, mimeType)
      ending.throwIfAborted()
      await rename(partial, finalPath)
      await syncDirectory(folder)
      return resultOf(byteLength)
    } finally {
      await rm(partial, { force: true })
    }
  }

  const persistManagedSeedanceOutput: PersistManagedSeedanceOutput = async (request) => {
    const outputRoot = request.outputRoot.trim()
    if (!outputRoot || !request.ffprobe.trim()) throw new Error('MANAGED_SEEDANCE_OUTPUT_CONTEXT_UNAVAILABLE')
    const localPath = managedSeedanceOutputLocalPath(request)
    const finalPath = resolve(outputRoot, localPath.slice('output/'.length))
    if (!relativeManagedPath(resolve(outputRoot), finalPath)) throw new Error('MANAGED_SEEDANCE_OUTPUT_PATH_REJECTED')

    const running = underWay.get(finalPath)
    if (running) return running.result
    request.onProgress?.({ phase: 'queued', receivedBytes: 0 })
    const ending = new AbortController()
    const result = gate
      .run(() => persist(finalPath, localPath, request, ending.signal))
      .finally(() => underWay.delete(finalPath))
    underWay.set(finalPath, { result, ending })
    return result
  }

  /** The folder is about to go, so nothing may be written into it any more. */
  function endManagedSeedanceOutputs(folder: string): void {
    for (const [path, { ending }] of underWay) if (relativeManagedPath(resolve(folder), path)) ending.abort()
  }

  return { persistManagedSeedanceOutput, endManagedSeedanceOutputs }
}
