/*
 * Answers the page's questions about its account in a browser: who is signed in, signing in and
 * out, the organization and team, the models and the announcements. Reads go through `request` and
 * changes of the session through `changeSession`, both from the shared context. A session that is
 * read also sets the identity for drafts, and some expected refusals become plain answers instead
 * of failures. On the official site, its session is compared with the adapter's own before the
 * page gets one.
 */
import type { AnswerOf } from '@shared/channels'
import type { OfficialSite } from '@shared/channels/web-edition'
import {
  selectPreferredDuskmereImageModel,
  selectPreferredDuskmereVideoModel,
  selectPreferredDuskmereWritingModel,
} from '@shared/cloud/model-choice'
import type { CloudModelEntry, PublicSession } from '@shared/cloud/types'
import { asRecord, isRecord, recordList } from '@shared/values'
import type { WebContext } from './core/context'
import { askPatiently } from './core/first-reads'
import type { WebMembers } from './members'
import { getWebCsrfToken } from './transport/csrf'
import type { WebResult } from './transport/http-error'
import { isOfficialWeb } from './transport/official-origin'
import {
  clearOfficialLoginAttempt,
  currentOfficialLoginUrl,
  readOfficialSession,
  replaceWithOfficialLogin,
  syncOfficialSession,
} from './transport/official-web'
import { saveAllTabs, saveWhenAsked } from './transport/save-first'
import { watchWebSessionChanges, webSessionIdentity } from './transport/session-check'

/** `readOwnSession` asks for the account as the adapter knows it. */
function createOfficialSite(readOwnSession: () => Promise<AnswerOf<'getDuskmereSession'>>): OfficialSite {
  const loginAddress = currentOfficialLoginUrl()
  return {
    loginAddress,
    async readSession() {
      // A session that is missing at first gets one sync and a second read. Only when that brings
      // none either does the page go to the login, and the caller gets `null`.
      const session =
        (await readOfficialSession()) ?? ((await syncOfficialSession()) ? await readOfficialSession() : null)
      if (!session) {
        replaceWithOfficialLogin(loginAddress)
        return null
      }
      const answer = await readOwnSession()
      // Both sides must name the same account, or the page would work under one while the site is
      // signed in to another. The login attempt is cleared only after they agree.
      if (!answer.success || webSessionIdentity(answer.result) !== webSessionIdentity(session))
        throw new Error('读取云账号失败')
      clearOfficialLoginAttempt()
      return answer.result
    },
  }
}

const SESSION = '/api/vq-web/auth/session'

export function createAccountMembers(context: WebContext) {
  const { request, changeSession, setDraftIdentity, ok, failure, dataOf, sessionOf } = context
  const readSessionOf = ({ data }: WebResult & { ok: true }) => (sessionOf(data) || null) as PublicSession | null

  /** Nobody being signed in is an answer, not a failure. */
  async function readSession(path: string) {
    const ask = () => request(path)
    // A page that knows nobody yet takes its author for signed out when this fails.
    const answer = await (context.hasAuthenticatedSession() ? ask() : askPatiently(ask))
    // A 401 goes on as `null`, which is also set as the identity for drafts. Any other failure
    // returns here and leaves that identity as it was.
    if (!answer.ok && answer.status !== 401) return failure(answer)
    const session = answer.ok ? readSessionOf(answer) : null
    setDraftIdentity(session)
    return ok(session)
  }

  async function change(path: string, payload: unknown) {
    const answer = await changeSession(path, payload)
    if (!answer.ok) return failure(answer)
    return ok(readSessionOf(answer) as PublicSession)
  }

  return {
    officialSite: isOfficialWeb() ? createOfficialSite(() => readSession(SESSION)) : undefined,
    watchSession: (sessionOfPage, onOther) =>
      watchWebSessionChanges(async () => {
        const held = await sessionOfPage()
        // Taken after the page's session is known and before the site's is read, so that a change
        // made by this page during the read makes the fence invalid and is not reported as
        // another's.
        const fence = context.captureFence()
        const session = await readOfficialSession().catch((error: unknown) => {
          if (isOfficialWeb()) throw error
          // A cloud that is down refuses every request by itself.
          return held
        })
        // A change that this page makes itself is no other's, and waits for this check.
        const isSame = !context.isFenceValid(fence) || webSessionIdentity(session) === webSessionIdentity(held)
        if (!isSame) onOther()
        return isSame
      }),

    saveAllTabs,
    saveWhenAsked,

    getDuskmereSession: () => readSession(SESSION),
    async refreshDuskmereMe() {
      const answer = await readSession(`${SESSION}?refresh=1`)
      // The desktop's answer always has a session; a page that gets none takes the author for signed out.
      return answer as AnswerOf<'refreshDuskmereMe'>
    },
    /** Whether a sign-in from this browser may make an account. */
    async hasOwnCloud() {
      // A 401 has a body too, and `mayRegister` is read from it as well. Anything but `true` there
      // counts as no.
      const answer = await request(SESSION)
      if (!answer.ok && answer.status !== 401) return failure(answer)
      return ok(asRecord(answer.data).mayRegister === true)
    },

    async loginDuskmere(form) {
      // A login is sent only with a CSRF token. Asking for the session can bring one even when the
      // answer is 401, so that status stops the login only if there is still no token.
      if (!getWebCsrfToken()) {
        const answer = await request(SESSION)
        if (!answer.ok && (answer.status !== 401 || !getWebCsrfToken())) return failure(answer)
        if (!getWebCsrfToken()) return { success: false }
      }
      return change('/api/vq-web/auth/login', form)
    },
    async logoutDuskmere() {
      const answer = await changeSession('/api/vq-web/auth/logout', {})
      return answer.ok ? { success: true } : failure(answer)
    },
    setDuskmereScope: ({ activeOrganizationId = null, activeTeamId = null }) =>
      change('/api/vq-web/auth/scope', { activeOrganizationId, activeTeamId }),

    async fetchDuskmereModels() {
      const answer = await request('/api/user/models')
      if (!answer.ok) return failure(answer)
      const lists = asRecord(dataOf(answer.data))
      // The first name that holds an array wins, even an empty one: with `models: []` and a filled
      // `llm` the result is empty.
      const lines = (...names: string[]) =>
        recordList(names.map((name) => lists[name]).find(Array.isArray)) as unknown as CloudModelEntry[]
      const models = lines('models', 'llm')
      const imageModels = lines('imageModels', 'image')
      const videoModels = lines('videoModels', 'video')
      // A preference that the backend gives goes first, then a choice from the list. An empty list
      // gives an empty string, as there is nothing to select from.
      const preferred = (given: unknown, entries: CloudModelEntry[], select: (entries: CloudModelEntry[]) => string) =>
        typeof given === 'string' && given ? given : entries.length ? select(entries) : ''
      return ok({
        models,
        preferredModel: preferred(lists.preferredModel, models, selectPreferredDuskmereWritingModel),
        imageModels,
        preferredImageModel: preferred(undefined, imageModels, selectPreferredDuskmereImageModel),
        videoModels,
        preferredVideoModel: preferred(lists.preferredVideoModel, videoModels, selectPreferredDuskmereVideoModel),
      })
    },

    async fetchAnnouncements() {
      const answer = await request('/api/vq-web/announcements')
      // A 404 counts as having no announcements. Other failures carry an empty list too, so `data`
      // can be read either way.
      if (!answer.ok) return answer.status === 404 ? { success: true, data: [] } : { ...failure(answer), data: [] }
      const body = dataOf(answer.data)
      // The list may come bare, under `data` or under `announcements`; anything else becomes an
      // empty list.
      const list = isRecord(body) ? (body.data ?? body.announcements) : body
      return { success: true, data: Array.isArray(list) ? list : [] }
    },
  } satisfies WebMembers
}
