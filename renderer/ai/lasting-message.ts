import { whenAuthorIsThere } from '@renderer/platform/presence'
import type { MessageOptions, MessageReactive } from 'naive-ui'

const READING_MS = 6000

/** Long work ends while its author is away. What nothing else tells of afterwards is shown until it can have been read. */
export function showUntilRead(show: (lasting: MessageOptions) => MessageReactive): void {
  const message = show({ duration: 0, closable: true })
  whenAuthorIsThere(() => setTimeout(message.destroy, READING_MS))
}
