export const DOUBLE_TAP_MS = 320

/** Tells of each tap whether it completes a pair. A third tap begins a new one. */
export function createDoubleTap(): (nodeId: string, time: number) => boolean {
  let last: { nodeId: string; time: number } | undefined
  return (nodeId, time) => {
    const completes = last?.nodeId === nodeId && time - last.time < DOUBLE_TAP_MS
    last = completes ? undefined : { nodeId, time }
    return completes
  }
}
