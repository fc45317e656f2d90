import { type IncomingMessage, request as sendRequest } from 'node:http'
import { PAGE_KEY_HEADER, TICKET_HEADER } from '@shared/web-edition/page-proof'
import { expect, test } from 'vitest'
import { button, createBlankProject, shown, signInAtGate } from './harness/home'
import { waitForInterface } from './harness/interface'
import { TEST_ACCOUNT } from './harness/studio'
import { callWeb, openWebOnCloudProcess } from './harness/web'

const manuscript = '.manuscript[contenteditable="true"]'

test('an author writes in a browser, and finds the text after a reload and after a hard stop of the cloud', async () => {
  const { cloud, openBrowser } = await openWebOnCloudProcess()
  const { openTab, errors } = await openBrowser(null)
  const page = await openTab()
  await shown(page, '栗栗漫剧')
  await shown(page, '请登录后继续使用')
  await signInAtGate(page, TEST_ACCOUNT)
  await shown(page, '还没有作品')

  await createBlankProject(page, '长夜')
  await button(page, '继续创作').click()
  await page.locator(manuscript).click()
  await page.keyboard.type('雨停了')
  await page.locator('footer').getByText('已保存').waitFor()
  const expectText = (text = '雨停了') => expect.poll(() => page.locator(manuscript).textContent()).toBe(text)
  const address = page.url()
  expect(new URL(address).pathname).toMatch(/^\/projects\/[^/]+\/chapters\/[^/]+$/)
  await page.reload()
  await expectText()

  await cloud.kill()
  await page.locator(manuscript).press('Control+End')
  await page.keyboard.type('，船还在')
  await page.getByText('砚舟写作已停止运行，请重新启动它').waitFor()
  await cloud.start()
  await page.locator('footer').getByText('已保存').waitFor()
  await page.reload()
  await waitForInterface(page)
  await expectText('雨停了，船还在')
  expect(page.url()).toBe(address)
  expect(errors).toEqual([])
})

test('requests that do not come from the page of a signed-in author are refused, and change nothing', async () => {
  const { cloud, openBrowser } = await openWebOnCloudProcess()
  const { context, openTab } = await openBrowser()
  const page = await openTab()
  await createBlankProject(page, '长夜')
  await shown(page, '作品概览')

  const cookies = await context.cookies()
  const csrfToken = cookies.find(({ name }) => name === 'vq_csrf_token')?.value ?? ''
  const pageKey = await page.evaluate<string>("localStorage.getItem('vq-web:page-key')")
  const own = {
    [PAGE_KEY_HEADER]: pageKey,
    origin: cloud.url,
    cookie: cookies.map(({ name, value }) => `${name}=${value}`).join('; '),
    'content-type': 'application/json',
    'x-vq-protocol-version': '7',
    'x-vq-csrf-token': csrfToken,
    'x-vq-page-id': 'another page',
  }
  function send(method: string, path: string, headers: object, body = ''): Promise<IncomingMessage> {
    return new Promise((resolve, reject) => {
      const sent = sendRequest(cloud.url + path, { method, headers: { ...own, ...headers } }, (answer) => {
        answer.resume()
        resolve(answer)
      })
      sent.once('error', reject).end(body)
    })
  }
  const post = async (path: string, body: object, headers: object = {}) =>
    (await send('POST', path, headers, JSON.stringify(body))).statusCode
  const [, projectId = ''] = /projects\/([^/]+)/.exec(page.url()) ?? []
  const deletion = { action: 'deleteLocalProject', projectId }
  const workspace = '/api/vq-web/workspace'

  expect({
    // All that a listener on another port gets.
    cookiesAlone: await post(workspace, deletion, { [PAGE_KEY_HEADER]: '' }),
    foreignOrigin: await post(workspace, deletion, { origin: 'http://127.0.0.1:1' }),
    foreignHost: await post(workspace, deletion, { host: 'studio.example', origin: 'http://studio.example' }),
    noCsrfToken: await post(workspace, deletion, { 'x-vq-csrf-token': '' }),
    oldProtocol: await post(workspace, deletion, { 'x-vq-protocol-version': '6' }),
    signedOut: await post(workspace, deletion, { cookie: `vq_csrf_token=${csrfToken}` }),
    unknownAction: await post(workspace, { ...deletion, action: 'constructor' }),
    actionOfAnotherPath: await post('/api/vq-web/reviews', deletion),
    importOfServerFile: await post(workspace, { action: 'importProjectArchive', filePath: '/etc/passwd' }),
    modelWithoutCsrfToken: await post('/api/desktop/writing/llm', {}, { 'x-vq-csrf-token': '' }),
  }).toEqual({
    cookiesAlone: 401,
    foreignOrigin: 403,
    foreignHost: 403,
    noCsrfToken: 403,
    oldProtocol: 426,
    signedOut: 401,
    unknownAction: 400,
    actionOfAnotherPath: 400,
    importOfServerFile: 400,
    modelWithoutCsrfToken: 403,
  })
  // The ticket opens pictures and the stream of changes.
  const ticketFor = async (headers: object) =>
    (await send('GET', '/api/vq-web/exports', headers)).headers[TICKET_HEADER]
  expect([await ticketFor({}), await ticketFor({ [PAGE_KEY_HEADER]: '' })]).toEqual([expect.any(String), undefined])
  expect(await callWeb(page, 'listSessions', projectId)).toEqual({ success: true, result: [] })
  expect(await callWeb(page, 'readChapterFromDb', { projectId, chapterId: 'none' })).toMatchObject({ success: false })
  // A page that was never given the works knows nothing of what it would overwrite.
  expect(await post(workspace, { action: 'saveWorkspace', payload: { projects: [], workspaces: {} } })).toBe(200)
  await page.reload()
  await shown(page, '长夜')
  expect(await post(workspace, deletion)).toBe(200)
  await page.goto(cloud.url)
  await shown(page, '还没有作品')
})
