import type { JimengLocalTask } from '@shared/jimeng/tasks'

const FIRST_PAUSE_MS = 30_000
const LONGEST_PAUSE_MS = 30 * 60_000

/**
 * Paid videos that cannot be had now: too long in the making, or unknown to the present SessionID. They are asked for
 * again, less and less often.
 */
export function createPostponedTasks(onDue: () => void) {
  const waiting = new Set<JimengLocalTask>()
  const times = new Map<JimengLocalTask, number>()

  return {
    has: (task: JimengLocalTask) => waiting.has(task),
    /** Also while it is looked at again. */
    knows: (task: JimengLocalTask) => times.has(task),
    add(task: JimengLocalTask): void {
      const earlier = times.get(task) ?? 0
      times.set(task, earlier + 1)
      waiting.add(task)
      const becomeDue = () => waiting.delete(task) && onDue()
      setTimeout(becomeDue, Math.min(FIRST_PAUSE_MS * 4 ** earlier, LONGEST_PAUSE_MS)).unref()
    },
    /** Another SessionID may know of them. */
    clear(): void {
      waiting.clear()
      times.clear()
    },
  }
}
