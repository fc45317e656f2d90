import { hasDesktopBridge } from '@renderer/platform/api'
import { isServedHere, STUDIO_STOPPED } from '@renderer/platform/own-machine'
import { useMessage } from 'naive-ui'
import { onScopeDispose } from 'vue'

const OUTDATED = '这一步没能打开：网页版可能已更新。刷新页面后再试，已写的内容不会丢。'
/** Whoever refreshes now is left without a page. */
const unreachable = () =>
  `这一步没能打开：${isServedHere() ? STUDIO_STOPPED : '网络连接已中断'}。恢复后重新进入即可，先不要刷新页面。`

const isReachable = () =>
  fetch('/', { method: 'HEAD', credentials: 'omit' }).then(
    () => true,
    () => false,
  )

/** A tab can outlive the build that it came from. Whatever it has not loaded yet is gone then. */
export function useOutdatedPage(): void {
  if (hasDesktopBridge()) return
  const message = useMessage()
  let isTold = false

  async function tell(): Promise<void> {
    if (isTold) return
    isTold = true
    const isOutdated = await isReachable()
    message.warning(isOutdated ? OUTDATED : unreachable(), {
      duration: isOutdated ? 0 : 6000,
      closable: true,
      onAfterLeave: () => {
        isTold = false
      },
    })
  }

  window.addEventListener('vite:preloadError', tell)
  onScopeDispose(() => window.removeEventListener('vite:preloadError', tell))
}
