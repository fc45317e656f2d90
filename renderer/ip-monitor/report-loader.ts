import type { IpReport, IpReportQuery } from '@shared/ip-monitor/report'
import { errorMessage } from '@shared/values'
import { ref, shallowRef } from 'vue'

/** Asks for reports one at a time. What is wished for meanwhile becomes one more question, the newest. */
export function createReportLoader(ask: (query: IpReportQuery) => Promise<IpReport>, current: () => IpReportQuery) {
  const report = shallowRef<IpReport>()
  const failure = ref('')
  const isLoading = ref(false)
  let waiting: IpReportQuery | undefined
  let lastKey = ''
  let running: Promise<void> | undefined
  let isDisposed = false

  async function answerAll(): Promise<void> {
    // Wishes of the same turn become one question.
    await Promise.resolve()
    while (waiting && !isDisposed) {
      const query = waiting
      waiting = undefined
      const outcome = await ask(query).then(
        (answer) => () => {
          report.value = answer
          failure.value = ''
        },
        (error: unknown) => () => {
          failure.value = errorMessage(error)
        },
      )
      if (!waiting && !isDisposed) outcome()
    }
    running = undefined
    isLoading.value = false
  }

  return {
    report,
    failure,
    isLoading,
    /** Resolves when nothing is left to ask. The same question is asked again only when it is forced. */
    load(isForced = false): Promise<void> {
      const query = { ...current() }
      const key = JSON.stringify(query)
      if (running && key === lastKey && !isForced) return running
      lastKey = key
      waiting = query
      isLoading.value = true
      running ??= answerAll()
      return running
    },
    dispose(): void {
      isDisposed = true
    },
  }
}
