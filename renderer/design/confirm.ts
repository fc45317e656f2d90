import { type DialogReactive, useDialog } from 'naive-ui'
import { type EffectScope, effectScope, h, onScopeDispose, ref, watch } from 'vue'
import { putAside, useTurn } from './unasked'
import { usePageShown } from './while-shown'

export interface Question {
  title: string
  content: string
  positiveText: string
  negativeText?: string
  /** For what cannot be taken back; its button is the only red fill. */
  danger?: boolean
  /** Somebody waits for the answer, whatever the author does: he can put it aside, but only a button says no. */
  unasked?: boolean
  /** The question is withdrawn as soon as its reason is gone. */
  holds?: () => boolean
  /** Does the work while the question is still shown; false keeps it open. */
  accept?: () => boolean | Promise<boolean>
  /** Makes the negative button a second way to say yes, with its own work. Then a close button says no. */
  acceptOther?: () => boolean | Promise<boolean>
}

export type Confirm = (question: Question) => Promise<boolean>

/**
 * The text takes the keyboard: a stray Enter then neither answers nor reaches the page behind. It also names the
 * dialog, which the kit leaves without a name.
 */
const questionText = (id: string, title: string, content: string) => () =>
  h(
    'p',
    {
      tabindex: 0,
      style: { outline: 'none', whiteSpace: 'pre-line' },
      onVnodeMounted({ el }) {
        const dialog = el?.closest('[role="dialog"]')
        dialog?.setAttribute('aria-label', title)
        dialog?.setAttribute('id', id)
      },
    },
    content,
  )

/**
 * A modal question that only its buttons answer. One that comes up while the page is hidden waits until it is shown. It is
 * withdrawn when its page is left, or comes again with the page when the author did not ask for it.
 */
export function useConfirm(): Confirm {
  const dialog = useDialog()
  const isPageShown = usePageShown()
  const questions = new Set<EffectScope>()
  onScopeDispose(() => {
    for (const question of questions) question.stop()
  })

  return ({ title, content, positiveText, negativeText = '取消', danger, unasked, holds, accept, acceptOther }) =>
    new Promise<boolean>((resolve) => {
      const question = effectScope(true)
      const isWorking = ref(false)
      let shown: DialogReactive | undefined

      function settle(answer: boolean): void {
        resolve(answer)
        question.stop()
        questions.delete(question)
      }

      /** Work that has begun cannot be declined any more. */
      function decline(): boolean {
        if (!isWorking.value) settle(false)
        return !isWorking.value
      }

      function setWorking(loading: boolean): void {
        isWorking.value = loading
        if (shown) Object.assign(shown, { loading, closeOnEsc: !loading })
      }

      async function agree(work = accept): Promise<boolean> {
        if (isWorking.value) return false
        setWorking(true)
        let accepted = false
        try {
          accepted = (await work?.()) ?? true
          return accepted
        } finally {
          setWorking(false)
          if (accepted) settle(true)
        }
      }

      question.run(() => {
        const turn = useTurn(
          () => title,
          () => isPageShown.value || isWorking.value,
          unasked,
        )
        function putOff(): void {
          // Beside a text, what comes here belongs to its input method.
          if (turn.isBeside || isWorking.value) return
          if (turn.isUnasked) putAside(turn)
          else decline()
        }
        const open = () =>
          dialog.create({
            title,
            content: questionText(turn.id, title, content),
            positiveText,
            negativeText,
            showIcon: false,
            closable: Boolean(acceptOther),
            autoFocus: !turn.isBeside,
            maskClosable: false,
            transformOrigin: 'center',
            positiveButtonProps: { type: danger ? 'error' : 'primary', size: 'medium' },
            negativeButtonProps: { size: 'medium', ghost: false },
            onPositiveClick: () => agree(),
            onNegativeClick: acceptOther ? () => agree(acceptOther) : decline,
            onClose: decline,
            onEsc: putOff,
          })
        watch(
          () => turn.isShown,
          (isShown) => {
            if (isShown) shown = open()
            else if (shown) {
              shown.destroy()
              if (!turn.isUnasked) decline()
            }
          },
          { immediate: true, flush: 'sync' },
        )
        watch(
          () => holds?.() === false,
          (isGone) => isGone && decline(),
        )
        onScopeDispose(() => {
          if (isWorking.value) return
          resolve(false)
          shown?.destroy()
        })
      })
      questions.add(question)
    })
}

/** Which button has answered a question that leaves two ways open, or nothing when the author wants neither. */
export async function choose(
  confirm: Confirm,
  question: Question & { negativeText: string },
): Promise<'positive' | 'negative' | undefined> {
  let answer: 'positive' | 'negative' = 'positive'
  function acceptOther(): boolean {
    answer = 'negative'
    return true
  }
  return (await confirm({ ...question, acceptOther })) ? answer : undefined
}
