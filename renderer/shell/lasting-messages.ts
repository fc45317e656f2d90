import { whenAuthorIsThere } from '@renderer/platform/presence'
import type { useMessage } from 'naive-ui'
import { h } from 'vue'

type Messages = Pick<ReturnType<typeof useMessage>, 'error' | 'success' | 'warning'>
type Message = ReturnType<Messages['error']>
type Content = Parameters<Messages['error']>[0]

const LEAST_MS = 3000
const MS_PER_CHARACTER = 150
/** What takes longer can be closed. Good news then has one line until it is looked at, and covers no tools (`App.vue`). */
const LONG_MS = 8000
const LOOK_AGAIN_MS = 1000

const isHeld = () => document.querySelector('#messages .n-message:hover') !== null

/** What went wrong is told whole at once. */
const toldWhole = (content: Content) => () =>
  h('span', { class: 'told-whole' }, [typeof content === 'function' ? content() : content])

function endWhenRead(message: Message, ms: number): void {
  setTimeout(() => (isHeld() ? endWhenRead(message, LOOK_AGAIN_MS) : message.destroy()), ms)
}

/**
 * What went wrong or well stays as long as its length needs. Long work ends while its author is away, so the time counts from
 * the next sign of him. A duration that a caller names is the least one; 0 leaves it to the caller. What is told again
 * takes the place of the first.
 */
export function keepUntilRead(messages: Messages): void {
  const shown = new Map<unknown, Message>()
  for (const type of ['error', 'success', 'warning'] as const) {
    const show = messages[type]
    messages[type] = (content, options) => {
      const leastMs = options?.duration ?? LEAST_MS
      if (!isHeld()) shown.get(content)?.destroy()
      const onLeave = () => {
        if (shown.get(content) === message) shown.delete(content)
        options?.onLeave?.()
      }
      const length = typeof content === 'string' ? content.length : 0
      const ms = Math.max(leastMs, length * MS_PER_CHARACTER)
      const isTrouble = type !== 'success'
      const closable = ms > LONG_MS && !(isTrouble && leastMs === 0)
      const text = isTrouble && closable ? toldWhole(content) : content
      const message: Message = show(text, { closable, ...options, duration: 0, onLeave })
      shown.set(content, message)
      if (leastMs > 0) whenAuthorIsThere(() => endWhenRead(message, ms))
      return message
    }
  }
}
