import { useConfirm } from './confirm'
import { describeUnsaved } from './unsaved'

/** Answers whether the author may leave a page that takes its forms along. */
export function useLeaveQuestion(): () => Promise<boolean> {
  const ask = useConfirm()
  let answer: Promise<boolean> | undefined

  async function mayLeave(): Promise<boolean> {
    const content = describeUnsaved('page')
    if (!content) return true
    return ask({
      title: '离开这一页？',
      content,
      positiveText: '离开',
      negativeText: '留下',
      danger: true,
      // What the author would not have waited for may have arrived.
      holds: () => describeUnsaved('page') !== undefined,
    })
  }

  // The key may be pressed again while the question is shown.
  return () => (answer ??= mayLeave().finally(() => (answer = undefined)))
}
