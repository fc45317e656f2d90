import { hostEvent, request } from './define'

export const shellRequests = {
  setZoomFactor: request<number | string, { factor: number }>('plotvane:set-zoom-factor', 'No active window'),
  openExternalUrl: request<string>('plotvane:open-external-url', '无法打开链接'),
  reportRendererError: request<{
    kind: 'renderer-error' | 'renderer-unhandled-rejection'
    name: string
    code?: string
  }>('plotvane:report-renderer-error', '记录错误失败'),
  /** Unfinished work that pages keep in lists of their own, as text by the names of the lists. */
  readKeptLists: request<void, { lists: Record<string, string> }>('plotvane:read-kept-lists', '读取暂存内容失败'),
  writeKeptList: request<{ name: string; text: string }>('plotvane:write-kept-list', '暂存失败'),
  /** The page's answer to `onFlushRequest`: what it held has reached the host, or `error` says why not. */
  confirmFlush: request<{ requestId: string; error?: string }>('plotvane:flush-confirm', '保存失败'),
}

export const shellEvents = {
  /** The window is about to close: the page saves what it still holds and calls `confirmFlush`. */
  onFlushRequest: hostEvent<{ requestId: string }>('plotvane:flush-request-event'),
}
