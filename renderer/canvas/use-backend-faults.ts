import { whileShown } from '@renderer/design/while-shown'
import { platformApi } from '@renderer/platform/api'
import { asRecord, trimmedText } from '@shared/values'
import { type MessageReactive, useMessage } from 'naive-ui'

/** Tells the author of a canvas that has failed, for as long as the page is shown. */
export function useCanvasBackendFaults(): void {
  const message = useMessage()
  let shown: MessageReactive | undefined

  function report(event: unknown): void {
    const { type, state, message: reason } = asRecord(event)
    if (state !== 'error' && type !== 'backend-exit') return
    // The end of a running backend is told by a change of state first, and that says more.
    if (shown && type === 'backend-exit') return
    const content = `砚舟画布 后端异常：${trimmedText(reason) || '请重试或检查组件状态'}`
    if (shown) shown.content = content
    else shown = message.error(content, { duration: 0, closable: true, onLeave: () => (shown = undefined) })
  }

  whileShown((signal) => {
    const stop = platformApi.onVqCanvasEvent?.(report)
    if (stop) signal.addEventListener('abort', stop)
  })
}
