import { randomUUID } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { createJimengAccountRequests } from '@main/jimeng/account-requests'
import type { JimengLocalSidecarManager } from '@main/jimeng/types'
import { normalizeCanvasCharacterVoiceBindings, normalizeCanvasMediaRefs } from '@shared/canvas/media-references'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import type { JimengLocalTask, JimengTaskStatus } from '@shared/jimeng/tasks'
import { sanitizeLog } from '@shared/logging/redact'
import { asRecord, asText, errorMessage, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import type { UnreadRequest } from '../gateway/body'
import { parseAllowedCanvasOrigin } from '../gateway/canvas-origin'
import type { JimengLocalHandler } from '../gateway/options'
import { failureReasons } from '../gateway/video/failure-reasons'
import { managedSeedanceMediaSources } from '../gateway/video/media-sources'
import { keepCanvasMedia, sourcesOf, type TaskMedia } from './kept-media'
import {
  normalizeCanvasTaskOutputs,
  readBody,
  resolveCanvasImageModel,
  resolveCanvasImageReferences,
  resolveCanvasVideoDuration,
  resolveCanvasVideoModel,
  resolveTaskIdentity,
} from './task-mapping'

const RECALL_PATIENCE_MS = 30_000

/** Of every other task the canvas waits for the end. */
const STATES: Partial<Record<JimengTaskStatus, string>> = {
  succeeded: 'success',
  failed: 'failed',
  cancelled: 'failed',
}

interface JimengGatewayOptions {
  getSidecarManager(): JimengLocalSidecarManager
  /** The chapter that the canvas has open; empty ids without one. */
  getTaskContext(): CanvasChapterScope
  /** The folder of that chapter's results. */
  getOutputDir(): string
  /** Where the running backend serves its media. No other address gets its token. */
  getRequestOrigins(): readonly string[]
}

class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message)
  }
}

const unknownTask = () => new Refusal(404, '没有这个即梦任务')

/** In its own words: what the gateway advises on other failures is about the cloud. */
function write(response: ServerResponse, status: number, payload: object): void {
  response.writeHead(status, { 'cache-control': 'no-store', 'content-type': 'application/json; charset=utf-8' })
  response.end(JSON.stringify(payload))
}

function failureOf(error: unknown): Refusal {
  if (error instanceof Refusal) return error
  const message = sanitizeLog(errorMessage(error))
  if (message === 'BODY_TOO_LARGE') return new Refusal(413, message)
  return new Refusal(message.startsWith('JIMENG_LOCAL_UNSUPPORTED_VIDEO_MODEL:') ? 400 : 500, message)
}

/** Only videos can be called back, and the service may take a while to confirm it. */
function isBeingRecalled({ type, status, recall, error }: JimengLocalTask): boolean {
  const isOpen = status === 'cancelled' && recall && !recall.isConfirmed && !error
  return Boolean(isOpen && type === 'video' && Date.now() < recall.at + RECALL_PATIENCE_MS)
}

function cancellationText({ recall }: JimengLocalTask): string {
  return !recall || recall.isConfirmed ? '任务已取消' : '任务已取消，但即梦没有确认：它可能仍会生成并扣点'
}

/** The canvas has three names for it. */
function stateFields(task: JimengLocalTask) {
  const state = (!isBeingRecalled(task) && STATES[task.status]) || 'pending'
  return { status: state, gen_status: state, genStatus: state }
}

/** Why it takes longer, or why it came to nothing. */
function reasonsOf(task: JimengLocalTask, state: string) {
  if (task.status === 'queued') return { message: '在本机排队，还没有提交' }
  if (state === 'pending') return { message: task.error }
  if (task.status === 'failed') return failureReasons(task.error || '即梦任务失败')
  return task.status === 'cancelled' && failureReasons(cancellationText(task))
}

function describeTask(task: JimengLocalTask) {
  const { submitId, status, params } = task
  const outputs = status === 'succeeded' ? task.outputs : undefined
  const state = stateFields(task)
  return {
    success: true,
    submitId,
    ...state,
    outputs: normalizeCanvasTaskOutputs(outputs ?? [], params.canvasOutputRoot, params),
    ...reasonsOf(task, state.status),
    canceled: status === 'cancelled',
  }
}

/** Answers what the canvas asks of the author's own Jimeng account. */
export function createJimengLocalGatewayHandler(options: JimengGatewayOptions): JimengLocalHandler {
  const { getSidecarManager, getTaskContext, getOutputDir, getRequestOrigins } = options
  const account = createJimengAccountRequests(getSidecarManager)

  function findTask({ submitId, requestId }: UnknownRecord): JimengLocalTask {
    const manager = getSidecarManager()
    const [submitted, requested] = [trimmedText(submitId), trimmedText(requestId)]
    const task = submitted ? manager.queryTask(submitted) : requested && manager.queryTaskByRequestId(requested)
    if (!task) throw unknownTask()
    return task
  }

  function mediaOf(body: UnknownRecord, taskType: string, origin: string): TaskMedia {
    if (taskType.endsWith('2image')) return { referenceImagePaths: resolveCanvasImageReferences(body, origin) }
    const sources = managedSeedanceMediaSources(body, taskType)
    const images = normalizeCanvasMediaRefs(sources.images, origin)
    const [firstFramePath, lastFramePath] = images
    if (taskType === 'image2video') return { firstFramePath }
    if (taskType === 'frames2video') return { firstFramePath, lastFramePath }
    const videos = normalizeCanvasMediaRefs(sources.videos, origin)
    const audios = normalizeCanvasMediaRefs(sources.audios, origin)
    const media = { images, audios }
    const characterVoiceBindings = normalizeCanvasCharacterVoiceBindings(body.characterVoiceBindings, origin, media)
    return { images, videos, audios, characterVoiceBindings }
  }

  /** A path would name any file of this machine, and every address on it is sent the canvas's token. */
  function assertOnlyCanvasMedia(media: TaskMedia, origin: string): void {
    for (const source of sourcesOf(media)) {
      const url = URL.canParse(source) ? new URL(source) : undefined
      const isAllowed = url?.protocol === 'https:' || (origin && url?.origin === origin)
      if (!isAllowed) throw new Refusal(400, '参考素材的地址未通过安全校验，无法读取')
    }
  }

  async function submit(taskType: string, body: UnknownRecord, { headers }: UnreadRequest) {
    const requestId = trimmedText(body.requestId)
    const known = requestId && getSidecarManager().queryTaskByRequestId(requestId)
    if (known) return known
    const origin = parseAllowedCanvasOrigin(asText(headers['x-vq-canvas-origin']), getRequestOrigins())
    const media = mediaOf(body, taskType, origin)
    assertOnlyCanvasMedia(media, origin)
    const token = trimmedText(headers['x-vq-canvas-source-token'])
    // The author may open another chapter meanwhile.
    const { projectId, chapterId } = getTaskContext()
    const canvasOutputRoot = getOutputDir()
    const kept = await keepCanvasMedia(media, origin, token).catch((error) => {
      throw new Refusal(400, errorMessage(error))
    })
    const common = {
      ...resolveTaskIdentity(body),
      ...(projectId && { projectId }),
      ...(chapterId && { chapterId }),
      prompt: asText(body.prompt),
      ratio: trimmedText(body.ratio) || trimmedText(body.aspectRatio) || undefined,
      resolution: trimmedText(body.resolution) || undefined,
      localMediaAccessToken: token || undefined,
      idempotencyKey: requestId || randomUUID(),
      canvasOutputRoot,
      // Every task writes files of the same names.
      outputDir: join(canvasOutputRoot, randomUUID()),
      ...kept,
    }
    if (taskType.endsWith('2image')) {
      const negativePrompt = trimmedText(body.negativePrompt) || undefined
      return getSidecarManager().submitImage({ ...common, negativePrompt, model: resolveCanvasImageModel(body) })
    }
    const [model, duration] = [resolveCanvasVideoModel(body), resolveCanvasVideoDuration(body)]
    return getSidecarManager().submitVideo({ ...common, model, duration })
  }

  function cancel(body: UnknownRecord) {
    const { submitId } = findTask(body)
    if (!getSidecarManager().cancelTask(submitId)) throw new Refusal(409, '任务已经结束，不能取消')
    return { success: true, submitId }
  }

  async function answerTo(action: string, url: URL, request: UnreadRequest): Promise<object> {
    if (action === 'status') return account.getStatus()
    if (action === 'models') return { success: true, models: await getSidecarManager().listModels() }
    if (action === 'query_result') return describeTask(findTask(Object.fromEntries(url.searchParams)))
    if (action === 'credentials/validate') return account.validate()
    if (action === 'credentials/clear') return account.clear()
    if (action === 'video-tools') throw new Refusal(400, '即梦本地不能处理已有的视频')
    const body = asRecord(parseJson((await readBody(request)).toString()))
    if (action === 'credentials') return account.saveAndValidate(body)
    if (action === 'cancel' || action === 'video_queue/cancel') return cancel(body)
    const task = await submit(action, body, request)
    return { success: true, submitId: task.submitId, ...stateFields(task) }
  }

  return async (url, _method, request, response) => {
    try {
      const [, action = ''] = /^\/api\/v2\/(?:jimeng-local|dreamina)\/(.+)$/.exec(url.pathname) ?? []
      write(response, 200, await answerTo(action, url, request))
    } catch (error) {
      const { status, message } = failureOf(error)
      write(response, status, { success: false, error: message })
    }
  }
}
