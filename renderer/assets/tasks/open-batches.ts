import type { AppStore } from '@renderer/store'
import { ASSET_KIND_LIST } from '@shared/assets/kinds'
import { batchTaskKeyPrefix } from '@shared/assets/task-keys'

const prefixes = ASSET_KIND_LIST.map(batchTaskKeyPrefix)

/** What nobody orders any more once the page is gone, in a sentence. What is ordered already comes with the next start. */
export function describeOpenBatches({ runningAiTasks }: Pick<AppStore, 'runningAiTasks'>): string | undefined {
  const batches = runningAiTasks.filter(({ key }) => prefixes.some((prefix) => key.startsWith(prefix)))
  const rests = batches.map(({ label, progress }) => {
    const { completed, total } = progress ?? { completed: 0, total: 0 }
    return `“${label}”还有 ${total - completed} 项没有完成`
  })
  return rests.length > 0 ? `${rests.join('，')}，关闭后剩下的不再生成。` : undefined
}
