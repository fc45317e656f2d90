import { OPENING_KEY, openSigned, signedTurns, type Turn } from '@renderer/design/unasked'
import { type MessageReactive, useMessage } from 'naive-ui'
import { h, watch } from 'vue'

/** Dialogs and questions that wait for an author who writes on, among the notices in the strip at the top. */
export function useWaitingSigns(): void {
  const message = useMessage()
  const signs = new Map<Turn, MessageReactive>()

  const signOf = (turn: Turn) => () =>
    h(
      'button',
      {
        type: 'button',
        class: 'waiting-sign',
        title: `打开（${OPENING_KEY}）`,
        'aria-keyshortcuts': OPENING_KEY,
        // The keyboard goes back to the author's text afterwards.
        onMousedown: (event: MouseEvent) => event.preventDefault(),
        onClick: () => openSigned(turn),
      },
      `“${turn.title}”等你查看`,
    )

  watch(signedTurns, (turns) => {
    for (const [turn, sign] of signs) {
      if (turns.includes(turn)) continue
      sign.destroy()
      signs.delete(turn)
    }
    for (const turn of turns) if (!signs.has(turn)) signs.set(turn, message.create(signOf(turn), { duration: 0 }))
  })
}
