/*
 * Assembles the backend of the web edition from its parts, all over one database. The families
 * bring routes and named actions, which `inBackend` wraps alike: it completes the address,
 * receives an uploaded form and clears it away afterwards. The result holds these routes together
 * with the checks around them, `open`, `admit` and `authenticate`, and a `stop` for the hosts.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { RequestMember } from '@shared/channels'
import { asText } from '@shared/values'
import { HOST_ACTIONS } from '@web/members'
import type { Accounts } from '../accounts'
import { Refusal } from '../http'
import { isForm, type Route } from '../route'
import type { Account } from '../state'
import { accountRoutes } from './account'
import { aiFamily } from './ai'
import { archivesFamily } from './archives'
import { relayAs, toWebRequest, type WebBackend, type WebFamily, type WebHandler, type WebRoute } from './backend'
import { createDownloads } from './downloads'
import { createExternalJobs } from './external-jobs'
import { extractionFamily } from './extraction'
import { receiveForm } from './form'
import { assertCsrfToken, assertOwnOrigin, assertProtocol, isWebPath, type RequestHead } from './gate'
import { createWebHosts } from './hosts'
import { interfaceRoute } from './interface'
import { knowledgeFamily } from './knowledge'
import { mediaFamily } from './media'
import { createSealing } from './sealing'
import { servicesFamily } from './services'
import { createWebSessions, type SessionRequest } from './sessions'
import { shellFamily } from './shell'
import { storyboardsFamily } from './storyboards'
import { createUploadedMedia } from './uploaded-media'
import { writingFamily } from './writing'

const API = '/api/vq-web'

/** Books and videos come whole. */
const MAX_UPLOAD_BYTES = 4 * 1024 ** 3

/** By path and name: what the host answers by itself, and what the families do. */
function collectActions(families: WebFamily[]) {
  const collected = new Map<string, Map<string, WebHandler>>()
  const add = (path: string, name: string, handler: WebHandler) =>
    collected.set(path, (collected.get(path) ?? new Map<string, WebHandler>()).set(name, handler))
  // The host's own actions go in first, so that a family's handler of the same path and name takes
  // the place of the relay.
  for (const [member, path] of Object.entries(HOST_ACTIONS)) add(path, member, relayAs(member as RequestMember))
  for (const { actions = {} } of families)
    for (const [path, handlers] of Object.entries(actions))
      for (const [name, handler] of Object.entries(handlers)) add(path, name, handler)
  return [...collected].map(([path, handlers]) => ({ path, handlers }))
}

interface WebEditionOptions {
  dataDir: string
  db: SqliteDatabase
  accounts: Accounts
  cloudUrl(): string
}

/** The backend of the studio in a browser. It has no feature of its own: the host of each account answers. */
export function createWebEdition({ dataDir, db, accounts, cloudUrl }: WebEditionOptions) {
  const hosts = createWebHosts({
    directory: join(dataDir, 'web'),
    cloudUrl,
    signIn: (account, deviceId) => accounts.renewDevice(account, deviceId),
  })
  const sessions = createWebSessions(db)
  // The interface route and `open` must share this one: it draws its `life` when created, and
  // `open` refuses with 409 what was sealed for another.
  const sealing = createSealing()
  const downloads = createDownloads()
  // One object for all who take it: a part such as the service tasks adds its clean-up to
  // `projectEnds` while it is being created, so a copy with a list of its own would miss that.
  const backend: WebBackend = { dataDir, db, hosts, projectEnds: [], offerDownload: downloads.offer }
  const uploads = createUploadedMedia(backend)
  const externalJobs = createExternalJobs(backend, uploads)
  // The order counts where two families offer the same action on the same path: the later one
  // wins.
  const families = [
    writingFamily(backend),
    aiFamily(backend),
    mediaFamily(backend, uploads),
    knowledgeFamily(backend),
    archivesFamily(backend),
    extractionFamily(backend),
    storyboardsFamily(backend),
    servicesFamily(),
    shellFamily(),
    externalJobs.family,
  ]

  // A route's own `streamed` overrides the default, as it is spread after it. `path` comes after
  // the spread, so the completed address stands: `/reviews` becomes `/api/vq-web/reviews`, while
  // one under `/api/` or `/m/` stays as it is.
  const inBackend = ({ path, handle, ...route }: WebRoute): Route => ({
    streamed: 'forms',
    ...route,
    path: /^\/(?:api|m)\//.test(path) ? path : API + path,
    async handle(exchange, account) {
      const { request, body } = exchange
      // This looks at what the route itself has set, not at the default `'forms'` above. A route
      // that streams finds its body unread, with no form beside it.
      const takesForm = !route.streamed && isForm(request)
      const form = takesForm
        ? await receiveForm(body(MAX_UPLOAD_BYTES), request.headers['content-type'] ?? '')
        : undefined
      try {
        await handle(toWebRequest(backend, exchange, account, form))
      } finally {
        // Runs after a failure too. The form's files last only until the handler's promise
        // settles, so a handler must have awaited all work on them by then.
        if (form) await rm(form.folder, { recursive: true, force: true })
      }
    },
  })
  // All actions of one path share a single POST route, and the field `action` picks the handler on
  // each request.
  const actionRoutes = collectActions(families).map(({ path, handlers }) =>
    inBackend({
      method: 'POST',
      path,
      async handle(request) {
        const handler = handlers.get(asText(request.fields.action))
        if (!handler) throw new Refusal(400, '网页版没有这个操作')
        await handler(request)
      },
    }),
  )

  const familyRoutes = families.flatMap(({ routes = [] }) => routes)
  // Asked of the path as the family wrote it. Once `inBackend` has added its prefix, `/reviews`
  // would begin with `/api/` as well and count as a gateway.
  const isGateway = ({ path }: WebRoute) => path.startsWith('/api/')

  return {
    /** What a browser asks of the cloud's gateways, its account's host does, which then turns to them itself. */
    gatewayRoutes: familyRoutes.filter(isGateway).map((route): Route => ({ ...inBackend(route), browserOnly: true })),
    routes: [
      ...accountRoutes(backend, accounts, sessions),
      ...[...familyRoutes.filter((route) => !isGateway(route)), downloads.route].map(inBackend),
      ...actionRoutes,
      ...families.flatMap(({ signed = [] }) => signed),
      interfaceRoute(sealing),
    ],
    open: sealing.open,
    /** Refuses what does not come from the studio's own page. */
    admit(head: RequestHead): void {
      assertOwnOrigin(head)
      // Other addresses need only the right origin here, and neither protocol nor token.
      if (!isWebPath(head.path)) return
      assertProtocol(head)
      assertCsrfToken(head)
    },
    /** The account that is signed in in this browser. */
    authenticate(head: SessionRequest): Account | undefined {
      const account = accounts.find(sessions.accountIdOf(head) ?? '')
      // A signed-in browser must show its token on every path, also on those that `admit` lets
      // pass without one. Without an account there is no such check here, and the answer is
      // undefined.
      if (account) assertCsrfToken(head)
      return account
    },
    externalJobs: externalJobs.switches,
    stop: hosts.stop,
  }
}
