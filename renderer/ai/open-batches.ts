import type { AppStore } from '@renderer/store'

/** What nobody orders any more once the page is gone, in a sentence. What is ordered already comes with the next start. */
export function describeOpenBatches({ runningAiTasks }: Pick<AppStore, 'runningAiTasks'>): string | undefined {
  const rests = runningAiTasks.flatMap(({ isBatch, cancelRequested, label, progress }) => {
    const left = progress && isBatch && !cancelRequested ? progress.total - progress.completed : 0
    return left > 0 ? `“${label}”还有 ${left} 项没有完成` : []
  })
  return rests.length > 0 ? `${rests.join('，')}，关闭后剩下的不再生成。` : undefined
}
