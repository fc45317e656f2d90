import type { LoginRequest } from '@shared/cloud/types'
import { asText, trimmedText } from '@shared/values'
import { PAGE_KEY_HEADER } from '@shared/web-edition/page-proof'
import type { Accounts } from '../accounts'
import { Refusal } from '../http'
import { type Exchange, type Route, route } from '../route'
import { assertBounded } from '../routes/account'
import type { Account } from '../state'
import { toWebRequest, type WebBackend } from './backend'
import { CSRF_COOKIE, cookiesOf } from './gate'
import { mayRegister, newCsrfCookie, type WebSessions } from './sessions'

/** Signing in, which is open to those who are not. */
export function accountRoutes(backend: WebBackend, accounts: Accounts, sessions: WebSessions): Route[] {
  async function answerSession(
    exchange: Exchange,
    account: Account,
    cookies: string[],
    { refresh = false, login, pageKey }: { refresh?: boolean; login?: LoginRequest; pageKey?: string } = {},
  ) {
    const { call } = toWebRequest(backend, exchange, account)
    let { answer } = await call(refresh ? 'refreshDuskmereMe' : 'getDuskmereSession', undefined)
    // The host has a sign-in of its own at the cloud. When that has ended, only the author can renew it.
    if (login && answer.success && !answer.result) answer = (await call('loginDuskmere', login)).answer
    if (!answer.success) throw new Refusal(502, answer.error ?? '读取云账号失败')
    await exchange.answer.json({ success: true, result: { session: answer.result } }, 200, {
      'set-cookie': cookies,
      ...(pageKey && { [PAGE_KEY_HEADER]: pageKey }),
    })
  }

  return [
    {
      method: 'GET',
      path: '/api/vq-web/auth/session',
      open: true,
      async handle(exchange) {
        const { headers, query } = exchange.request
        const cookies = cookiesOf(headers).get(CSRF_COOKIE) ? [] : [newCsrfCookie()]
        const account = accounts.find(sessions.accountIdOf(exchange.request) ?? '')
        if (account) return answerSession(exchange, account, cookies, { refresh: query.get('refresh') === '1' })
        const body = { success: false, error: '尚未登录', mayRegister: mayRegister(exchange.request) }
        await exchange.answer.json(body, 401, { 'set-cookie': cookies })
      },
    },
    {
      method: 'POST',
      path: '/api/vq-web/auth/login',
      open: true,
      async handle(exchange) {
        const { body, peerUser } = exchange.request
        const username = trimmedText(body.username)
        const password = asText(body.password)
        if (!username || !password) throw new Refusal(400, '缺少账号或密码')
        assertBounded(username, password)
        const account = await accounts.verify(username, password, {
          mayRegister: mayRegister(exchange.request),
          peerUser,
          setsPassword: body.setsPassword === true,
          asksBeforeNew: body.asksBeforeNew === true,
        })
        const { cookie, pageKey } = sessions.open(account.id, exchange.request)
        await answerSession(exchange, account, [cookie, newCsrfCookie()], { login: { username, password }, pageKey })
      },
    },
    {
      method: 'POST',
      path: '/api/vq-web/auth/logout',
      open: true,
      async handle({ request: { headers, port }, answer }) {
        await answer.json({ success: true }, 200, { 'set-cookie': [sessions.close(headers, port), newCsrfCookie()] })
      },
    },
    route('POST', '/api/vq-web/auth/scope', async (exchange, account) => {
      const { answer } = await toWebRequest(backend, exchange, account).call('setDuskmereScope', exchange.request.body)
      await exchange.answer.json(answer.success ? { success: true, result: { session: answer.result } } : answer)
    }),
  ]
}
