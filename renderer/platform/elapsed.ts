import { computed, type Ref, ref, watch } from 'vue'

export function formatElapsed(seconds: number): string {
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

/** The time, renewed every second while something runs. */
export function useClock(isRunning = () => true): Readonly<Ref<number>> {
  const now = ref(Date.now())
  const tick = () => (now.value = Date.now())
  watch(
    isRunning,
    (running, _before, onCleanup) => {
      tick()
      if (!running) return
      const ticker = setInterval(tick, 1000)
      onCleanup(() => clearInterval(ticker))
    },
    { immediate: true },
  )
  return now
}

/** How long something has been running. While nothing runs, `startedAt` is 0. */
export function useElapsed(startedAt: () => number) {
  const now = useClock(() => startedAt() > 0)
  return computed(() => formatElapsed(Math.max(0, Math.floor((now.value - startedAt()) / 1000))))
}
