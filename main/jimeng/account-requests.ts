import { asRecord, trimmedText } from '@shared/values'
import type { JimengLocalSidecarManager } from './types'

export type JimengAccount = Pick<JimengLocalSidecarManager, 'getStatus' | 'saveAndValidate' | 'validate' | 'clear'>

/** What pages, the canvas window and its backend may ask of the author's own account. */
export function createJimengAccountRequests(getAccount: () => JimengAccount) {
  const answer = async <Result>(result: Promise<Result>) => ({ success: true as const, result: await result })
  return {
    getStatus: () => answer(getAccount().getStatus()),
    async saveAndValidate(request: unknown) {
      const sessionId = trimmedText(asRecord(request).sessionId)
      if (!sessionId) throw new Error('SessionID 不能为空')
      return answer(getAccount().saveAndValidate(sessionId))
    },
    validate: () => answer(getAccount().validate()),
    clear: () => answer(getAccount().clear()),
  }
}
