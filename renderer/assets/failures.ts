import { listed } from '@shared/text/listed'
import { groupBy } from '@shared/values'

export interface Failure {
  name: string
  error: string
}

/** Which of many have failed: the author has to find each of them again. What is wrong with most of them comes first. */
export function failuresByReason(failures: readonly Failure[]) {
  const groups = [...groupBy(failures, ({ error }) => error)].map(([reason, alike]) => {
    const names = alike.map(({ name }) => name)
    return { reason, count: alike.length, names: listed(names, '个', 30) }
  })
  return groups.sort((a, b) => b.count - a.count)
}

/** How many things have ended, and what is wrong with the others. A notice may show no more than its beginning. */
export function withFailures(outcome: string, failures: readonly Failure[] = []): string {
  const lines = failuresByReason(failures).map(({ names, reason, count }) =>
    count > 1 ? `${reason}\n${names}` : `${names}：${reason}`,
  )
  return [outcome, lines.join('\n')].filter(Boolean).join('。')
}
