import { isServedHere, STUDIO_STOPPED } from '@renderer/platform/own-machine'
import { asRecord, errorMessage } from '@shared/values'
import { VqWebHttpError } from '../transport/http-error'
import { LostConnectionError } from '../transport/lost-connection'

/**
 * The backend goes on without the page, and stores what it makes. Whoever orders again at once pays twice. One on the
 * author's own machine has stopped, and tells at its next start what it has not received.
 */
export function orderError(error: unknown, thing: '图片' | '声音'): VqWebHttpError {
  const isLost = [error, asRecord(error).details].some((cause) => cause instanceof LostConnectionError)
  if (!isLost) return error instanceof VqWebHttpError ? error : new VqWebHttpError(errorMessage(error))
  const text = isServedHere()
    ? `${STUDIO_STOPPED}。这次的${thing}可能没有收到；启动后请先看看它有没有出现，再决定是否重新生成`
    : `网络连接已中断。${thing}可能还在生成，完成后会自动出现；请先等一等，再决定是否重新生成`
  return new VqWebHttpError(text, { details: error })
}
