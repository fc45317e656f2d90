// The listing site, made up: its list, its login page, and the two questions about a login.
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createListSite, listedWork } from '@main/ip-monitor/site/testing'
import { onTestFinished } from 'vitest'

const SESSION = 'sessionid=member'

const loginPage = (signsInAtOnce: boolean) => `<!doctype html><meta charset="utf-8"><title>版权中心</title>
  <button onclick="signIn()">登录</button>
  <script>
    const signIn = () => fetch('/sign-in', { method: 'POST' })
    if (${signsInAtOnce}) signIn()
  </script>`

export async function startIpSite(count = 0) {
  const list = createListSite(Array.from({ length: count }, (_, index) => listedWork(index + 1)))
  const site = {
    list,
    origin: '',
    /** What a visitor of the login page does by itself. */
    signsInAtOnce: false,
    /** The login that the site knows; without it nobody is logged in. */
    session: SESSION as string | undefined,
    /** What answers in place of the list: a status, or nothing ever. */
    fault: undefined as number | 'hang' | undefined,
    /** Called before each answer of the list. */
    beforePage: (): void => {},
    requests: [] as IncomingMessage[],
  }
  const server = createServer((request, response) => {
    site.requests.push(request)
    const url = new URL(request.url ?? '/', site.origin)
    const isLoggedIn = site.session !== undefined && Boolean(request.headers.cookie?.includes(site.session))
    const json = (value: unknown) => response.setHeader('content-type', 'application/json').end(JSON.stringify(value))
    if (url.pathname === '/sign-in') return response.setHeader('set-cookie', `${site.session}; HttpOnly; Path=/`).end()
    if (url.pathname.endsWith('/user_login_status_api')) return json({ code: 0, data: { is_login: isLoggedIn } })
    if (url.pathname.includes('/login/v2/')) return json({ code: isLoggedIn ? 0 : 1 })
    if (url.pathname.includes('/ip/list/v:version')) {
      if (site.fault === 'hang') return
      if (!isLoggedIn || site.fault) return response.writeHead(site.fault ?? 401, { location: '/' }).end()
      site.beforePage()
      return json(list.answer(url.href))
    }
    response.setHeader('content-type', 'text/html; charset=utf-8').end(loginPage(site.signsInAtOnce))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  site.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return site
}
