import { whenAuthorIsThere } from '@renderer/platform/presence'
import type { useMessage } from 'naive-ui'

type Messages = Pick<ReturnType<typeof useMessage>, 'error' | 'warning'>
type Message = ReturnType<Messages['error']>

const LEAST_MS = 3000
const MS_PER_CHARACTER = 150
const LOOK_AGAIN_MS = 1000

const isHeld = () => document.querySelector('#messages .n-message:hover') !== null

function endWhenRead(message: Message, ms: number): void {
  setTimeout(() => (isHeld() ? endWhenRead(message, LOOK_AGAIN_MS) : message.destroy()), ms)
}

/**
 * Errors and warnings stay as long as their length needs. Long work ends while its author is away, so the time counts from
 * the next sign of him. A duration that a caller names is the least one; 0 leaves it to the caller.
 */
export function keepUntilRead(messages: Messages): void {
  for (const type of ['error', 'warning'] as const) {
    const show = messages[type]
    messages[type] = (content, options) => {
      const leastMs = options?.duration ?? LEAST_MS
      const message = show(content, { ...options, duration: 0 })
      const length = typeof content === 'string' ? content.length : 0
      if (leastMs > 0) whenAuthorIsThere(() => endWhenRead(message, Math.max(leastMs, length * MS_PER_CHARACTER)))
      return message
    }
  }
}
