// The canvas of the browser edition, a page of its own in another tab.
import { getPlatformBridgeOrNull } from '@renderer/platform/api'
import { withTimeLimit } from '@shared/async/waits'
import { cloudCanvasAddress } from '@shared/canvas/address'
import type { CanvasStoryboardRequest } from '@shared/canvas/requests'
import type { CanvasChapterScope } from '@shared/canvas/scope-storage'
import { CANVAS_CHANNEL_NAME, queueCanvasStoryboardImport } from '@shared/canvas/storyboard-handoff'
import { isOneOf } from '@shared/values'

const IMPORT_TIMEOUT_MS = 3000
/** The backend did not answer, or has no such route. */
const NOT_SERVED = [0, 404]

/** Call it before the first wait of a click: later the browser would refuse. */
export function reserveWebCanvasTab(): Window | null {
  const tab = window.open('', '_blank')
  if (tab) tab.opener = null
  return tab
}

export function openWebCanvas(reserved: Window | null, { projectId, chapterId }: CanvasChapterScope): void {
  const tab = reserved && !reserved.closed ? reserved : reserveWebCanvasTab()
  if (!tab) throw new Error('无法打开云画布，请允许本站打开新标签页')
  tab.location.replace(new URL(cloudCanvasAddress({ projectId, chapterId }), location.href))
}

async function storeStoryboard(request: CanvasStoryboardRequest) {
  const message = { type: 'inject-storyboard' as const, ...request }
  const asked = getPlatformBridgeOrNull()?.importCanvasStoryboard?.(request)
  const answer =
    asked && (await withTimeLimit(asked, IMPORT_TIMEOUT_MS, () => new Error('timeout')).catch(() => undefined))
  if (answer?.success) return { ...message, persisted: true }
  if (answer && !isOneOf(answer.status, NOT_SERVED)) throw new Error(answer.error || '云画布分镜导入失败')
  return queueCanvasStoryboardImport(localStorage, message)
}

/** Leaves a storyboard with the backend, else in the page's storage, and tells the canvas of it. */
export async function sendToWebCanvas(reserved: Window | null, request: CanvasStoryboardRequest): Promise<void> {
  const announcement = await storeStoryboard(request)
  openWebCanvas(reserved, request)
  if (typeof BroadcastChannel === 'undefined') return
  const channel = new BroadcastChannel(CANVAS_CHANNEL_NAME)
  channel.postMessage(announcement)
  channel.close()
}
