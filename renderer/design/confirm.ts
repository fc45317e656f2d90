import { useDialog } from 'naive-ui'

export interface Question {
  title: string
  content: string
  positiveText: string
  negativeText?: string
  /** For what cannot be taken back; its button is the only red fill. */
  danger?: boolean
  /** Does the work while the question is still shown; false keeps it open. No button has the focus at first. */
  accept?: () => boolean | Promise<boolean>
}

/** A modal question in which only the positive button means yes. */
export function useConfirm(): (question: Question) => Promise<boolean> {
  const dialog = useDialog()
  return ({ danger, accept, negativeText = '取消', ...texts }) =>
    new Promise((resolve) => {
      const decline = () => resolve(false)
      async function agree(): Promise<boolean> {
        if (shown.loading) return false
        shown.loading = true
        try {
          const accepted = (await accept?.()) ?? true
          if (accepted) resolve(true)
          return accepted
        } finally {
          shown.loading = false
        }
      }
      const shown = dialog.create({
        ...texts,
        negativeText,
        showIcon: false,
        transformOrigin: 'center',
        contentStyle: { whiteSpace: 'pre-line' },
        positiveButtonProps: { type: danger ? 'error' : 'primary', size: 'medium' },
        negativeButtonProps: { size: 'medium', ghost: false },
        closable: !accept,
        autoFocus: !accept,
        onPositiveClick: agree,
        onNegativeClick: decline,
        onClose: decline,
        onEsc: decline,
        onMaskClick: decline,
      })
    })
}
