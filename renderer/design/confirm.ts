import { useDialog } from 'naive-ui'
import { h, onDeactivated, onScopeDispose, watch } from 'vue'
import { usePageShown } from './while-shown'

export interface Question {
  title: string
  content: string
  positiveText: string
  negativeText?: string
  /** For what cannot be taken back; its button is the only red fill. */
  danger?: boolean
  /** Does the work while the question is still shown; false keeps it open. */
  accept?: () => boolean | Promise<boolean>
  /** Makes the negative button a second way to say yes, with its own work. Then a close button says no. */
  acceptOther?: () => boolean | Promise<boolean>
}

/**
 * The text takes the keyboard: a stray Enter then neither answers nor reaches the page behind. It also names the
 * dialog, which the kit leaves without a name.
 */
const questionText = (title: string, content: string) => () =>
  h(
    'p',
    {
      tabindex: 0,
      style: { outline: 'none', whiteSpace: 'pre-line' },
      onVnodeMounted: ({ el }) => el?.closest('[role="dialog"]')?.setAttribute('aria-label', title),
    },
    content,
  )

/**
 * A modal question in which only the buttons that do something mean yes. It is withdrawn when its page is left, and one
 * that comes up while the page is hidden waits until it is shown.
 */
export function useConfirm(): (question: Question) => Promise<boolean> {
  const dialog = useDialog()
  const isPageShown = usePageShown()
  let withdraw: (() => void) | undefined
  onDeactivated(() => withdraw?.())
  onScopeDispose(() => withdraw?.())

  function ask({ title, content, positiveText, negativeText = '取消', danger, accept, acceptOther }: Question) {
    return new Promise<boolean>((resolve) => {
      /** Work that has begun cannot be declined any more. */
      function decline(): boolean {
        if (!shown.loading) resolve(false)
        return !shown.loading
      }

      const setWorking = (loading: boolean) =>
        Object.assign(shown, { loading, closeOnEsc: !loading, maskClosable: !loading })

      async function agree(work = accept): Promise<boolean> {
        if (shown.loading) return false
        setWorking(true)
        try {
          const accepted = (await work?.()) ?? true
          if (accepted) resolve(true)
          return accepted
        } finally {
          setWorking(false)
        }
      }

      const shown = dialog.create({
        title,
        content: questionText(title, content),
        positiveText,
        negativeText,
        showIcon: false,
        closable: Boolean(acceptOther),
        transformOrigin: 'center',
        positiveButtonProps: { type: danger ? 'error' : 'primary', size: 'medium' },
        negativeButtonProps: { size: 'medium', ghost: false },
        onPositiveClick: () => agree(),
        onNegativeClick: acceptOther ? () => agree(acceptOther) : decline,
        onClose: decline,
        onEsc: decline,
        onMaskClick: decline,
      })
      withdraw = () => decline() && shown.destroy()
    })
  }

  return async (question) => {
    if (!isPageShown.value) await new Promise((resolve) => watch(isPageShown, resolve, { once: true }))
    return ask(question)
  }
}
