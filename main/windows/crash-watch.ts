import type { AppWindow, Dialogs } from '@desktop/types'
import type { RecordCrashEvent } from '@main/app/crash-log'

const CRASH_MEMORY_MS = 60_000
const TOLERATED_CRASHES = 2
const RELOAD = 0

/** Answers the function that watches a main window. Crashes are counted across windows. */
export function createCrashWatch(dialogs: Pick<Dialogs, 'message'>, record: RecordCrashEvent) {
  let crashTimes: number[] = []

  async function offerReload(window: AppWindow) {
    const now = Date.now()
    crashTimes = [...crashTimes.filter((time) => now - time <= CRASH_MEMORY_MS), now]
    if (crashTimes.length > TOLERATED_CRASHES) {
      const message = '窗口在短时间内多次崩溃。请导出诊断信息并重新启动应用。'
      await dialogs.message({ type: 'error', title: '窗口多次崩溃', message, buttons: ['知道了'] })
      return
    }
    const button = await dialogs.message({
      type: 'warning',
      title: '窗口已停止响应',
      message: '主窗口进程意外退出。可以重新加载窗口，未保存的内容可能丢失。',
      buttons: ['重新加载窗口', '稍后'],
    })
    if (button === RELOAD && !window.isClosed()) await window.reload()
  }

  return (window: AppWindow): void => {
    const windowKind = 'main'
    window.on('unresponsive', () => record({ event: 'window-unresponsive', windowKind }))
    window.on('responsive', () => record({ event: 'window-responsive', windowKind }))
    window.on('crashed', ({ reason, exitCode }) => {
      record({ event: 'render-process-gone', windowKind, reason, exitCode })
      if (reason !== 'clean-exit' && !window.isClosed()) offerReload(window).catch(() => {})
    })
  }
}
