/*
 * Checks how requests, sign-ins and sign-outs act on one another, and what callers see of
 * refusals, limits and broken connections. No test reaches a network: each hands its own
 * `fetchImpl` to a context or to the whole adapter. Where order matters, the answers are held back
 * and given by hand, so that a test decides what overtakes what. The CSRF token is shared by all
 * contexts of the module, and is emptied before each test.
 */
import { deferred } from '@shared/async/waits'
import { waitFor } from '@tests/waits'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createWebPlatformAdapter } from '../adapter'
import { getWebCsrfToken, setWebCsrfToken } from '../transport/csrf'
import type { WebFetch } from '../transport/fetch-json'
import { createWebContext } from './context'

beforeEach(() => setWebCsrfToken(''))

const json = (body: unknown, init?: ResponseInit) => new Response(JSON.stringify(body), init)
const session = (id: string) => ({ success: true, result: { session: { user: { id } } } })
const LOGIN = '/api/vq-web/auth/login'

/** A backend whose answers a test gives one by one. */
function withHeldAnswers() {
  const held: { path: string; answer(response: Response): void; fail(error: Error): void }[] = []
  const fetchImpl: WebFetch = (path) => {
    const { promise, resolve: answer, reject: fail } = deferred<Response>()
    held.push({ path, answer, fail })
    return promise
  }
  // Takes the oldest request out of `held`, so the list afterwards shows only those that no test
  // has picked up yet. A request reaches `fetchImpl` some steps after the call, hence the waiting.
  const next = () => waitFor(() => held.shift() ?? Promise.reject(new Error('No request')))
  return { context: createWebContext({ fetchImpl }), held, next }
}

test('an answer to the previous account reaches nobody, and leaves no token', async () => {
  const { context, next } = withHeldAnswers()
  const reading = context.request('/api/vq-web/workspace')
  const workspace = await next()
  const signingIn = context.changeSession(LOGIN, {})
  // `changeSession` counts as under way from the call itself, so this request is refused before it
  // is sent. That is why the next held one is the login.
  expect(await context.request('/api/vq-web/x')).toMatchObject({ ok: false, error: { code: 'SESSION_CHANGED' } })
  const login = await next()
  login.answer(json(session('b'), { headers: { 'x-vq-csrf-token': 'of-b' } }))
  await signingIn
  // The epoch has moved from 0 to 1 by now. The fence taken at 0 is stale, and `send` returns
  // before it would accept `of-a`.
  workspace.answer(json({ secret: 1 }, { headers: { 'x-vq-csrf-token': 'of-a' } }))
  expect(await reading).toMatchObject({ ok: false, error: { code: 'SESSION_CHANGED' } })
  expect(getWebCsrfToken()).toBe('of-b')
})

test('a sign-in that fails on the way leaves the session, and the long work that waited for it goes on', async () => {
  const { context, next } = withHeldAnswers()
  context.setDraftIdentity({ user: { id: 'a' } })
  // The identity must be set before this line: setting it moves the epoch, and a fence captured
  // earlier would stay invalid for good.
  const upload = context.rawRequest('/api/vq-web/x', {}, { ...context.captureFence(), waitForAuthChange: true })
  const sent = await next()
  const signingIn = context.changeSession(LOGIN, {})
  // Answered while the login is still open, so `rawRequest` holds the response back until the
  // change has ended. The failure has status 0, not 401, so the epoch stays and the fence is valid
  // again.
  sent.answer(json({ done: true }))
  const login = await next()
  login.fail(new Error('offline'))
  expect(await signingIn).toMatchObject({ ok: false, status: 0 })
  const answer = await upload
  expect(await context.readRawJson(answer)).toEqual({ done: true })
  // The first reading has used up the fence kept for this response.
  await expect(context.readRawJson(answer)).rejects.toMatchObject({ code: 'INVALID_RESPONSE' })
})

test('sign-ins run one after the other, and each empties what the last account had', async () => {
  const { context, held, next } = withHeldAnswers()
  const seen: string[] = []
  context.onSessionReset(() => seen.push(context.getSessionScopeKey()))
  const both = Promise.all([context.changeSession(LOGIN, {}), context.changeSession(LOGIN, {})])
  const first = await next()
  // The first login has been taken out, so an empty list means that the second has not been sent.
  expect(held).toEqual([])
  first.answer(json(session('a')))
  const second = await next()
  expect(context.getSessionScopeKey()).toContain('"a"')
  second.answer(json(session('b')))
  await both
  // A reset runs after the new identity is in place, so each key begins with the incoming user's
  // id.
  expect(seen.map((key) => JSON.parse(key)[0])).toEqual(['a', 'b'])
})

test.each([
  [{ success: false, error: '没有权限' }, '没有权限'],
  [{ success: true, result: { success: false, message: '已删除' } }, '已删除'],
  [{ success: false }, 'Web request failed'],
])('%j is a refusal in spite of its good status', async (body, message) => {
  const context = createWebContext({ fetchImpl: async () => json(body) })
  expect(await context.request('/api/vq-web/x')).toMatchObject({ ok: false, status: 200, error: { message } })
  const raw = await context.rawRequest('/api/vq-web/x')
  await expect(context.readRawJson(raw)).rejects.toThrow(message)
})

test('a sign-out takes the token along, unless it brings a new one', async () => {
  const answers = [
    json(session('a'), { headers: { 'x-vq-csrf-token': 'one' } }),
    json({ success: true, csrfToken: 'two' }),
    new Response(null, { status: 204 }),
  ]
  const context = createWebContext({ fetchImpl: async () => answers.shift()! })
  await context.changeSession(LOGIN, {})
  // This token comes in the body, which is searched for one only under the auth paths.
  await context.changeSession('/api/vq-web/auth/logout', {})
  expect(getWebCsrfToken()).toBe('two')
  await context.changeSession('/api/vq-web/auth/logout', {})
  expect(getWebCsrfToken()).toBe('')
  expect(context.hasAuthenticatedSession()).toBe(false)
})

test('an action carries its fields and keeps what a failure says beyond its text', async () => {
  const sent: unknown[] = []
  const refusal = { success: false, error: '超时', code: 'LATE', canceled: true }
  const api = createWebPlatformAdapter({
    async fetchImpl(path, { body }) {
      sent.push([path, JSON.parse(String(body))])
      return json(refusal)
    },
  })
  // The fields of a record go beside `action`; a bare string, as in the next call, travels as
  // `payload`.
  expect(await api.deleteLocalProject?.({ projectId: 'p1' })).toEqual(refusal)
  await api.cancelReferenceNovelBook?.('b1')
  expect(sent).toEqual([
    ['/api/vq-web/workspace', { action: 'deleteProject', projectId: 'p1' }],
    ['/api/vq-web/corpus', { action: 'cancelReferenceNovelBook', payload: 'b1' }],
  ])
})

test('ten reports of errors leave the page in a minute, without a word of what was written', async () => {
  // Only the clock is faked, as the limit goes by it; promises and timers run as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  const bodies: string[] = []
  const api = createWebPlatformAdapter({
    async fetchImpl(_path, { body }) {
      bodies.push(String(body))
      return json({})
    },
  })
  const report = () => api.reportRendererError?.({ kind: 'renderer-error', name: '他推开门', code: '第一章' })
  for (let count = 0; count < 11; count++) await report()
  expect(bodies).toHaveLength(10)
  expect(bodies[0]).toBe('{"kind":"renderer-error","name":"Error"}')
  vi.advanceTimersByTime(60_000)
  await report()
  expect(bodies).toHaveLength(11)
  vi.useRealTimers()
})

test('a page that opens while its backend starts again waits for its author and his works', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const offline = () => Promise.reject(new TypeError('offline'))
  const works = { payload: { projects: [] } }
  // The session read uses up the first three, pausing 500 and 1500 ms between them; the workspace
  // read takes the last two.
  const answers = [offline, () => json({}, { status: 502 }), () => json(session('a')), offline, () => json(works)]
  const { getDuskmereSession, loadWorkspace } = createWebPlatformAdapter({
    fetchImpl: async () => (answers.shift() ?? offline)(),
  })
  // The call is already under way when it is passed in; running the timers then skips its pauses.
  async function read<Answer>(answer?: Promise<Answer>) {
    await vi.runAllTimersAsync()
    return answer
  }
  expect(await read(getDuskmereSession?.())).toMatchObject({ success: true, result: { user: { id: 'a' } } })
  expect(await read(loadWorkspace?.({ partial: true }))).toMatchObject({ success: true, ...works })
  // Later ones fail at once.
  answers.push(offline, () => json(session('a')))
  // A second try would have found the session queued behind the failure.
  expect(await read(getDuskmereSession?.())).toMatchObject({ success: false })
})
