import type { AppWindow, Dialogs } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import { withTimeLimit } from '@shared/async/waits'
import { asRecord, asText, errorMessage, trimmedText, uniqueId } from '@shared/values'

export const PAGE_FLUSH_TIMEOUT_MS = 15_000

const CLOSE_ANYWAY = 1
const TOO_SLOW = '窗口没有及时完成保存。'

/** Has a page save what it still holds. Answers whether its window may close now. */
type FlushPage = (window: AppWindow) => Promise<boolean>

export function createPageFlush(
  channels: HostChannels,
  dialogs: Pick<Dialogs, 'message'>,
  flushHost: () => Promise<void>,
): FlushPage {
  const awaited = new Map<string, (problem: string) => void>()
  const running = new Map<AppWindow, Promise<boolean>>()

  channels.handle('confirmFlush', (request) => {
    const { requestId, error } = asRecord(request)
    awaited.get(asText(requestId))?.(trimmedText(error, 500))
    return { success: true }
  })

  /** Answers what went wrong, or the empty text. A page that is gone has nothing left to save. */
  function requestFlush(window: AppWindow): Promise<string> {
    if (window.isClosed() || window.isCrashed()) return Promise.resolve('')
    return new Promise((resolve) => {
      const requestId = uniqueId('flush')
      const timer = setTimeout(() => settle(TOO_SLOW), PAGE_FLUSH_TIMEOUT_MS)
      const subscriptions = [window.on('closed', () => settle('')), window.on('crashed', () => settle(''))]
      function settle(problem: string) {
        clearTimeout(timer)
        for (const unsubscribe of subscriptions) unsubscribe()
        awaited.delete(requestId)
        resolve(problem)
      }
      awaited.set(requestId, settle)
      channels.send(window.id, 'onFlushRequest', { requestId })
    })
  }

  /** What a page sent before it reloaded or crashed waits in the host, and the page of now knows nothing of it. */
  function writeWhatHostHolds(): Promise<string> {
    return withTimeLimit(flushHost(), PAGE_FLUSH_TIMEOUT_MS, () => new Error(TOO_SLOW)).then(
      () => '',
      (error) => errorMessage(error, '保存失败'),
    )
  }

  async function flush(window: AppWindow): Promise<boolean> {
    // Both mostly fail for the same reason.
    const problem = [...new Set([await requestFlush(window), await writeWhatHostHolds()])].join('')
    if (!problem) return true
    const button = await dialogs.message({
      type: 'warning',
      title: '现在关闭吗？',
      message: '没有保存或没有做完的内容会丢失。',
      // It may have ended by the time that this is read.
      detail: `按下关闭时：${problem}`,
      buttons: ['返回', '仍然关闭'],
      defaultId: 0,
      cancelId: 0,
    })
    return button === CLOSE_ANYWAY || window.isClosed()
  }

  // A second click on the close button joins the first.
  return (window) => {
    const flushing = running.get(window) ?? flush(window).finally(() => running.delete(window))
    running.set(window, flushing)
    return flushing
  }
}
