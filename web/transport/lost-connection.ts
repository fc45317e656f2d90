import { isServedHere, STUDIO_STOPPED } from '@renderer/platform/own-machine'

/** A browser tells of a lost connection by this type, in English, and each in its own words. */
export class LostConnectionError extends TypeError {
  override readonly name = 'LostConnectionError'

  constructor(cause: TypeError) {
    super(isServedHere() ? STUDIO_STOPPED : '网络连接已中断，请检查网络后重试', { cause })
  }
}

/** Sends a request, or reads its answer, and fails in words for the author. */
export async function overConnection<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work
  } catch (error) {
    throw error instanceof TypeError ? new LostConnectionError(error) : error
  }
}
