import { useConfirm } from './confirm'
import { describeUnsaved } from './unsaved'

/** Asks before what was typed is dropped. `content` says what that is. */
export function useLossQuestion(): (content: string) => Promise<boolean> {
  const confirm = useConfirm()
  return (content) =>
    confirm({ title: '放弃填写的内容？', content, positiveText: '放弃', negativeText: '继续填写', danger: true })
}

/** Answers whether the author may leave a page that takes its forms along. */
export function useLeaveQuestion(): () => Promise<boolean> {
  const ask = useLossQuestion()
  let answer: Promise<boolean> | undefined

  async function mayLeave(): Promise<boolean> {
    const unsaved = describeUnsaved('page')
    return !unsaved || ask(unsaved)
  }

  // The key may be pressed again while the question is shown.
  return () => (answer ??= mayLeave().finally(() => (answer = undefined)))
}
