import type { AppStore } from '@renderer/store'

/** What is paid for and will find its record gone, as a sentence for the question before a deletion, or ''. */
export function describeOpenOrders(
  { runningAiTasks }: AppStore,
  records: readonly { id: string; name: string }[],
): string {
  const isMade = ({ id }: { id: string }) => runningAiTasks.some(({ key }) => key.split(':').includes(id))
  const names = records.filter(isMade).map(({ name }) => `“${name}”`)
  return names.length > 0 ? `${names.join('、')}还有内容正在生成，删除后就收不到了，费用不退。` : ''
}
