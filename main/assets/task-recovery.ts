// Brings in the pictures that the cloud finished while nobody waited for them: after a crash, a quit or a time-out.
import type { CloudClient } from '@main/cloud/client'
import { duskmereLoginRequiredError } from '@main/cloud/errors'
import { recoverableDesktopImageOutputs } from '@main/cloud/images/answer'
import { TansyImageRequestError } from '@main/cloud/images/errors'
import { toDataUrl } from '@main/cloud/images/image-data'
import type { CloudImages } from '@main/cloud/images/service'
import { singleFlight } from '@main/cloud/session/single-flight'
import { isTaskStatus } from '@main/cloud/tasks/status'
import { logError } from '@main/support/log-error'
import { assetKindOf } from '@shared/assets/kinds'
import type { ImageRecoveryCounts } from '@shared/assets/requests'
import { abortable } from '@shared/async/waits'
import { REQUEST_CHANNELS } from '@shared/channels'
import { cloudScopeKey, cloudScopeOf } from '@shared/cloud/scope'
import { isMwMidjourneyImageModel } from '@shared/images/models'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, asText, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import { type AssetContext, nameOfPicture } from './context'
import { entityOf } from './image-lists'
import { holdsTaskImage } from './image-sets'
import type { ImageTasks } from './image-tasks'
import { parseStoredImageList, readEntityRow, readRemovedImages } from './rows'

/** `left`: a request still waits for the task, and may yet lose it. */
type Outcome = 'recovered' | 'skipped' | 'left' | 'failed'

interface Recovery extends AssetContext {
  cloud: CloudImages
  account: Pick<CloudClient, 'getDuskmerePublicSession'>
  tasks: Pick<ImageTasks, 'isFollowed'>
  signal: AbortSignal
}

async function fetchPictures({ cloud, signal }: Recovery, taskId: string, projectId: string, result: UnknownRecord) {
  let outputs = recoverableDesktopImageOutputs(result)
  // These models always make four. Should the other three be lost for good, one is better than none.
  if (outputs.length < 2 && isMwMidjourneyImageModel(asText(asRecord(result.providerTrace).model))) {
    const repair = cloud.repairRecoverableDesktopImageTask(taskId, projectId).catch(() => ({ outputs }))
    outputs = (await abortable(repair, signal)).outputs
  }
  if (outputs.length > 1) return { dataUrl: '', cloudImageOutputs: outputs }
  const { bytes, mimeType } = await cloud.downloadRecoverableDesktopImageTaskBytes(taskId, signal)
  return { dataUrl: toDataUrl(mimeType, bytes.toString('base64')) }
}

/** The cloud's own, and ours. */
const idsOf = ({ id, clientTaskId }: UnknownRecord) => trimmedList([id, clientTaskId])

const targetOf = (projectId: string, { targetType, targetId }: UnknownRecord) => ({
  kind: assetKindOf(asText(targetType)),
  projectId,
  entityId: trimmedText(targetId),
})

async function recoverTask(recovery: Recovery, projectId: string, task: UnknownRecord): Promise<Outcome> {
  const { cloud, tasks, lists, taskEvents } = recovery
  const taskId = trimmedText(task.id)
  const ids = idsOf(task)
  // In this order: a request enters its claim before it ends.
  if (ids.some(tasks.isFollowed) || isTaskStatus(task.status, 'running')) return 'left'
  const { ordered, claimed } = await cloud.loadLedger()
  if (!ids.some((id) => Object.hasOwn(ordered, id))) return 'skipped'
  if (!taskId || ids.some((id) => Object.hasOwn(claimed, id)) || isTaskStatus(task.status, 'failed')) return 'skipped'

  const target = targetOf(projectId, task)
  const entity = entityOf(target)
  const known = await lists.runQueued(entity, (db) => {
    const row = readEntityRow(db, entity)
    return row && [...parseStoredImageList(row[target.kind.column]), ...readRemovedImages(db, projectId)]
  })
  if (!known) return 'skipped'

  const sentId = trimmedText(task.clientTaskId)
  const claim = { taskId, sentId, projectId, targetType: entity.entityType, targetId: entity.entityId }
  if (holdsTaskImage(known, taskId)) {
    await cloud.markRecoverableDesktopImageTaskClaimed(claim)
    return 'skipped'
  }
  const pictures = await fetchPictures(recovery, taskId, projectId, asRecord(task.result))
  const { images, addedImages } = await lists.saveImage({ ...target, taskId, ...pictures })
  taskEvents.tell(target, { taskId, status: 'success', images, addedImages })
  // The picture is in: without its claim the next pass finds it in the list.
  await cloud
    .markRecoverableDesktopImageTaskClaimed({ ...claim, outputCount: pictures.cloudImageOutputs?.length })
    .catch((error) => logError('[image-recovery] failed to mark recovered image claimed:', error))
  return 'recovered'
}

/** What was ordered before this start, and is still being drawn or never will be, stands next to the button that ordered it. */
async function tellOfOpenOrders(recovery: Recovery, projectId: string, counts: ImageRecoveryCounts): Promise<void> {
  const { cloud, tasks, taskEvents } = recovery
  const { open, ordered, claimed } = await cloud.loadLedger()
  const left = open.filter(
    ({ sentId }) => ordered[sentId] === projectId && !claimed[sentId]?.suppressed && !tasks.isFollowed(sentId),
  )
  const known = left.length > 0 ? await cloud.listRecoverableDesktopImageTasks(projectId) : []
  for (const { sentId } of left) {
    const task = known.find(({ clientTaskId }) => clientTaskId === sentId) ?? {}
    const taskId = trimmedText(task.id)
    const hasFailed = isTaskStatus(task.status, 'failed')
    if (!hasFailed && !isTaskStatus(task.status, 'running')) continue
    const target = targetOf(projectId, task)
    taskEvents.tell(target, { taskId, status: 'started' })
    if (hasFailed) {
      const reason = trimmedText(asRecord(task.error).message).replace(/。$/, '') || '云端没有说明原因'
      const error = `${await nameOfPicture(recovery, target)}没有生成出来：${reason}。`
      await cloud.settleImageOrder(sentId)
      taskEvents.tell(target, { taskId, status: 'error', error })
      recovery.tellLostOrder(error)
    } else counts.isUnderWay = true
  }
}

async function recoverProject(recovery: Recovery, projectId: string, counts: ImageRecoveryCounts): Promise<void> {
  const { cloud, account, signal } = recovery
  const session = await account.getDuskmerePublicSession()
  if (!session) throw duskmereLoginRequiredError('unknown')
  const scope = cloudScopeOf(session)
  // First, since what is seen below counts as settled.
  await abortable(tellOfOpenOrders(recovery, projectId, counts), signal)
  const list = [cloudScopeKey(session), projectId].join('\0')
  let cursor = (await cloud.loadLedger()).scanCursors[list] ?? ''
  /** The stored cursor never passes a task that must be looked at again. */
  let isSettled = true
  for (const seen = new Set<string>(); !seen.has(cursor); ) {
    seen.add(cursor)
    const page = await abortable(cloud.listNewRecoverableDesktopImageTasks(projectId, cursor, scope), signal)
    for (const task of page.tasks) {
      const outcome = await recoverTask(recovery, projectId, task).catch((error): Outcome => {
        signal.throwIfAborted()
        logError(`[image-recovery] task ${asText(task.id)} not recovered:`, error)
        return 'failed'
      })
      counts.scanned++
      counts[outcome === 'left' ? 'skipped' : outcome]++
      const { claimed } = await cloud.loadLedger()
      if (outcome === 'left' || outcome === 'failed') isSettled = false
      // One that was stopped stays open for whoever orders the same again: it is paid for.
      else if (!claimed[asText(task.clientTaskId)]?.suppressed) await cloud.settleImageOrder(...idsOf(task))
    }
    if (isSettled && page.nextCursor !== cursor) {
      await cloud.setRecoverableDesktopImageScanCursor(list, page.nextCursor)
    }
    cursor = page.nextCursor
  }
}

async function recoverWorkspaceImageTasks(recovery: Recovery): Promise<ImageRecoveryCounts> {
  const { workspace } = recovery
  const counts: ImageRecoveryCounts = { scanned: 0, recovered: 0, skipped: 0, failed: 0 }
  const db = await workspace.ensureWorkspaceDb()
  // A project without characters, scenes or props has nobody to give a picture to.
  const projects = db.prepare<[], string>(
    'SELECT project_id FROM characters UNION SELECT project_id FROM scene_locations UNION SELECT project_id FROM prop_items',
  )
  try {
    for (const projectId of projects.pluck().all()) {
      await recoverProject(recovery, projectId, counts).catch((error) => {
        // The cloud may refuse one project; without a login or a connection the others would fail alike.
        if (!(error instanceof TansyImageRequestError)) throw error
        logError(`[image-recovery] tasks of ${projectId} not listed:`, error)
        counts.failed++
      })
    }
    return counts
  } finally {
    if (counts.recovered > 0) await workspace.announceLatestSnapshot()
  }
}

export function registerTaskRecovery(
  context: AssetContext,
  { cloud, account, tasks }: Pick<Recovery, 'cloud' | 'account' | 'tasks'>,
): void {
  const { channels, withCancellableAiTask } = context

  const recover = singleFlight(() =>
    withCancellableAiTask(undefined, async (signal) => {
      try {
        return {
          success: true as const,
          ...(await recoverWorkspaceImageTasks({ ...context, cloud, account, tasks, signal })),
        }
      } catch (cause) {
        const error = getErrorMessage(cause, REQUEST_CHANNELS.recoverWorkspaceImageTasks.fallback)
        return { success: false as const, scanned: 0, recovered: 0, skipped: 0, failed: 1, error }
      }
    }),
  )
  channels.handle('recoverWorkspaceImageTasks', () => recover())

  channels.handle('listCloudMediaHistory', async (request) => {
    const projectId = trimmedText(asRecord(request).projectId)
    try {
      if (!projectId) throw new Error('缺少项目 ID')
      return { success: true, items: await cloud.listDesktopCloudMediaHistory(projectId) }
    } catch (cause) {
      return {
        success: false,
        items: [],
        error: getErrorMessage(cause, REQUEST_CHANNELS.listCloudMediaHistory.fallback),
      }
    }
  })
}
