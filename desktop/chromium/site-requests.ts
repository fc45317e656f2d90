import type { Protocol } from 'devtools-protocol'
import { ignoreGone } from './patience'
import type { Connection } from './protocol'
import type { ChromiumSiteWindow } from './site-window'

// What a site may do in a window of its own, but for "allow-popups": the engine then refuses every new window by itself,
// and still names the address.
const NO_POPUPS = `sandbox ${[
  'allow-same-origin',
  'allow-scripts',
  'allow-forms',
  'allow-modals',
  'allow-downloads',
  'allow-pointer-lock',
  'allow-presentation',
  'allow-storage-access-by-user-activation',
  'allow-top-navigation',
].join(' ')}`

/** What happens to the requests to some origins. */
export interface OriginRule {
  origins: string[]
  /** None of them is sent. */
  isRefused?: boolean
  headers?: Record<string, string>
}

interface SiteRequestsOptions {
  connection: Connection
  /** Read anew for every request. */
  rules(): readonly OriginRule[]
  windowOfFrame(frameId: string): Promise<ChromiumSiteWindow | undefined>
}

/**
 * Keeps windows on their sites, and each request to the rules of its origin. Call the answered function to begin, and when
 * the rules changed.
 */
export function watchSiteRequests({ connection, rules, windowOfFrame }: SiteRequestsOptions) {
  type Paused = Protocol.Fetch.RequestPausedEvent

  function rulesFor({ request }: Paused) {
    const { origin } = new URL(request.url)
    return rules().filter(({ origins }) => origins.includes(origin))
  }

  function headersFor(event: Paused, userAgent: string | undefined) {
    // A window's first request is made before the window can be told its user agent.
    const added = [
      ...(userAgent ? [{ 'user-agent': userAgent }] : []),
      ...rulesFor(event).map(({ headers = {} }) => headers),
    ]
    if (!added.length) return undefined
    const headers = new Headers(event.request.headers)
    for (const [name, value] of added.flatMap((some) => Object.entries(some))) headers.set(name, value)
    return [...headers].map(([name, value]) => ({ name, value }))
  }

  async function handle(event: Paused) {
    const { requestId, request, resourceType, frameId, responseErrorReason, responseStatusCode } = event
    const window = resourceType === 'Document' ? await windowOfFrame(frameId) : undefined
    if (responseErrorReason || responseStatusCode) {
      // Where popups may open, they are judged by their first request.
      if (!window || window.site.popups || !responseStatusCode)
        return connection.send('Fetch.continueResponse', { requestId })
      const policy = { name: 'content-security-policy', value: NO_POPUPS }
      return connection.send('Fetch.continueResponse', {
        requestId,
        responseCode: responseStatusCode,
        responseHeaders: [...(event.responseHeaders ?? []), policy],
      })
    }
    if (window && !window.mayShow(new URL(request.url))) {
      window.emit('navigation-refused', request.url)
      if (window.isBlankPopup()) void window.destroy()
      // "Aborted" leaves the page as it is; any other reason would show an error page.
      return connection.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    }
    if (rulesFor(event).some(({ isRefused }) => isRefused))
      return connection.send('Fetch.failRequest', { requestId, errorReason: 'ConnectionRefused' })
    return connection.send('Fetch.continueRequest', { requestId, headers: headersFor(event, window?.userAgent) })
  }

  connection.on('Fetch.requestPaused', (event) => {
    // A request that nobody answers would keep its page waiting for ever.
    const refuse = () => connection.send('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Failed' })
    handle(event).catch(refuse).catch(ignoreGone)
  })
  return async () => {
    const origins = rules().flatMap((rule) => rule.origins)
    await connection.send('Fetch.enable', {
      patterns: [
        { urlPattern: '*', resourceType: 'Document' },
        { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
        ...[...new Set(origins)].map((origin) => ({ urlPattern: `${origin}/*` })),
      ],
    })
  }
}
