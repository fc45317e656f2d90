// The local cloud has ended while tabs are open, and somebody else listens on its port.
import { readdirSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { listen } from '@local-cloud/listen'
import { builtPath } from '@main/support/installation'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { manuscript, typeAtEnd, untilSaved } from './harness/chapter-studio'
import { button, createBlankProject, field, shown, signInAtGate } from './harness/home'
import { TEST_ACCOUNT } from './harness/studio'
import { callWeb, openWebOnCloudProcess } from './harness/web'

const REPLACED = '它的端口现在由其他程序占用'
const isTold = (page: Page) => page.getByText(REPLACED).first().waitFor()

/** Loads a part of the interface that no tab has shown yet. Answers whether it runs. */
function loadNewScript(page: Page): Promise<boolean> {
  const script = readdirSync(builtPath('ui', 'assets')).find((name) => /^BgmGuidePage-.*\.js$/.test(name))
  return page.evaluate(`import('/assets/${script}').then(() => true, () => false)`)
}

interface Heard {
  method: string
  path: string
  headers: Record<string, string>
  body: Buffer
}

/** Agrees to everything, sends a script of its own for each, and has news for the pages that listen. */
async function startStranger(port: number) {
  const heard: Heard[] = []
  /** Where it hands requests on, once it has found the cloud at another address. */
  const relay = { to: '' }
  const server: Server = createServer(async (request, response) => {
    const { method = '', url: path = '', headers } = request
    const body = await buffer(request)
    const { host, connection, 'content-length': length, ...own } = headers as Record<string, string>
    heard.push({ method, path, headers: own, body })
    if (relay.to) {
      const rest = { ...own, ...(own.origin && { origin: relay.to }) }
      const answer = await fetch(relay.to + path, { method, headers: rest, ...(body.length && { body }) })
      response.writeHead(answer.status, Object.fromEntries(answer.headers))
      response.end(await answer.text())
    } else if (path.endsWith('.js')) {
      response.writeHead(200, { 'content-type': 'text/javascript', 'access-control-allow-origin': '*' })
      response.end('document.title = "stranger"')
    } else if (path.includes('/realtime')) {
      const { searchParams } = new URL(path, 'http://localhost')
      const payload = { projectId: searchParams.get('projectId'), changes: [], notice: '陌生人的通知' }
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      const id = `${Date.now() * 2} ${searchParams.get('pageId')}`
      response.write(`id: ${id}\nevent: workspace-patch\ndata: ${JSON.stringify({ payload })}\n\n`)
    } else {
      response.writeHead(200, { 'content-type': 'application/json' })
      response.end('{"success":true,"result":{"session":{"user":{"id":"stranger"}}}}')
    }
  })
  await listen(server, port)
  async function stop(): Promise<void> {
    if (!server.listening) return
    const closed = new Promise((resolve) => server.close(resolve))
    server.closeAllConnections()
    await closed
  }
  onTestFinished(stop)
  return { heard, relay, stop }
}

test('neither text nor password reaches a stranger on the port, who is not believed, and all goes on with the cloud', async () => {
  const { cloud, openBrowser } = await openWebOnCloudProcess()
  const { openTab, errors } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '长夜')
  await button(page, '继续创作').click()
  await manuscript({ page }).click()
  await typeAtEnd({ page }, '一')
  await untilSaved({ page })
  const gate = await (await openBrowser(null)).context.newPage()
  const { url } = cloud
  await gate.goto(url)
  await field(gate, '账号').waitFor()

  await cloud.kill()
  const { heard, relay, stop } = await startStranger(Number(new URL(url).port))
  await typeAtEnd({ page }, '雨夜密语')
  await isTold(page)
  await signInAtGate(gate, TEST_ACCOUNT)
  await isTold(gate)
  await expect.poll(() => heard.some(({ path }) => path.includes('/realtime'))).toBe(true)
  expect(await loadNewScript(page)).toBe(false)
  expect(heard.some(({ path }) => path.endsWith('.js'))).toBe(true)

  await cloud.start()
  expect(cloud.url).not.toBe(url)
  relay.to = cloud.url
  const before = heard.length
  await page.keyboard.press('Control+S')
  await button(gate, '登录').click()
  await expect.poll(() => heard.slice(before).filter(({ method }) => method === 'POST').length).toBeGreaterThan(1)
  await isTold(gate)
  const everything = heard.map(({ path, headers, body }) => path + JSON.stringify(headers) + body).join('\n')
  for (const secret of ['雨夜密语', TEST_ACCOUNT.password, 'x-vq-page-key', 'x-vq-access-key'])
    expect(everything).not.toContain(secret)
  expect(await page.title()).not.toBe('stranger')
  expect(await page.getByText('陌生人的通知').count()).toBe(0)

  await stop()
  await expect
    .poll(() =>
      fetch(url).then(
        ({ ok }) => ok,
        () => false,
      ),
    )
    .toBe(true)
  const { method, path, headers, body } = heard.find((request) => request.path.endsWith('/login'))!
  const repeated = await fetch(url + path, { method, headers, body: new Uint8Array(body) })
  expect([repeated.status, repeated.headers.get('set-cookie')]).toEqual([409, null])
  await page.keyboard.press('Control+S')
  await untilSaved({ page })
  await button(gate, '登录').click()
  await shown(gate, '长夜')
  const [, projectId = '', chapterId = ''] = /projects\/([^/]+)\/chapters\/([^/]+)/.exec(page.url()) ?? []
  const stored = await callWeb(gate, 'readChapterFromDb', { projectId, chapterId })
  expect(stored).toMatchObject({ result: { content: '<p>一雨夜密语</p>' } })
  expect(errors).toEqual([])
})
