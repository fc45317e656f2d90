import type { Envelope } from '@shared/channels'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { onScopeDispose, reactive } from 'vue'

export function accepted<Answer extends Envelope>(answer: Answer, fallback: string): Extract<Answer, { success: true }>
export function accepted(answer: Envelope, fallback: string): Envelope {
  if (!answer.success) throw new Error(answer.error || fallback)
  return answer
}

/** Runs its work once at a time, and tells of a failure. */
export function useAction(work: () => Promise<unknown>) {
  const message = useMessage()
  const action = reactive({
    isBusy: false,
    async run(): Promise<void> {
      if (action.isBusy) return
      action.isBusy = true
      await work().catch((error) => message.error(errorMessage(error)))
      action.isBusy = false
    },
  })
  return action
}

export function useRepeating(intervalMs: number) {
  let timer: ReturnType<typeof setInterval> | undefined
  function stop(): void {
    clearInterval(timer)
    timer = undefined
  }
  onScopeDispose(stop)
  return { stop, startUnlessRunning: (tick: () => unknown) => void (timer ??= setInterval(tick, intervalMs)) }
}
