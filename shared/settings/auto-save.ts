const MINUTE_MS = 60_000
const DEFAULT_MINUTES = 5

export const AUTO_SAVE_INTERVAL_OPTIONS = [1, 3, DEFAULT_MINUTES, 10].map((minutes) => ({
  value: `${minutes}m`,
  label: `${minutes} 分钟`,
  delayMs: minutes * MINUTE_MS,
}))

export function resolveAutoSaveDelayMs(interval: string): number {
  return AUTO_SAVE_INTERVAL_OPTIONS.find(({ value }) => value === interval)?.delayMs ?? DEFAULT_MINUTES * MINUTE_MS
}
