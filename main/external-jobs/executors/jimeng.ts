import { copyFile, link, mkdir, realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { IMAGE_FILE } from '@main/image-inventory/references'
import type { JimengLocalSidecarManager } from '@main/jimeng/types'
import { sha256Of } from '@main/support/file-digests'
import { relativeManagedPath } from '@main/support/managed-path'
import type { JimengLocalTask } from '@shared/jimeng/tasks'
import { asText, finiteNumber, trimmedText } from '@shared/values'
import { planALocalPaths } from '../inputs'
import { isStillWanted, type PlanAExecutorContext, type PlanAExecutorResult, type PlanAOrder } from '../types'

const QUERY_MS = 750
const DEFAULT_CHAPTER = 'plan-a'
/** Among the outputs of the canvas. */
export const JIMENG_JOBS_FOLDER = 'plan-a'

const VIDEO_FILE = /\.(?:mp4|mov|webm)$/i
const AUDIO_FILE = /\.(?:mp3|wav|ogg|flac|m4a)$/i

export interface JimengExecutorOptions {
  getSidecarManager(): Pick<
    JimengLocalSidecarManager,
    'submitImage' | 'submitVideo' | 'queryTask' | 'queryTaskByRequestId' | 'cancelTask'
  >
  /** Where the canvas keeps its outputs. */
  canvasOutputRoot: string
  queryMs?: number
}

/** The inputs of a job go when it loses touch with the backend. Its task goes on, and may not have sent them yet. */
async function keepInputs(inputs: readonly string[]): Promise<{ materialsDir?: string; paths: string[] }> {
  const [first] = inputs
  if (!first) return { paths: [] }
  // Beside them, where the next start clears away what a crash has left.
  const materialsDir = `${dirname(first)}-kept`
  const kept = (path: string) => join(materialsDir, basename(path))
  await mkdir(materialsDir, { recursive: true })
  // A second name takes no room, on disks that know such names.
  for (const path of new Set(inputs)) await link(path, kept(path)).catch(() => copyFile(path, kept(path)))
  return { materialsDir, paths: inputs.map(kept) }
}

/** The same operation of a job finds its task again, and is not paid for twice. */
function keyOf({ projectId, nodeId, jobId, operationId }: Omit<PlanAOrder, 'fencingToken' | 'executionMode'>): string {
  return sha256Of(JSON.stringify([projectId, nodeId, jobId, operationId]))
}

/** Runs jobs on the author's own Jimeng account. */
export function createJimengExecutor(options: JimengExecutorOptions) {
  const { getSidecarManager, canvasOutputRoot, queryMs = QUERY_MS } = options

  async function submit(
    context: PlanAExecutorContext,
    idempotencyKey: string,
    outputDir: string,
  ): Promise<JimengLocalTask> {
    const { request, job, inputPayload: payload, signal } = context
    const prompt = trimmedText(payload.prompt) || trimmedText(payload.text)
    if (!prompt) throw new Error('Jimeng local generation requires a prompt')
    signal.throwIfAborted()
    const known = getSidecarManager().queryTaskByRequestId(idempotencyKey)
    if (known) return known

    const operation = (asText(payload.operation) || asText(payload.taskType) || asText(job.toolKind)).toLowerCase()
    const isVideo = payload.type === 'video' || payload.taskType === 'video' || operation.includes('video')
    const duration = finiteNumber(payload.duration) ?? 0
    const { materialsDir, paths } = await keepInputs(planALocalPaths(payload))
    const common = {
      projectId: request.projectId,
      chapterId: trimmedText(request.chapterId) || DEFAULT_CHAPTER,
      nodeId: request.nodeId,
      model: asText(payload.model) || `jimeng-local/${isVideo ? 'video-seedance-2.0' : 'image-5.0-lite'}`,
      prompt,
      ratio: asText(payload.ratio) || undefined,
      resolution: asText(payload.resolution) || undefined,
      duration: duration > 0 ? duration : undefined,
      outputDir,
      canvasOutputRoot,
      materialsDir,
      idempotencyKey,
    }
    const images = paths.filter((path) => IMAGE_FILE.test(path))
    const [firstFramePath, lastFramePath] = images
    if (!isVideo) {
      const references = { referenceImagePath: firstFramePath, referenceImagePaths: images }
      return getSidecarManager().submitImage({ ...common, ...references })
    }
    const isFromFrames = operation.includes('frame') || operation.includes('image2video')
    return getSidecarManager().submitVideo({
      ...common,
      ...(isFromFrames ? { firstFramePath, lastFramePath } : { images }),
      videos: paths.filter((path) => VIDEO_FILE.test(path)),
      audios: paths.filter((path) => AUDIO_FILE.test(path)),
    })
  }

  async function awaitPlanAJimengTask(submitId: string, signal: AbortSignal): Promise<PlanAExecutorResult> {
    for (;;) {
      if (signal.aborted) {
        // It has been paid for, and is fetched all the same.
        if (!isStillWanted(signal)) getSidecarManager().cancelTask(submitId)
        throw new Error('Jimeng local task was cancelled')
      }
      const task = getSidecarManager().queryTask(submitId)
      if (!task) throw new Error('Jimeng local task could not be recovered')
      const { status, error, outputs = [], upstreamHistoryId: upstreamTaskId } = task
      if (status === 'failed' || status === 'cancelled') throw new Error(error || `Jimeng local task ${status}`)
      if (status === 'succeeded') {
        const output = outputs.find(({ localPath }) => localPath?.trim())
        if (!output?.localPath) throw new Error('Jimeng local task completed without a local media output')
        return { outputPath: output.localPath, mimeType: output.mimeType, upstreamTaskId }
      }
      // An abort cuts the wait short, and the next round deals with it.
      await delay(queryMs, undefined, { signal, ref: false }).catch(() => {})
    }
  }

  async function receive({ submitId, params: { outputDir } }: JimengLocalTask, signal: AbortSignal) {
    const result = await awaitPlanAJimengTask(submitId, signal)
    if (relativeManagedPath(await realpath(outputDir), await realpath(result.outputPath)) === undefined) {
      throw new Error('Jimeng local task returned a file outside its output directory')
    }
    return result
  }

  return {
    awaitPlanAJimengTask,

    async collectPlanAJimengLocal(order: PlanAOrder, signal: AbortSignal): Promise<PlanAExecutorResult | undefined> {
      const task = getSidecarManager().queryTaskByRequestId(keyOf(order))
      return task ? receive(task, signal) : undefined
    },

    async runPlanAJimengLocal(context: PlanAExecutorContext): Promise<PlanAExecutorResult> {
      const { request, job, operationId, signal } = context
      if (!request.projectId) throw new Error('Jimeng local execution requires a project scope')
      const idempotencyKey = keyOf({ ...request, jobId: job.jobId, operationId })
      const outputDir = join(canvasOutputRoot, JIMENG_JOBS_FOLDER, idempotencyKey)
      await mkdir(outputDir, { recursive: true })
      return receive(await submit(context, idempotencyKey, outputDir), signal)
    },
  }
}
