import { randomUUID } from 'node:crypto'
import { sha256Of } from '@main/support/file-digests'
import { UnsettledImageOrder } from './errors'

/**
 * For orders without a recovery. When the answer was lost, the picture may be paid for: whoever asks for the same again
 * sends it under the same id, by which the cloud charges for it once.
 */
export function createOrderIds() {
  const unsettled = new Map<string, string>()
  /** `content` is all that the picture depends on, and who pays for it. */
  return async function underOrderId<Answer>(
    content: readonly unknown[],
    send: (orderId: string) => Promise<Answer>,
  ): Promise<Answer> {
    const key = sha256Of(JSON.stringify(content))
    const orderId = unsettled.get(key) ?? randomUUID()
    // Whoever asks for the same meanwhile wants a further picture.
    unsettled.delete(key)
    try {
      return await send(orderId)
    } catch (error) {
      if (error instanceof UnsettledImageOrder) unsettled.set(key, orderId)
      throw error
    }
  }
}
