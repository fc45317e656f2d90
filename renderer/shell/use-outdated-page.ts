import { hasDesktopBridge } from '@renderer/platform/api'
import { useMessage } from 'naive-ui'
import { onScopeDispose } from 'vue'

/** A tab can outlive the build that it came from. Whatever it has not loaded yet is gone then. */
export function useOutdatedPage(): void {
  if (hasDesktopBridge()) return
  const message = useMessage()
  let isTold = false

  function tell(): void {
    if (isTold) return
    isTold = true
    const onClose = () => {
      isTold = false
    }
    message.warning('这一步没能打开：网页版可能已更新。刷新页面后再试，已写的内容不会丢。', {
      duration: 0,
      closable: true,
      onClose,
    })
  }

  window.addEventListener('vite:preloadError', tell)
  onScopeDispose(() => window.removeEventListener('vite:preloadError', tell))
}
