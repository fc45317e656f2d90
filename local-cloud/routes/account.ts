import { isLocalProof, LOCAL_PROOF_HEADER } from '@main/support/local-cloud-key'
import type { CloudBalanceSnapshot } from '@shared/cloud/types'
import { asText, trimmedText } from '@shared/values'
import { type Accounts, describeAccount } from '../accounts'
import { Refusal } from '../http'
import { type Route, route } from '../route'

/** The local cloud bills nothing. */
const FREE_OF_CHARGE: CloudBalanceSnapshot = {
  currency: 'CNY',
  balance: 0,
  frozenAmount: 0,
  totalSpent: 0,
  mode: 'OFF',
}

const MAX_FIELD_LENGTH = 256

export function assertBounded(...fields: string[]): void {
  if (fields.some(({ length }) => length > MAX_FIELD_LENGTH))
    throw new Refusal(400, `账号或密码不能超过 ${MAX_FIELD_LENGTH} 个字符`)
}

export function accountRoutes(accounts: Accounts): Route[] {
  return [
    {
      method: 'POST',
      path: '/api/desktop/auth/login',
      open: true,
      async handle({ request: { body, headers, port, peerUser }, answer }) {
        const name = trimmedText(body.username)
        const password = asText(body.password)
        const deviceId = trimmedText(body.deviceId)
        if (!name || !password || !deviceId) throw new Refusal(400, '缺少账号、密码或设备标识')
        assertBounded(name, password, deviceId)
        const mayRegister = isLocalProof(headers[LOCAL_PROOF_HEADER], 'account', port, name, password)
        const rights = {
          mayRegister,
          peerUser,
          setsPassword: body.setsPassword === true,
          asksBeforeNew: body.asksBeforeNew === true,
          formerId: asText(body.accountId),
        }
        await answer.json(await accounts.signIn(name, password, deviceId, rights))
      },
    },
    {
      method: 'POST',
      path: '/api/desktop/auth/refresh',
      open: true,
      async handle({ request: { body }, answer }) {
        const operationId = trimmedText(body.operationId)
        if (!operationId) throw new Refusal(400, '缺少 operationId')
        assertBounded(operationId)
        await answer.json(await accounts.refresh(asText(body.refreshToken), asText(body.deviceId), operationId))
      },
    },
    {
      method: 'POST',
      path: '/api/desktop/auth/logout',
      // The refresh token is the proof here: the access token may have expired long ago.
      open: true,
      async handle({ request, answer }) {
        await accounts.signOut(asText(request.body.refreshToken))
        await answer.json({})
      },
    },
    route('GET', '/api/desktop/auth/me', ({ answer }, account) => answer.json(describeAccount(account))),
    route('GET', '/api/user/balance', ({ answer }) => answer.json(FREE_OF_CHARGE)),
  ]
}
