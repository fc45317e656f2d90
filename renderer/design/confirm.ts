import { useDialog } from 'naive-ui'

export interface Question {
  title: string
  content: string
  positiveText: string
  negativeText?: string
  /** For what cannot be taken back; its button is the only red fill. */
  danger?: boolean
}

/** A modal question in which only the positive button means yes. */
export function useConfirm(): (question: Question) => Promise<boolean> {
  const dialog = useDialog()
  return ({ danger, negativeText = '取消', ...texts }) =>
    new Promise((resolve) => {
      const decline = () => resolve(false)
      dialog.create({
        ...texts,
        negativeText,
        showIcon: false,
        transformOrigin: 'center',
        contentStyle: { whiteSpace: 'pre-line' },
        positiveButtonProps: { type: danger ? 'error' : 'primary', size: 'medium' },
        negativeButtonProps: { size: 'medium', ghost: false },
        onPositiveClick: () => resolve(true),
        onNegativeClick: decline,
        onClose: decline,
        onEsc: decline,
        onMaskClick: decline,
      })
    })
}
