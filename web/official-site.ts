import type { AnswerOf } from '@shared/channels'
import type { OfficialSite } from '@shared/channels/web-edition'
import {
  clearOfficialLoginAttempt,
  currentOfficialLoginUrl,
  readOfficialSession,
  replaceWithOfficialLogin,
  syncOfficialSession,
} from './transport/official-web'
import { webSessionIdentity } from './transport/session-check'

/** `readOwnSession` asks for the account as the adapter knows it. */
export function createOfficialSite(readOwnSession: () => Promise<AnswerOf<'getDuskmereSession'>>): OfficialSite {
  const loginAddress = currentOfficialLoginUrl()
  return {
    loginAddress,
    async readSession() {
      const session =
        (await readOfficialSession()) ?? ((await syncOfficialSession()) ? await readOfficialSession() : null)
      if (!session) {
        replaceWithOfficialLogin(loginAddress)
        return null
      }
      const answer = await readOwnSession()
      if (!answer.success || webSessionIdentity(answer.result) !== webSessionIdentity(session))
        throw new Error('读取云账号失败')
      clearOfficialLoginAttempt()
      return answer.result
    },
  }
}
