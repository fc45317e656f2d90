import type { AppStore } from '@renderer/store'

/** What nobody orders any more once the page is gone, in a sentence. What is ordered already comes with the next start. */
export function describeOpenBatches({ runningAiTasks }: Pick<AppStore, 'runningAiTasks'>): string | undefined {
  const rests = runningAiTasks
    .filter(({ isBatch, cancelRequested }) => isBatch && !cancelRequested)
    .map(({ label, progress }) => {
      const { completed, total } = progress ?? { completed: 0, total: 0 }
      return `“${label}”还有 ${total - completed} 项没有完成`
    })
  return rests.length > 0 ? `${rests.join('，')}，关闭后剩下的不再生成。` : undefined
}
