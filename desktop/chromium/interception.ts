/*
 * Pauses the browser's requests that match a few patterns and settles them here: those of the
 * application are answered by `serve`, other documents are aborted. `handle` sorts each paused
 * request, and `answer` puts it into the form that `serve` takes and turns its failures into
 * responses. Only for documents is the window looked up, since only they can take a window to
 * another page.
 */
import type { Protocol } from 'devtools-protocol'
import type { PageResponse, PageServer } from '../types'
import type { ChromiumWindow } from './chromium-window'
import { ignoreGone } from './patience'
import type { Connection } from './protocol'

// Without "allow-popups" the engine itself refuses window.open and target=_blank, and still names the address.
const NO_POPUPS = 'sandbox allow-same-origin allow-scripts allow-forms allow-modals allow-downloads'

interface InterceptionOptions {
  connection: Connection
  origin: string
  /** Addresses with these schemes are answered too, but for documents. */
  schemes: string[]
  serve: PageServer
  windowOfFrame(frameId: string): Promise<ChromiumWindow | undefined>
}

/** Answers everything under the application's origin, and lets no other document load. */
export async function interceptRequests({ connection, origin, schemes, serve, windowOfFrame }: InterceptionOptions) {
  async function handle({ requestId, request, resourceType, frameId }: Protocol.Fetch.RequestPausedEvent) {
    const url = new URL(request.url)
    if (url.protocol === 'devtools:') return connection.send('Fetch.continueRequest', { requestId })
    const isDocument = resourceType === 'Document'
    const window = isDocument ? await windowOfFrame(frameId) : undefined
    // `protocol` ends in a colon, which `slice` takes off: "media:" is looked up as "media".
    const isOurs = url.origin === origin || (!isDocument && schemes.includes(url.protocol.slice(0, -1)))
    // A document of the origin is refused as well if its path is not the window's own. A window at
    // "/main" may load "/main?x=1", as the query is not compared, but not "/other".
    if (!isOurs || (window && url.pathname !== window.options.path)) {
      window?.emit('navigation-refused', request.url)
      // "Aborted" leaves the page as it is; any other reason would show an error page.
      return connection.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    }
    const { status = 200, headers = {}, body = '' } = await answer(serve, url, request)
    const responseHeaders = Object.entries(headers).map(([name, value]) => ({ name, value }))
    if (isDocument) responseHeaders.push({ name: 'content-security-policy', value: NO_POPUPS })
    // If the browser rejects the response, the request is failed instead, so that it does not stay
    // paused.
    await connection
      .send('Fetch.fulfillRequest', {
        requestId,
        responseCode: status,
        responseHeaders,
        body: Buffer.from(body).toString('base64'),
      })
      .catch(() => connection.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }))
  }

  // Listens before interception is switched on, since a request paused with no listener would wait
  // without an answer.
  connection.on('Fetch.requestPaused', (event) => void handle(event).catch(ignoreGone))
  await connection.send('Fetch.enable', {
    patterns: [
      { urlPattern: `${origin}/*` },
      ...schemes.map((scheme) => ({ urlPattern: `${scheme}://*` })),
      { urlPattern: '*', resourceType: 'Document' },
    ],
  })
}

/**
 * Header names are put in lower case so that `serve` finds them under one spelling. The body is
 * undefined when the request has no data entries. No answer from `serve` becomes 404, an error
 * 500.
 */
async function answer(serve: PageServer, url: URL, request: Protocol.Network.Request): Promise<PageResponse> {
  const headers = Object.fromEntries(
    Object.entries(request.headers).map(([name, value]) => [name.toLowerCase(), value]),
  )
  const parts = request.postDataEntries?.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'))
  try {
    return (
      (await serve({ url, method: request.method, headers, body: parts && Buffer.concat(parts) })) ?? { status: 404 }
    )
  } catch (error) {
    console.error(`[desktop] serving ${url.pathname} failed:`, error)
    return { status: 500 }
  }
}
