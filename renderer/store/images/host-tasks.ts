import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { assetKindOf } from '@shared/assets/kinds'
import type { WorkspaceImageTaskEvent } from '@shared/assets/requests'
import { CHARACTER_MEDIA_VALIDATION, characterMediaValidationKey, imageTaskKeyPrefix } from '@shared/assets/task-keys'
import type { CharacterAssetValidationProgress } from '@shared/channels/characters'
import { mergePatchImageList } from '@shared/images/patch-image-list'
import { onScopeDispose, watch } from 'vue'
import type { AiTasks } from '../ai-tasks'
import type { StoreCore } from '../core'
import type { EntityImages } from './entity-images'
import { formatSceneImageGenerationError } from './scene-image-error'

const RECOVERY_INTERVAL_MS = 5 * 60_000
/** While the cloud is still drawing for an earlier run of the studio. */
const SOON_MS = 10_000
/** By then the host has given up on a picture. */
const HOST_LIMIT_MS = 11 * 60_000

/**
 * Recovered images reach the store with the host's next snapshot. Answers whether more are on their way, and nothing when
 * the host could not look.
 */
async function recoverCompletedWorkspaceImages(): Promise<boolean | undefined> {
  try {
    const answer = await getPlatformBridgeOrNull()?.recoverWorkspaceImageTasks?.(undefined)
    if (answer?.recovered) console.info('[image-recovery] 已自动补领云端成功图片：', answer.recovered)
    if (answer && !answer.success && answer.error) console.warn('[image-recovery] 自动补领暂未完成：', answer.error)
    return answer?.success === false ? undefined : (answer?.isUnderWay ?? false)
  } catch (error) {
    console.warn('[image-recovery] 自动补领调用失败：', error)
    return undefined
  }
}

/** Follows the image work that the host reports, and has it fetch what the cloud finished while nobody waited. */
export function createHostImageTasks({ state, books }: StoreCore, tasks: AiTasks, images: EntityImages) {
  function handleCharacterImageTaskEvent(event: WorkspaceImageTaskEvent): void {
    const { projectId, entityType, entityId, status, error } = event
    const kind = assetKindOf(entityType)
    const prefix = imageTaskKeyPrefix(kind, entityId)
    const key = prefix + (event.taskId || 'remote')
    if (status === 'started') {
      // The page that has asked shows it already.
      if (tasks.isAiTaskRunningWithPrefix(prefix)) return
      const texts = { label: `${kind.label}图生成中`, description: '正在本机生成图片' }
      const place = { projectId, panel: kind.folder }
      tasks.registerManualTask({ key, kind: 'cover', ...texts, ...place, timeoutMs: HOST_LIMIT_MS })
    } else if (status === 'success') {
      const owner = { projectId, entityType, entityId }
      const added = mergePatchImageList(event.addedImages)
      // The host has listed them, and tells of those that are new in a book on the shelf.
      if (!books.isOnShelf(projectId))
        books.whenHeld(projectId, () => images.applyGeneratedWorkspaceImageCandidates(owner, added))
      tasks.finalizeManualTask(key, 'done')
    } else if (status === 'error') {
      const isScene = kind.kind === 'scene'
      if (isScene) console.warn('[image-generation] scene task failed:', error || '场景图片生成失败')
      tasks.finalizeManualTask(key, 'error', isScene ? formatSceneImageGenerationError(error) : error || '图片生成失败')
    }
  }

  async function showRunningTasks(): Promise<void> {
    const answer = await getPlatformBridgeOrNull()?.listRunningImageTasks?.()
    if (answer?.success) answer.result.forEach(handleCharacterImageTaskEvent)
  }

  function handleValidationProgress({ projectId, status, completed, total }: CharacterAssetValidationProgress): void {
    const key = characterMediaValidationKey(projectId)
    tasks.updateAiTaskProgress(key, { completed, total })
    tasks.updateAiTaskDescription(key, status === 'waiting' ? LINE_DOWN : CHARACTER_MEDIA_VALIDATION)
  }

  const bridge = getPlatformBridgeOrNull()
  const subscriptions = [
    bridge?.onCharacterImageTaskEvent?.(handleCharacterImageTaskEvent),
    bridge?.onCharacterAssetValidationProgress?.(handleValidationProgress),
  ]
  for (const unsubscribe of subscriptions) if (unsubscribe) onScopeDispose(unsubscribe)

  let recoveryTimer: ReturnType<typeof setTimeout> | undefined
  let patience = RECOVERY_INTERVAL_MS
  let isOver = false
  onScopeDispose(() => {
    isOver = true
    clearTimeout(recoveryTimer)
  })
  async function recoverRegularly(): Promise<void> {
    const isUnderWay = await recoverCompletedWorkspaceImages()
    // A host that cannot look, signed out perhaps, is asked less and less often.
    patience = Math.min(isUnderWay === undefined ? 2 * patience : RECOVERY_INTERVAL_MS, RECOVERY_INTERVAL_MS)
    lookAgainAfter(isUnderWay ? SOON_MS : patience)
  }
  function lookAgainAfter(pause: number): void {
    clearTimeout(recoveryTimer)
    if (!isOver) recoveryTimer = setTimeout(recoverRegularly, pause)
  }
  /** The picture of an order that has failed may have been drawn all the same: its host was stopped, perhaps. */
  function recoverImagesSoon(): void {
    patience = SOON_MS
    lookAgainAfter(SOON_MS)
  }
  watch(state.hasLoadedWorkspace, (isLoaded) => {
    if (!isLoaded) return
    showRunningTasks().catch((error) => console.warn('[image-generation] running tasks not read:', error))
    void recoverRegularly()
  })

  return { recoverCompletedWorkspaceImages, recoverImagesSoon }
}
