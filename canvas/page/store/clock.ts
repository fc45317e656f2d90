import { type ComputedRef, ref, watch } from 'vue'

/** The time in milliseconds, which moves on each second while somebody looks at it. */
export function createClock(isNeeded: ComputedRef<boolean>) {
  const now = ref(Date.now())
  let timer: ReturnType<typeof setInterval> | undefined
  const tick = () => (now.value = Date.now())
  watch(isNeeded, (needed) => {
    clearInterval(timer)
    tick()
    if (needed) timer = setInterval(tick, 1000)
  })
  return now
}

/** Minutes and seconds from a stored time until `now`. */
export function elapsedSince(startedAt: string, now: number): string {
  const seconds = Math.max(0, Math.floor((now - Date.parse(startedAt)) / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}
