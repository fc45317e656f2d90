import { isRefusal } from '../ai/refusal'

const LASTING_FAILURES: [RegExp, string][] = [
  [
    /ENOSPC|SQLITE_(?:FULL|CORRUPT|NOTADB)|EACCES|EROFS|磁盘|数据库损坏/i,
    '请检查磁盘空间与数据目录权限，处理后继续未完成项。',
  ],
  [
    /\b40[123]\b|invalid.?api.?key|unauthori[sz]ed|insufficient[_ ](?:quota|balance)|余额不足|额度不足|权限不足|模型.*(?:不存在|不可用)|没有找到这个模型|model[_ ]not[_ ]found|请先登录|请重新登录|账号或团队已变化/i,
    '请检查模型线路、登录状态和可用额度，处理后继续未完成项。',
  ],
]

/** Whether another attempt can help, and what the author is to do. A name in quotation marks is one of the story's. */
export function decompositionFailure(message: string): { retryable: boolean; action: string } {
  const said = message.replace(/“[^”]*”/g, '“”')
  const action = LASTING_FAILURES.find(([pattern]) => pattern.test(said))?.[1]
  return {
    retryable: !action && !isRefusal(message),
    action: action ?? '将只重试未完成项；达到三次尝试上限后保留成果并显示失败项。',
  }
}

export function decompositionRetryDelay(attempt: number): number {
  return Math.min(10_000, 1000 * 2 ** Math.max(0, attempt - 1))
}
