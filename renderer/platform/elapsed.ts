import { type Ref, ref, watch } from 'vue'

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
