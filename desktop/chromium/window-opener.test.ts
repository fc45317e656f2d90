/*
 * Runs the window opener and the request interception together over two in-memory streams that
 * play the browser's pipe. The browser end announces a page and its paused document request in one
 * go, while the command that prepares the page stays unanswered. The test then checks the order:
 * no document is served while that answer is pending, and one is served after it.
 */
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { ChromiumWindow } from './chromium-window'
import { interceptRequests } from './interception'
import { connect } from './protocol'
import { startWindowOpener } from './window-opener'

const origin = 'https://studio.invalid'
const SET_UP = 'Page.addScriptToEvaluateOnNewDocument'

/** Answers every command at once but those that set a page up, as a browser does whose new page is slow to come. */
function startSlowBrowser() {
  const [output, input] = [new PassThrough(), new PassThrough()]
  const sent: string[] = []
  const late: number[] = []
  const tell = (message: object) => input.write(`${JSON.stringify(message)}\0`)
  const answer = (id: number) => tell({ id, result: { windowId: 1 } })
  output.on('data', (bytes: Buffer) => {
    // The parse relies on each chunk holding exactly one command; the slice drops the null byte
    // that ends it.
    const { id, method } = JSON.parse(bytes.toString().slice(0, -1))
    sent.push(method)
    if (method === SET_UP) late.push(id)
    else answer(id)
  })
  return { connection: connect(output, input), sent, tell, setPageUp: () => late.forEach(answer) }
}

test('a page gets its document when its window is set up, though the engine asks for it before', async () => {
  const { connection, sent, tell, setPageUp } = startSlowBrowser()
  const launchWindow = async () => {
    const targetInfo = { targetId: 'page', url: `${origin}/` }
    tell({ method: 'Target.attachedToTarget', params: { sessionId: 's', targetInfo, waitingForDebugger: true } })
    const request = { url: `${origin}/`, method: 'GET', headers: {} }
    tell({
      method: 'Fetch.requestPaused',
      params: { requestId: 'r', request, resourceType: 'Document', frameId: 'page' },
    })
  }
  // `exited` never settles, so this browser never counts as gone during the test.
  const browser = { connection, launchWindow, exited: new Promise<never>(() => {}), stop: async () => {} }
  const surroundings = { connection, origin, pageScript: '', parcelFolder: '', answer: () => undefined }
  const opener = await startWindowOpener(browser, {
    addressOf: () => `${origin}/`,
    createWindow: (id, session, options: { path: string }) => new ChromiumWindow(id, session, options, surroundings),
  })
  const { windowOfFrame } = opener
  await interceptRequests({ connection, origin, schemes: [], serve: async () => ({ body: 'page' }), windowOfFrame })

  const opening = opener.open({ path: '/' }, 'system')
  await expect.poll(() => sent).toContain(SET_UP)
  // The paused request was written to the pipe before this command's answer, so by the time the
  // answer is in, the request has been delivered too. Without this round trip the next check could
  // pass merely because nothing had arrived yet.
  await connection.send('Browser.getVersion')
  expect(sent).not.toContain('Fetch.fulfillRequest')
  setPageUp()
  await expect.poll(() => sent).toContain('Fetch.fulfillRequest')
  tell({ method: 'Page.domContentEventFired', sessionId: 's' })
  await opening
})
