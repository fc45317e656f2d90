import { useDialog } from 'naive-ui'

export interface Question {
  title: string
  content: string
  positiveText: string
  negativeText?: string
  /** For what cannot be taken back; its button is the only red fill. */
  danger?: boolean
  closable?: boolean
  autoFocus?: boolean
  /** Runs on yes, while the question stays open and busy. False keeps it open for another choice. */
  perform?: () => Promise<boolean>
}

/** A modal question in which only the positive button means yes. */
export function useConfirm(): (question: Question) => Promise<boolean> {
  const dialog = useDialog()
  return ({ danger, perform, negativeText = '取消', ...texts }) =>
    new Promise((resolve) => {
      function decline(): boolean {
        if (question.loading) return false
        resolve(false)
        return true
      }

      function setBusy(busy: boolean): void {
        Object.assign(question, { loading: busy, closeOnEsc: !busy, maskClosable: !busy })
      }

      async function accept(): Promise<boolean> {
        setBusy(true)
        const done = await (perform?.() ?? Promise.resolve(true)).finally(() => setBusy(false))
        if (done) resolve(true)
        return done
      }

      const question = dialog.create({
        ...texts,
        negativeText,
        showIcon: false,
        transformOrigin: 'center',
        contentStyle: { whiteSpace: 'pre-line' },
        positiveButtonProps: { type: danger ? 'error' : 'primary', size: 'medium' },
        negativeButtonProps: { size: 'medium', ghost: false },
        onPositiveClick: accept,
        onNegativeClick: decline,
        onClose: decline,
        onEsc: decline,
        onMaskClick: decline,
      })
    })
}
