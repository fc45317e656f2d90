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

export interface HeaderRule {
  origins: string[]
  headers: Record<string, string>
}

interface SiteRequestsOptions {
  connection: Connection
  /** Read anew for every request. */
  headerRules(): readonly HeaderRule[]
  windowOfFrame(frameId: string): ChromiumSiteWindow | undefined
}

/** Keeps windows on their sites, and adds headers. Call the answered function to begin, and when the rules changed. */
export function watchSiteRequests({ connection, headerRules, windowOfFrame }: SiteRequestsOptions) {
  type Paused = Protocol.Fetch.RequestPausedEvent

  function headersFor({ request }: Paused, userAgent: string | undefined) {
    const { origin } = new URL(request.url)
    const rules = headerRules().filter(({ origins }) => origins.includes(origin))
    // A window's first request is made before the window can be told its user agent.
    const added = [...(userAgent ? [{ 'user-agent': userAgent }] : []), ...rules.map((rule) => rule.headers)]
    if (!added.length) return undefined
    const headers = new Headers(request.headers)
    for (const [name, value] of added.flatMap((some) => Object.entries(some))) headers.set(name, value)
    return [...headers].map(([name, value]) => ({ name, value }))
  }

  async function handle(event: Paused) {
    const { requestId, request, resourceType, frameId, responseErrorReason, responseStatusCode } = event
    const window = resourceType === 'Document' ? windowOfFrame(frameId) : undefined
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
    return connection.send('Fetch.continueRequest', { requestId, headers: headersFor(event, window?.userAgent) })
  }

  connection.on('Fetch.requestPaused', (event) => {
    // A request that nobody answers would keep its page waiting for ever.
    const refuse = () => connection.send('Fetch.failRequest', { requestId: event.requestId, errorReason: 'Failed' })
    handle(event).catch(refuse).catch(ignoreGone)
  })
  return async () => {
    const origins = headerRules().flatMap((rule) => rule.origins)
    await connection.send('Fetch.enable', {
      patterns: [
        { urlPattern: '*', resourceType: 'Document' },
        { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
        ...[...new Set(origins)].map((origin) => ({ urlPattern: `${origin}/*` })),
      ],
    })
  }
}
