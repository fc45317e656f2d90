import { isFreeToRepeat } from '@main/cloud/images/errors'
import { logError } from '@main/support/log-error'
import { TASK_STOPPED } from '@main/support/stop-reasons'
import { ORDER_STAYS_FREE } from '@shared/ai/line-faults'
import { ASSET_KIND_LIST, ASSET_KINDS, type AssetKind } from '@shared/assets/kinds'
import { deferred } from '@shared/async/waits'
import type { AnswerOf } from '@shared/channels'
import { normalizeCharacterAssetKind } from '@shared/characters/asset-kind'
import { getErrorMessage } from '@shared/logging/error-message'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { asRecord, choice, errorMessage, isRecord, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import { characterCrowdPromptLayoutMismatch } from '@shared/visual-style/layout-checks'
import type { AssetContext } from './context'
import { assertCharacterLayout, readImageOrder } from './image-order'
import type { AssetTarget } from './image-sets'
import type { EntityImageTask, ImageTaskOrder, ImageTasks } from './image-tasks'
import { resolveWorkspaceImageValueToDataUrl } from './image-values'
import { assertAmong, type StoredImages } from './stored-images'

const STYLE_REFERENCE_MISSING = {
  character: '人物纯风格参考模式至少需要一张已启用的人物风格参考图',
  scene: '纯参考图风格至少需要一张已启用的场景参考图',
}

type Order = Omit<ImageTaskOrder, 'imageDataUrls'> & { imagePaths: string[] }

/** Pages compare the text of a stop. */
export function workspaceImageGenerationFailureMessage(label: string, error: unknown, signal: AbortSignal): string {
  return signal.aborted ? TASK_STOPPED : getErrorMessage(error, `${label}图片生成失败`)
}

/** A field that is not meant for the kind is ignored. */
function readOrder(kind: AssetKind, fields: UnknownRecord): Order {
  const order = { ...readImageOrder(fields), kind, entityId: trimmedText(fields[kind.idField]) }
  const { settings } = fields
  if (!isRecord(settings) || !order.prompt || !order.projectId || !order.entityId) {
    throw new Error(`缺少图片模型配置、提示词、项目 ID 或${kind.label} ID`)
  }
  const isCharacter = kind.kind === 'character'
  if (isCharacter && fields.purePrompt === true) return { ...order, settings, purePrompt: true, imagePaths: [] }
  return {
    ...order,
    settings,
    imagePaths: trimmedList(fields.imagePaths),
    renderMode: trimmedText(fields.renderMode) || undefined,
    negativePrompt: isCharacter ? '' : trimmedText(fields.negativePrompt),
    referenceOnlyStyle: kind.kind !== 'prop' && fields.referenceOnlyStyle === true,
    requireNineGrid: kind.kind === 'scene' && fields.requireNineGrid === true,
  }
}

function checkCharacterPrompt({ prompt, entityId }: Order, fields: UnknownRecord, stored: StoredImages): void {
  const asked = choice(fields.characterVisualForm, ['human', 'non-human'], undefined)
  // What the page says comes from the form that its author is filling, and may be newer than what is stored.
  assertCharacterLayout(prompt, asked ?? stored.characterVisualForm(entityId))
  const mismatch =
    normalizeCharacterAssetKind(fields.assetKind) === 'crowd' && characterCrowdPromptLayoutMismatch(prompt)
  if (mismatch) throw new Error(mismatch)
}

function checkReferences(order: Order, stored: StoredImages): void {
  const { kind, projectId, entityId, settings, imagePaths, referenceOnlyStyle } = order
  if (referenceOnlyStyle && !imagePaths.length && kind.kind !== 'prop') {
    throw new Error(STYLE_REFERENCE_MISSING[kind.kind])
  }
  if (imagePaths.length && settings.imageProvider !== CLOUD_IMAGE_PROVIDER) {
    throw new Error('当前图片提供商不支持项目参考图，请切换云端作图专线或移除参考图。')
  }
  assertAmong(projectId, stored.media(kind.kind, entityId), imagePaths, kind.texts.foreignReference)
}

export function registerGenerationChannels(context: AssetContext, tasks: ImageTasks): void {
  const { channels, assets, team, taskEvents, withCancellableAiTask } = context

  /** Everything that can refuse a request before anything is sent. */
  async function prepare(kind: AssetKind, fields: UnknownRecord): Promise<ImageTaskOrder> {
    const order = readOrder(kind, fields)
    const stored = await context.readStoredImages(order.projectId)
    if (kind.kind === 'character' && !order.purePrompt) checkCharacterPrompt(order, fields, stored)
    checkReferences(order, stored)
    const reads = order.imagePaths.map((path) => resolveWorkspaceImageValueToDataUrl(assets, path))
    const imageDataUrls = await Promise.all(reads).catch((error) => {
      throw new Error(errorMessage(error, kind.texts.unreadableReference))
    })
    return { ...order, imageDataUrls }
  }

  async function follow(target: AssetTarget, { taskId, promise, deduped }: EntityImageTask, signal: AbortSignal) {
    taskEvents.noteRunning(target, taskId)
    try {
      const result = await promise
      const { images, addedImages } = result
      taskEvents.tell(target, { taskId, status: 'success', images, addedImages })
      // Stored with the change that the next run sends.
      const isForTeam = !deduped && team.isTeamProject(target.projectId)
      return { success: true as const, ...result, ...(isForTeam && { teamPublished: true }) }
    } catch (cause) {
      if (!signal.aborted) logError(`[image-generate] ${target.kind.kind} task failed: ${taskId}`, cause)
      const error = workspaceImageGenerationFailureMessage(target.kind.label, cause, signal)
      taskEvents.tell(target, { taskId, status: 'error', error })
      return { success: false as const, error, ...(isFreeToRepeat(cause) && { code: ORDER_STAYS_FREE }) }
    }
  }

  for (const kind of ASSET_KIND_LIST) {
    channels.handle(kind.generateMember, (request) => {
      const fields = asRecord(request)
      return withCancellableAiTask(trimmedText(fields.requestId), async (signal) => {
        const order = await prepare(kind, fields)
        return follow(order, tasks.start(order, signal), signal)
      })
    })
  }

  channels.handle('listRunningImageTasks', async () => ({ success: true, result: taskEvents.listRunning() }))

  channels.handle('generateCharacterImageBackground', async (request) => {
    const { settings, characterId, ...fields } = asRecord(request)
    const order = await prepare(ASSET_KINDS.character, { ...readImageOrder(fields), settings, characterId })
    const answer = deferred<AnswerOf<'generateCharacterImageBackground'>>()
    // Without an id nobody can stop it, but a quit still ends it.
    void withCancellableAiTask(undefined, (signal) => {
      const task = tasks.start(order, signal)
      const { taskId, deduped } = task
      if (!deduped) taskEvents.tell(order, { taskId, status: 'started' })
      answer.resolve({ success: true, taskId, deduped })
      return follow(order, task, signal)
    }).then((outcome) => outcome.success || answer.resolve(outcome))
    return answer.promise
  })
}
