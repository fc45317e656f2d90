import { asRecord, errorMessage } from '@shared/values'
import { VqWebHttpError } from '../transport/http-error'
import { LostConnectionError } from '../transport/lost-connection'

/** The backend goes on without the page, and stores what it makes. Whoever orders again at once pays twice. */
export function orderError(error: unknown, thing: '图片' | '声音'): VqWebHttpError {
  const isLost = [error, asRecord(error).details].some((cause) => cause instanceof LostConnectionError)
  if (!isLost) return error instanceof VqWebHttpError ? error : new VqWebHttpError(errorMessage(error))
  const text = `网络连接已中断。${thing}可能还在生成，完成后会自动出现；请先等一等，再决定是否重新生成`
  return new VqWebHttpError(text, { details: error })
}
