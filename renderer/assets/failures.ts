import { groupBy } from '@shared/values'
import type { MessageApi } from 'naive-ui'

export interface Failure {
  name: string
  error: string
}

const MOST_NAMED = 30

/** Which of many have failed, under what is wrong with them: the author has to find each of them again. */
export function failuresByReason(failures: readonly Failure[]): { names: string; reason: string }[] {
  return [...groupBy(failures, ({ error }) => error)].map(([reason, alike]) => {
    const names = alike.slice(0, MOST_NAMED).map(({ name }) => name)
    return { reason, names: names.join('、') + (alike.length > MOST_NAMED ? ` 等 ${alike.length} 个` : '') }
  })
}

/** It stays until it was read: many things take long, and may end while their author is away. */
export function tellFailures(
  message: Pick<MessageApi, 'warning'>,
  outcome: string,
  failures: readonly Failure[] = [],
): void {
  const lines = failuresByReason(failures).map(({ names, reason }) => `${names}：${reason}`)
  message.warning([outcome, lines.join('\n')].filter(Boolean).join('。'), { duration: 0, closable: true })
}
