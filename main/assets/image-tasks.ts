// One picture for one entity: ordered, checked, saved, and entered in the ledger of cloud tasks.
import { randomUUID } from 'node:crypto'
import { validateCharacterImageDimensions } from '@main/asset-files/image-checks'
import type { CloudClient } from '@main/cloud/client'
import { isFreeToRepeat, isLoginLost, UnsettledImageOrder } from '@main/cloud/images/errors'
import type { OpenImageOrder } from '@main/cloud/images/recoverable/ledger'
import { validateSceneImageProviderTrace } from '@main/cloud/images/reference-checks'
import type { CloudImages } from '@main/cloud/images/service'
import { isTaskStatus } from '@main/cloud/tasks/status'
import type { GenerateImage } from '@main/images/generate'
import { sha256Of } from '@main/support/file-digests'
import { logError } from '@main/support/log-error'
import { isStoppedByAuthor } from '@main/support/stop-reasons'
import type { GeneratedImageResult } from '@shared/ai/image-generation'
import type { AiSettingsInput } from '@shared/ai/types'
import type { GeneratedAssetImages } from '@shared/assets/requests'
import type { AssetEntityType } from '@shared/images/types'
import { normalizeSceneImageGenerationPrompt, validateSceneNineGridModel } from '@shared/scenes/image-modes'
import { trimmedText } from '@shared/values'
import { decodeBitmap } from './boards/bitmap'
import { validateSceneNineGridBitmap } from './boards/nine-grid'
import type { ImageLists } from './image-lists'
import type { AssetTarget } from './image-sets'

const NINE_GRID_RETRY_LINE =
  '上一次结果未通过九宫格版式校验。本次必须严格输出 3 行 3 列九个等大画格，2 条连续白色竖分隔线和 2 条连续白色横分隔线必须分别精确位于画面三分之一与三分之二处，且贯穿整个画面。'

export interface ImageTaskOrder extends AssetTarget {
  settings: AiSettingsInput
  prompt: string
  size: string
  aspectRatio: string
  quality: string
  imageDataUrls: string[]
  negativePrompt?: string
  renderMode?: string
  purePrompt?: boolean
  referenceOnlyStyle?: boolean
  requireNineGrid?: boolean
  requestId: string
}

export interface EntityImageTask {
  taskId: string
  promise: Promise<GeneratedAssetImages>
  /** The start has joined a task that was running. */
  deduped: boolean
}

export interface ImageTaskOptions {
  generateImage: GenerateImage
  lists: Pick<ImageLists, 'saveImage'>
  cloud: Pick<CloudClient, 'getDuskmerePublicSession'>
  cloudImages: Pick<
    CloudImages,
    | 'listRecoverableDesktopImageTasks'
    | 'loadLedger'
    | 'markRecoverableDesktopImageTaskClaimed'
    | 'noteImageOrder'
    | 'settleImageOrder'
  >
}

/** What the kinds need of their task. */
interface Drawing {
  order: ImageTaskOrder
  draw(requestKind: string, prompt: string, attempt?: number): Promise<GeneratedImageResult>
  /** No recovery may bring this result in. */
  reject(result: GeneratedImageResult): Promise<void>
}

export type ImageTasks = ReturnType<typeof createImageTasks>

export const recoverableCloudTaskId = ({ providerTrace }: GeneratedImageResult) =>
  trimmedText(providerTrace?.cloudTaskId)

function checkTrace({ providerTrace }: GeneratedImageResult, order: ImageTaskOrder): void {
  validateSceneImageProviderTrace(providerTrace, { ...order, referenceCount: order.imageDataUrls.length })
}

async function drawCharacter({ order, draw, reject }: Drawing): Promise<GeneratedImageResult> {
  const result = await draw('character', order.prompt)
  if (result.cloudImageOutputs) return result
  const image = await decodeBitmap(result.dataUrl)
  if (!image) {
    await reject(result)
    throw new Error('角色图片生成成功，但返回了空图片或无法解码的图片')
  }
  const facts = { width: image.width, height: image.height, requestedAspectRatio: order.aspectRatio }
  const verdict = validateCharacterImageDimensions(facts)
  if (!verdict.valid) {
    const details = { ...facts, reason: verdict.reason }
    console.warn('[image-generate] character result ratio differs from requested aspect ratio:', details)
  }
  return result
}

async function drawNineGrid({ order, draw, reject }: Drawing, prompt: string): Promise<GeneratedImageResult> {
  let reason = ''
  for (const [index, text] of [prompt, `${prompt}\n\n${NINE_GRID_RETRY_LINE}`].entries()) {
    const result = await draw('scene-nine-grid', text, index + 1)
    checkTrace(result, order)
    if (result.cloudImageOutputs) {
      throw new Error('九宫格需要一张标准 3×3 图片，云端返回了多张候选图；结果保留在云端，可切换普通模式领取')
    }
    const image = await decodeBitmap(result.dataUrl)
    const verdict = image && validateSceneNineGridBitmap(image)
    if (verdict?.valid) return result
    await reject(result)
    if (!verdict) throw new Error('默认生图模型返回了无效的九宫格图片数据')
    reason = verdict.reason
  }
  throw new Error(`默认生图模型九宫格版式校验失败：${reason}`)
}

async function drawSingle({ order, draw }: Drawing, requestKind: string, prompt: string) {
  const result = await draw(requestKind, prompt)
  checkTrace(result, order)
  return result
}

const DRAW: Record<AssetEntityType, (drawing: Drawing) => Promise<GeneratedImageResult>> = {
  character: drawCharacter,
  scene(drawing) {
    const { settings, prompt, requireNineGrid = false } = drawing.order
    validateSceneNineGridModel(settings.imageModel, requireNineGrid)
    const prepared = normalizeSceneImageGenerationPrompt(prompt, requireNineGrid)
    return requireNineGrid ? drawNineGrid(drawing, prepared) : drawSingle(drawing, 'scene-single', prepared)
  },
  prop: (drawing) => drawSingle(drawing, 'prop', drawing.order.prompt),
}

/** Orders without a request id never join each other. */
function entityImageTaskKey(order: ImageTaskOrder): string {
  const { kind, projectId, entityId, prompt, negativePrompt = '', size, imageDataUrls } = order
  const content = sha256Of([prompt, negativePrompt, size, ...imageDataUrls].join('\0')).slice(0, 16)
  const mode = kind.kind === 'scene' ? [order.requireNineGrid, order.referenceOnlyStyle] : []
  return [kind.kind, projectId, entityId, content, ...mode, order.requestId || randomUUID()].join(':')
}

/** Everything that the picture depends on, and who pays for it. */
function contentOf({ kind, settings, requestId: _, ...order }: ImageTaskOrder, account: string): string {
  return sha256Of(JSON.stringify([account, kind.kind, settings.imageProvider, settings.imageModel, order]))
}

export function createImageTasks({ generateImage, lists, cloud, cloudImages }: ImageTaskOptions) {
  interface Running extends Omit<EntityImageTask, 'deduped'> {
    projectId: string
    controller: AbortController
    /** The ids under which the cloud knows its orders: ours, and its own once it has answered. */
    orderIds: string[]
  }
  const running = new Map<string, Running>()
  const isFollowed = (id: string) => [...running.values()].some(({ orderIds }) => orderIds.includes(id))

  async function hasFailed({ sentId }: OpenImageOrder, projectId: string): Promise<boolean> {
    const tasks = await cloudImages.listRecoverableDesktopImageTasks(projectId).catch(() => [])
    return tasks.some(({ clientTaskId, status }) => clientTaskId === sentId && isTaskStatus(status, 'failed'))
  }

  /** Whoever asks again for what may still come gets that: under its id the cloud charges for it once. */
  async function takeOrder(order: ImageTaskOrder, taskId: string, orderIds: string[]): Promise<OpenImageOrder> {
    const session = await cloud.getDuskmerePublicSession()
    const content = contentOf(order, session?.user.id ?? '')
    const { open } = await cloudImages.loadLedger()
    const earlier = open.find((other) => other.content === content && !isFollowed(other.taskId))
    // At once, so that neither another request nor the recovery takes it.
    if (earlier) orderIds.push(earlier.taskId, earlier.sentId)
    if (earlier && !(await hasFailed(earlier, order.projectId))) return earlier
    if (earlier) await cloudImages.settleImageOrder(earlier.sentId)
    return { taskId, sentId: taskId, content, isDrawn: false }
  }

  async function run(order: ImageTaskOrder, taskId: string, orderIds: string[], signal: AbortSignal) {
    const { kind, projectId, entityId, settings, size } = order
    let open = await takeOrder(order, taskId, orderIds)
    let isDrawn = false
    let hasPaidAttempt = false
    const target = { projectId, targetType: kind.entityType, targetId: entityId }

    /** The picture is there whatever becomes of the ledger. */
    const mark = (cloudTaskId: string, claim: { sentId?: string; outputCount?: number; suppressed?: boolean }) =>
      cloudImages
        .markRecoverableDesktopImageTaskClaimed({ ...target, taskId: cloudTaskId, ...claim })
        .catch((error) => logError(`[image-recovery] failed to mark ${kind.kind} image claimed:`, error))

    /** Whoever asks again gets this order as long as it is open. */
    const note = (isOpen: boolean) =>
      (isOpen
        ? cloudImages.noteImageOrder({ ...open, isDrawn: isDrawn || open.isDrawn }, projectId)
        : cloudImages.settleImageOrder(open.sentId)
      ).catch((error) => logError(`[image-recovery] end of ${kind.kind} order not noted:`, error))

    async function draw(requestKind: string, prompt: string, attempt?: number) {
      signal.throwIfAborted()
      const clientTaskId = attempt ? `${open.taskId}:attempt:${attempt}` : open.taskId
      orderIds.push(clientTaskId)
      open = { ...open, sentId: clientTaskId }
      await cloudImages.noteImageOrder(open, projectId)
      const recoveryContext = { ...target, clientTaskId }
      const onAccepted = (cloudTaskId: string) => void orderIds.push(cloudTaskId)
      return generateImage(settings, prompt, size, { ...order, requestKind, recoveryContext, onAccepted, signal })
    }

    try {
      function reject(result: GeneratedImageResult): Promise<void> {
        hasPaidAttempt = true
        return mark(recoverableCloudTaskId(result), { suppressed: true })
      }
      const result = await DRAW[kind.kind]({ order, draw, reject })
      isDrawn = true
      // A quit lets a picture that has arrived be saved; a stop does not.
      if (isStoppedByAuthor(signal)) throw signal.reason
      const { dataUrl, cloudImageOutputs, revisedPrompt, usage, providerTrace } = result
      const cloudTaskId = recoverableCloudTaskId(result)
      const saved = await lists.saveImage({ ...order, taskId: cloudTaskId || open.taskId, dataUrl, cloudImageOutputs })
      await mark(cloudTaskId, { sentId: open.sentId, outputCount: cloudImageOutputs?.length })
      await note(false)
      console.info(`[image-save] ${kind.kind} generated image saved:`, { ...target, taskId, added: saved.addedImages })
      return { ...saved, revisedPrompt, usage, ...(kind.kind === 'scene' && { providerTrace }) }
    } catch (error) {
      // Under its ids the cloud gives the rejected attempt again, and charges only for the next.
      const goesOn = hasPaidAttempt && isFreeToRepeat(error)
      const mayCome = goesOn || signal.aborted || error instanceof UnsettledImageOrder || isLoginLost(error)
      // What cannot be stored the second time either never will be.
      await note(mayCome || (isDrawn && !open.isDrawn))
      // By our own id: a stop may come before the cloud has named the task.
      if (isStoppedByAuthor(signal)) await mark(open.sentId, { suppressed: true })
      throw error
    }
  }

  function begin(key: string, order: ImageTaskOrder): Running {
    const taskId = randomUUID()
    const controller = new AbortController()
    const orderIds: string[] = []
    const { kind, projectId, entityId, size, aspectRatio, prompt } = order
    const facts = { projectId, entityId, taskId, size, aspectRatio, promptChars: prompt.length }
    console.info(`[image-generate] ${kind.kind} task started:`, facts)
    const promise = run(order, taskId, orderIds, controller.signal).finally(() => running.delete(key))
    const task = { taskId, promise, projectId, controller, orderIds }
    running.set(key, task)
    return task
  }

  return {
    /** Joins the task that already runs for the same order. Whoever waits for a task can stop it. */
    start(order: ImageTaskOrder, signal: AbortSignal): EntityImageTask {
      signal.throwIfAborted()
      const key = entityImageTaskKey(order)
      const joined = running.get(key)
      const { taskId, promise, controller } = joined ?? begin(key, order)
      signal.addEventListener('abort', () => controller.abort(signal.reason), { once: true })
      return { taskId, promise, deduped: joined !== undefined }
    },
    hasRunningTask: (projectId: string) => [...running.values()].some((task) => task.projectId === projectId),
    /** Whether a request is still waiting for the cloud task of this id. */
    isFollowed,
  }
}
