// From an order to an entry of the history. A picture is paid for, so it is kept whatever became of the page.
import { AiCanceledError, isAiCanceled } from '@renderer/ai/client'
import { type TrackedRun, trackAi } from '@renderer/ai/tracked'
import { saveCoverAsset } from '@renderer/images/cover-asset'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { createKeptList } from '@renderer/store/kept-list'
import { normalizeCoverWorkbenchHistory } from '@shared/projects/cover-history'
import { LIBRARY_PROJECT_ID } from '@shared/projects/id'
import type { CoverWorkbenchHistoryItem } from '@shared/projects/types'
import { asText, errorMessage } from '@shared/values'
import type { MessageApi } from 'naive-ui'
import { inputsOfHistoryItem } from './cover-prompt'
import { withNewestCover } from './history'

export const AI_COVER_TASK_PREFIX = 'cover-generate:'

const COLLECTABLE_MS = 7 * 24 * 60 * 60_000

export type CoverMessages = Pick<MessageApi, 'info' | 'success' | 'warning' | 'error'>

/** The entry that the history is to get, still without its picture. */
type CoverOrder = CoverWorkbenchHistoryItem

/** The orders that the cloud has accepted and whose picture is not in the stored history yet. */
const acceptedOrders = createKeptList('plotvane:accepted-cover-orders', (stored) => {
  const [order] = normalizeCoverWorkbenchHistory([stored])
  const isFresh = order && Date.now() - Date.parse(order.createdAt) < COLLECTABLE_MS
  return isFresh ? { ...order, cloudTaskId: asText(stored.cloudTaskId), userId: asText(stored.userId) } : undefined
})

const currentUserId = () => sharedCloudSession.value?.user.id ?? ''
const taskKeyOf = ({ id }: CoverOrder) => `${AI_COVER_TASK_PREFIX}${id}`

/** A picture that comes in spite of a stop is answered all the same. */
async function requestPicture(order: CoverOrder, cloudTaskId: string | undefined, run: TrackedRun) {
  const store = useAppStore()
  const { clientTaskId, signal } = run
  const userId = currentUserId()
  signal.addEventListener('abort', () => platformApi.cancelAiTask(clientTaskId).catch(() => undefined))
  const stopListening = platformApi.onImageTaskAccepted((task) => {
    if (task.clientTaskId === clientTaskId) acceptedOrders.keep({ ...order, cloudTaskId: task.cloudTaskId, userId })
  })
  const answer = await platformApi
    .generateImage({
      settings: store.appSettings,
      prompt: order.prompt,
      projectId: '',
      requestKind: 'cover',
      renderMode: store.visualStyleProfile?.renderMode,
      clientTaskId,
      cloudTaskId,
    })
    .finally(stopListening)
  if (answer.success && answer.result.dataUrl) return answer.result
  // A page that reads its account anew ends the request as well, and the author still wants the picture.
  const isGivenUp = store.runningAiTasks.some((task) => task.key === taskKeyOf(order) && task.cancelRequested)
  if (isGivenUp || answer.success || answer.refused) acceptedOrders.forget(order.id)
  throw signal.aborted ? new AiCanceledError() : new Error((!answer.success && answer.error) || '图片生成失败')
}

async function enterInHistory(order: CoverOrder, dataUrl: string): Promise<string> {
  const store = useAppStore()
  const fileName = `cover-workbench-${order.id}.png`
  const cover = await saveCoverAsset({ dataUrl, projectId: LIBRARY_PROJECT_ID, kind: 'cover-history', fileName })
  store.updateCoverWorkbenchHistory(withNewestCover(store.coverWorkbenchHistory, { ...order, cover }))
  void store.persistWorkspace().then(({ success }) => success && acceptedOrders.forget(order.id))
  return cover
}

/** Orders the picture, or collects that of `cloudTaskId`, and tells the author how it went. Nothing after a failure. */
export async function generateCover(
  order: CoverOrder,
  message: CoverMessages,
  cloudTaskId?: string,
): Promise<{ cover: string; revisedPrompt: string } | undefined> {
  const { bookTitle } = inputsOfHistoryItem(order)
  const task = {
    key: taskKeyOf(order),
    kind: 'cover',
    label: 'AI 生成封面',
    description: `正在为《${bookTitle}》渲染封面图`,
    panel: 'cover-workbench',
    projectId: LIBRARY_PROJECT_ID,
    // The host has a limit of its own for pictures; the one for texts would give up on a slow one.
    timeoutMs: 0,
    isOneOrder: true,
  }
  try {
    const made = await trackAi(task, async (run) => {
      const { dataUrl, revisedPrompt = '' } = await requestPicture(order, cloudTaskId, run)
      return { cover: await enterInHistory(order, dataUrl), revisedPrompt: revisedPrompt.trim() }
    })
    message.success(cloudTaskId ? `《${bookTitle}》的封面已补领，可在封面工作台查看。` : 'AI 封面已生成。')
    return made
  } catch (error) {
    const reason = errorMessage(error, '图片生成失败')
    const accepted = acceptedOrders.list().find(({ id, userId }) => id === order.id && userId === currentUserId())
    if (isAiCanceled(error)) message.info('已停止生成封面。')
    // The cloud draws on when a host or a connection has ended. Whoever is asked to try again would pay twice.
    else if (accepted?.cloudTaskId && !cloudTaskId) return generateCover(order, message, accepted.cloudTaskId)
    else message.error(cloudTaskId ? `《${bookTitle}》的封面未能补领：${reason}` : reason)
    return undefined
  }
}

/** Fetches the pictures whose request ended before they did: by a quit, a reload, a lost login or the time limit. */
export async function collectAcceptedCovers(message: CoverMessages): Promise<void> {
  const store = useAppStore()
  if (!store.hasLoadedWorkspace) return
  const inHistory = new Set(store.coverWorkbenchHistory.map(({ id }) => id))
  const collections = acceptedOrders.list().map(({ cloudTaskId, userId, ...order }) => {
    const isDue = userId === currentUserId() && !inHistory.has(order.id) && !store.isAiTaskRunning(taskKeyOf(order))
    return isDue && cloudTaskId && generateCover(order, message, cloudTaskId)
  })
  await Promise.all(collections)
}

export function stopCoverGeneration(): void {
  const store = useAppStore()
  for (const { key } of store.runningAiTasks) if (key.startsWith(AI_COVER_TASK_PREFIX)) store.cancelAiTask(key)
}
