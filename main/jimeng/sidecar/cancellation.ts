import { asRecord, errorMessage, scalarText } from '@shared/values'
import { jimengBrowserFetch } from './browser-route'
import { JimengError } from './error'
import { log, safeText, sendToHost } from './host'
import { jimengSettings } from './settings'
import type { JimengSidecarTask } from './task'

async function cancelVideoGeneration(historyId: string, sessionId: string): Promise<void> {
  const { baseUrl, videoAppId, videoDraftVersion, videoWebVersion } = jimengSettings()
  const url = new URL('/mweb/v1/aigc_draft/cancel_generate', baseUrl)
  url.search = new URLSearchParams({
    aid: String(videoAppId),
    device_platform: 'web',
    region: 'cn',
    da_version: videoDraftVersion,
    web_component_open_flag: '1',
    web_version: videoWebVersion,
  }).toString()
  const { ret, errmsg } = asRecord(await jimengBrowserFetch(sessionId, url.href, { history_id: historyId }))
  if (String(ret) === '0') return
  throw new JimengError('VIDEO_CANCEL_FAILED', scalarText(errmsg) || '即梦上游未确认取消视频任务')
}

/** Starts the cancellation at the service, once for a task, and returns at once. */
export function requestUpstreamVideoCancellation(task: JimengSidecarTask): void {
  const { submitId, type, sessionId, upstreamHistoryId } = task
  const historyId = upstreamHistoryId?.trim()
  if (type !== 'video' || !historyId || task.upstreamCancelPromise) return
  task.upstreamCancelPromise = cancelVideoGeneration(historyId, sessionId).then(
    () => {
      log(`即梦上游已确认取消 [${submitId}] history=${historyId}`)
      sendToHost({ type: 'task-event', submitId, status: 'cancelled', upstreamHistoryId, isRecalled: true })
    },
    (failure) => {
      const reason = safeText(errorMessage(failure), sessionId)
      log(`即梦上游取消失败 [${submitId}]: ${reason}`)
      const error = `本地已取消，但即梦上游取消未确认：${reason}`
      sendToHost({ type: 'task-event', submitId, status: 'cancelled', upstreamHistoryId, error })
    },
  )
}
