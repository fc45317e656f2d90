import { withPlainLines } from '@shared/text/outside-text'
import type { MessageApi } from 'naive-ui'

const INSERTED = ['insertFromPaste', 'insertFromDrop']

/** A field with a limit takes as much of a text as it has room for, and nobody would see that the end is missing. */
export function tellCutPastes(message: Pick<MessageApi, 'warning'>): void {
  // On the window, so that the field still stands as it was: `create-app.ts` may paste by itself.
  window.addEventListener(
    'beforeinput',
    ({ target, data, inputType }) => {
      if (!data || !INSERTED.includes(inputType)) return
      if (!(target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement) || target.maxLength < 0) return
      const { value, selectionStart, selectionEnd, maxLength } = target
      const kept = value.length - ((selectionEnd ?? 0) - (selectionStart ?? 0))
      const excess = kept + withPlainLines(data).length - maxLength
      if (excess > 0) message.warning(`这里最多 ${maxLength} 字，粘贴的内容少了最后 ${excess} 字`)
    },
    true,
  )
}
