import { useAppStore } from '@renderer/store'

const STALL_NOTICE_MS = 90_000

/** What the dock says of a run. While the cloud is quiet for long it says that, and that the author can stop it. */
export function createDockText(taskKey: string) {
  const store = useAppStore()
  let description = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  function watch(): void {
    clearTimeout(timer)
    const seconds = STALL_NOTICE_MS / 1000
    const notice = `云端暂未返回新的正文或状态，已等待超过 ${seconds} 秒；可以终止请求。`
    timer = setTimeout(() => store.updateAiTaskDescription(taskKey, notice), STALL_NOTICE_MS)
  }

  return {
    watch,
    describe(text: string): void {
      description = text
      store.updateAiTaskDescription(taskKey, text)
    },
    noteProgress(): void {
      store.updateAiTaskDescription(taskKey, description)
      watch()
    },
    stop: () => clearTimeout(timer),
  }
}
