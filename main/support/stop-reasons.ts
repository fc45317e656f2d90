import { errorCode } from '@shared/values'

export { TASK_STOPPED } from '@shared/ai/task-stopped'

const QUITTING = 'APP_QUITTING'

export function abortError(message: string): Error {
  return Object.assign(new Error(message), { name: 'AbortError' })
}

export const quitError = () => Object.assign(abortError('应用正在退出，任务已停止。'), { code: QUITTING })

/** The author does not want the result. After a quit, by contrast, what was paid for is collected at the next start. */
export function isStoppedByAuthor(signal: AbortSignal | undefined): boolean {
  return signal?.aborted === true && errorCode(signal.reason) !== QUITTING
}
