// Outside sites in partitions and in pages that never show, with a real browser.
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { startHiddenBrowser } from '@desktop/chromium/hidden-browser'
import { type ChromiumServices, createChromiumServices } from '@desktop/chromium/services'
import { createMemoryCredentials } from '@desktop/memory/memory-desktop'
import type { SiteCookie, SiteWindow, SiteWindowEvents } from '@desktop/types'
import { builtPath } from '@main/support/installation'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test } from 'vitest'
import { ensureBrowser } from '../scripts/browser.mjs'
import { attachDriver, DRIVER_ARG } from './harness/driver'

async function startServices(folder = temporaryDirectory()): Promise<ChromiumServices> {
  const services = createChromiumServices({
    executable: await ensureBrowser(),
    partitionsDir: join(folder, 'Partitions'),
    renderingDir: join(folder, 'rendering'),
    headless: true,
    extraArgs: [DRIVER_ARG],
    pageScript: await readFile(builtPath('page', 'desktop.js'), 'utf8'),
    credentials: createMemoryCredentials(),
  })
  onTestFinished(() => services.stop())
  return services
}

/** Answers every path with its page, and keeps the requests. */
async function openSite(pages: Record<string, string>) {
  const requests: IncomingMessage[] = []
  const server = createServer((request, response) => {
    requests.push(request)
    const { pathname } = new URL(request.url ?? '/', 'http://site')
    if (pathname === '/hang') return
    const target = pages[pathname]
    if (target?.startsWith('http')) return response.writeHead(302, { location: target }).end()
    response.setHeader('content-type', 'text/html; charset=utf-8')
    if (pathname === '/') response.setHeader('set-cookie', ['visit=1; HttpOnly', 'kept=1; Max-Age=9999'])
    response.writeHead(target === undefined ? 404 : 200).end(target)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  const { port } = server.address() as AddressInfo
  return { origin: `http://127.0.0.1:${port}`, otherOrigin: `http://localhost:${port}`, requests }
}

function eventOf<Name extends keyof SiteWindowEvents>(window: SiteWindow, name: Name) {
  return new Promise<SiteWindowEvents[Name]>((resolve) => {
    const stop = window.on(name, (payload) => {
      stop()
      resolve(payload)
    })
  })
}

test('a page is rendered as its scripts build it, and nothing of the visit is kept', async () => {
  const script = `<p id="p"></p><script>
    alert(1); open('/popup')
    const seen = document.cookie
    document.cookie = 'mine=1'
    navigator.geolocation.getCurrentPosition(() => {}, ({ code }) => {
      setTimeout(() => (p.textContent = [navigator.userAgent, innerWidth, innerHeight, code, seen].join('|')), 50)
    })</script>`
  const { origin } = await openSite({ '/': script, '/popup': '' })
  const services = await startServices()
  const options = { settleMs: 500, timeoutMs: 30_000, userAgent: 'Reader/1' }
  for (const visit of [1, 2]) {
    expect(await services.renderHtml(`${origin}/`, options), `visit ${visit}`).toContain('>Reader/1|1280|900|1|kept=1<')
  }
  await expect(services.renderHtml('file:///etc/hosts', options)).rejects.toThrow('http')
  await expect(services.renderHtml(`${origin}/hang`, { ...options, timeoutMs: 300 })).rejects.toThrow('页面加载超时')
  const stop = new AbortController()
  const stopped = services.renderHtml(`${origin}/hang`, { ...options, signal: stop.signal })
  stop.abort(new Error('不用了'))
  await expect(stopped).rejects.toThrow('不用了')
})

test('a hidden page has its own cookies, looks as it is told, and asks for no picture', async () => {
  const { origin, requests } = await openSite({
    '/': `<img src="/picture.png"><iframe id="other"></iframe><script>
      other.src = 'http://localhost:' + location.port + '/frame'
      setTimeout(() => (window.ready = true), 150)</script>`,
    '/frame': '<img src="/framed.png"><script src="/script.js"></script>',
  })
  const browser = await startHiddenBrowser({
    executable: await ensureBrowser(),
    startLimitMs: 45_000,
    blockedResources: ['Image', 'Font', 'Media'],
  })
  onTestFinished(browser.stop)
  const cookie: SiteCookie = {
    name: 'sid',
    value: 'secret',
    domain: '.127.0.0.1',
    path: '/',
    secure: false,
    httpOnly: false,
    hostOnly: true,
    sameSite: 'unspecified',
  }
  const options = { viewport: { width: 1920, height: 1080 }, userAgent: 'Reader/3', locale: 'zh-CN' }
  const page = await browser.openPage({ ...options, cookies: [cookie] })
  await page.load(`${origin}/`, 30_000)
  expect(await page.waitUntil('() => window.ready', 30_000)).toBe(true)
  expect(await page.waitUntil('() => window.never', 1)).toBe(false)
  const look = '(last) => [navigator.userAgent, navigator.language, innerWidth, innerHeight, document.cookie, last]'
  expect(await page.callFunction(look, { a: 1 })).toEqual([
    'Reader/3',
    'zh-CN',
    1920,
    1080,
    'sid=secret; kept=1',
    { a: 1 },
  ])
  await expect.poll(() => requests.map(({ url }) => url)).toContain('/script.js')
  expect(requests.filter(({ url }) => url?.endsWith('.png'))).toEqual([])
  await expect(page.load(`${origin}/hang`, 200)).rejects.toThrow('页面加载超时')

  const other = await browser.openPage(options)
  await other.load(`${origin}/`, 30_000)
  expect(requests.findLast(({ url }) => url === '/')?.headers.cookie).toBeUndefined()
  const failure = expect(other.callFunction('() => new Promise(() => {})')).rejects.toThrow()
  await other.close()
  await failure
  expect([page.isClosed(), other.isClosed()]).toEqual([false, true])
  await browser.stop()
  expect(page.isClosed()).toBe(true)
})

test('a window stays on its site, and its page has no way out and no bridge', async () => {
  const { origin, otherOrigin } = await openSite({ '/': '<title>页面的标题</title>', '/next': 'next', '/away': '' })
  const pages: Record<string, string> = {}
  const { origin: redirecting } = await openSite(pages)
  pages['/'] = 'start'
  pages['/redirect'] = `${otherOrigin}/away`
  const window = await (await startServices()).partition('persist:site-v1').openWindow({
    address: `${origin}/`,
    title: '请登录',
    mayNavigate: (address) => [origin, redirecting].includes(address.origin),
  })
  await eventOf(window, 'loaded')
  const title = () => window.callFunction('() => document.title')
  await expect.poll(title).toBe('请登录')
  await window.setTitle('已登录')
  await window.callFunction(`() => { document.title = '别的' }`)
  await expect.poll(title).toBe('已登录')
  expect(await window.callFunction('() => Object.keys(globalThis).filter((key) => /desktop|host/i.test(key))')).toEqual(
    [],
  )

  const refused: string[] = []
  window.on('navigation-refused', (address) => refused.push(address))
  expect(await window.callFunction(`() => open('/popup') === null`)).toBe(true)
  for (const address of [`${otherOrigin}/next`, `${redirecting}/redirect`]) {
    const refusal = eventOf(window, 'navigation-refused')
    window.navigate(address)
    await refusal
  }
  expect(refused).toEqual([`${origin}/popup`, `${otherOrigin}/next`, `${otherOrigin}/away`])
  expect(window.address()).toBe(`${origin}/`)

  const moved = eventOf(window, 'navigated-in-page')
  await window.callFunction(`() => history.pushState(0, '', '/inside')`)
  expect(await moved).toBe(`${origin}/inside`)
})

test('logins last as long as a hold, kept cookies longer, and every field of a cookie returns', async () => {
  const { origin, requests } = await openSite({ '/': '', '/next': '' })
  const partition = (await startServices()).partition('site')
  const site = { title: '', mayNavigate: () => true }
  const common = { domain: '127.0.0.1', path: '/', secure: false, httpOnly: true, hostOnly: true }
  const expirationDate = Math.round(Date.now() / 1000) + 9999
  const cookies: SiteCookie[] = [
    { ...common, name: 'strict', value: '1', sameSite: 'strict', expirationDate },
    { ...common, name: 'plain', value: '2', sameSite: 'unspecified' },
    { ...common, name: 'wide', value: '3', domain: '.site.test', hostOnly: false, secure: true, sameSite: 'lax' },
    { ...common, name: 'open', value: '4', domain: 'www.site.test', secure: true, sameSite: 'no_restriction' },
  ]
  const names = async (address?: string) => (await partition.cookies(address)).map(({ name }) => name).sort()

  const release = await partition.hold()
  await partition.setCookies(cookies)
  expect(await partition.cookies()).toEqual(expect.arrayContaining(cookies))
  expect(await names('https://www.site.test/a')).toEqual(['open', 'wide'])

  partition.setUserAgent('Reader/2')
  const removeHeaders = partition.addHeaders([origin], { 'x-token': 'secret' })
  const window = await partition.openWindow({ ...site, address: `${origin}/` })
  await eventOf(window, 'loaded')
  removeHeaders()
  window.navigate(`${origin}/next`)
  await eventOf(window, 'loaded')
  const [first, next] = requests.filter(({ url }) => url !== '/favicon.ico').map(({ headers }) => headers)
  expect(first).toMatchObject({ 'user-agent': 'Reader/2', 'x-token': 'secret', cookie: 'strict=1; plain=2' })
  expect(next).not.toHaveProperty('x-token')
  expect(next?.cookie).toContain('visit=1')

  expect(partition.isOpen()).toBe(true)
  await window.destroy()
  expect(partition.isOpen()).toBe(false)
  expect(await names(origin)).toEqual(['kept', 'plain', 'strict', 'visit'])
  await release()
  expect(await names(origin)).toEqual(['kept', 'strict'])

  expect(await partition.getCacheSize()).toBeGreaterThan(0)
  await partition.clearCache()
  expect(await partition.getCacheSize()).toBe(0)
})

test('a page that cannot load is told with its fault', async () => {
  const { origin } = await openSite({})
  const partition = (await startServices()).partition('site')
  const window = await partition.openWindow({ address: 'http://site.invalid/', title: '', mayNavigate: () => true })
  expect(await eventOf(window, 'load-failed')).toEqual({
    address: 'http://site.invalid/',
    code: 'ERR_NAME_NOT_RESOLVED',
  })
  window.navigate(`${origin}/missing`)
  expect(await eventOf(window, 'load-failed')).toMatchObject({ address: `${origin}/missing` })
  window.navigate(`${origin}/hang`)
  const closed = eventOf(window, 'closed')
  await window.destroy()
  await closed
})

test('only the main frame of the bridged origin reaches the host', async () => {
  const { origin, otherOrigin } = await openSite({ '/': '<iframe src="/frame"></iframe>', '/frame': '', '/next': '' })
  const folder = temporaryDirectory()
  const partition = (await startServices(folder)).partition('canvas')
  const window = await partition.openWindow({
    address: `${origin}/`,
    title: '画布',
    mayNavigate: () => true,
    bridge: {
      origin,
      script: 'globalThis.host = desktopHost; desktopHost.on("note", (note) => { globalThis.note = note })',
      answer: (channel, payload, sender) => [channel, payload, sender === window],
    },
  })
  await eventOf(window, 'loaded')
  const ask = `(payload) => host.invoke('save', payload)`
  expect(await window.callFunction(ask, JSON.parse('{"__proto__":{"a":1}}'))).toEqual([
    'save',
    JSON.parse('{"__proto__":{"a":1}}'),
    true,
  ])
  expect(await window.callFunction('() => typeof frames[0].host')).toBe('undefined')
  await expect(window.callFunction(`() => { throw new Error('尚未就绪') }`)).rejects.toThrow(/^尚未就绪$/)
  window.send('note', '余额')
  await expect.poll(() => window.callFunction('() => globalThis.note')).toBe('余额')

  const moved = eventOf(window, 'loaded')
  await window.callFunction(`() => { location.href = '/next' }`)
  await moved
  expect(await window.callFunction('() => typeof host')).toBe('object')

  const closes: unknown[] = []
  window.on('close-requested', () => closes.push(1))
  const { page } = await attachDriver(join(folder, 'Partitions', 'canvas'), origin)
  await page.close({ runBeforeUnload: true })
  await expect.poll(() => closes).toHaveLength(1)
  // Until the page has taken the answer, the browser counts a navigation as part of the refused close, and drops it.
  await window.callFunction('() => 0')

  // The page asks before a navigation too, but the host does not take its own wish for the user's to close.
  window.navigate(`${otherOrigin}/next`)
  await eventOf(window, 'loaded')
  expect(closes).toHaveLength(1)
  expect(await window.callFunction('() => [typeof host, typeof __desktopSend]')).toEqual(['undefined', 'undefined'])
})

test('a page opens the windows that it may, and holds their handles; everything else goes to the host', async () => {
  const greet = `<script>new BroadcastChannel('c').onmessage = ({ data }) => (globalThis.heard = data)</script>`
  const { origin, otherOrigin } = await openSite({
    '/': '<a href="/next" target="_blank">next</a>',
    '/canvas/': greet,
    '/next': '',
  })
  const partition = (await startServices()).partition('web')
  const opened: SiteWindow[] = []
  const window = await partition.openWindow({
    address: `${origin}/`,
    mayNavigate: (address) => address.origin === origin,
    bridge: {
      origin,
      script: 'globalThis.host = desktopHost',
      answer: (channel, _payload, sender) => [channel, sender.address()],
    },
    popups: { paths: ['/canvas/'], onOpened: (popup) => opened.push(popup) },
  })
  await eventOf(window, 'loaded')
  const refused: string[] = []
  window.on('navigation-refused', (address) => refused.push(address))
  const run = (source: string) => window.callFunction(`() => { ${source} }`)
  await run(
    `open('${otherOrigin}/canvas/'); open('http://me@' + location.host + '/canvas/'); document.links[0].click()`,
  )
  expect(refused).toEqual([`${otherOrigin}/canvas/`, `${origin.replace('//', '//me@')}/canvas/`, `${origin}/next`])

  await run(`globalThis.tab = open('', '_blank'); tab.opener = null; tab.location.replace('/canvas/?of=1')`)
  await expect.poll(() => opened[0]?.address()).toBe(`${origin}/canvas/?of=1`)
  await run(`globalThis.named = open('/canvas/?of=2', 'canvas')`)
  await expect.poll(() => opened[1]?.address()).toBe(`${origin}/canvas/?of=2`)
  for (const popup of opened) {
    await expect.poll(() => popup.callFunction('() => host.invoke("ask")')).toEqual(['ask', popup.address()])
  }
  await run(`new BroadcastChannel('c').postMessage(7)`)
  await expect.poll(() => opened[0]?.callFunction('() => globalThis.heard')).toBe(7)
  expect(await window.callFunction('() => named.heard')).toBe(7)

  // What turns out to be elsewhere goes to the host too, and leaves no empty window.
  await run(`const tab = open(''); tab.location.href = '${otherOrigin}/next'`)
  await expect.poll(() => opened[2]?.isClosed()).toBe(true)

  await window.destroy()
  expect(partition.isOpen()).toBe(true)
  expect(await opened[1]?.callFunction('() => location.search')).toBe('?of=2')
  for (const popup of opened) await popup.destroy()
  expect(partition.isOpen()).toBe(false)
})
