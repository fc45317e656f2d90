/*
 * Tests the transport modules through their exported functions, from the path rules to the watch
 * over the session. Those modules keep state between calls, so the hooks reset the token, the
 * billing project, the page head and the session storage around each test. Requests get their
 * answers from a `fetchImpl` that builds a Response, so none needs a server.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { buildVqBillingProjectHeaders, resolveBillingProject, setWebBillingProjectContext } from './billing'
import { getWebCsrfToken, setWebCsrfToken } from './csrf'
import { vqWebFetchJson } from './fetch-json'
import { officialLoginUrl, replaceWithOfficialLogin, safePath } from './official-web'
import { validateApiPath } from './paths'
import { announceWebSessionChange, watchWebSessionChanges } from './session-check'

const OFFICIAL = 'https://studio.example'

/**
 * officialWebOrigin reads this tag at each call, so a test must add it before it asks for a login
 * address.
 */
function buildFor(origin: string) {
  const meta = Object.assign(document.createElement('meta'), { name: 'official-web-origin', content: origin })
  document.head.append(meta)
}

beforeEach(() => setWebCsrfToken(''))
afterEach(() => {
  document.head.replaceChildren()
  sessionStorage.clear()
  setWebBillingProjectContext({ projectId: '', projectName: '' })
})

// Escapes are decoded repeatedly: `%252e` becomes `%2e` and then `.`, so `/api/%252e%252e/x`
// climbs out just as `/api/../x` does. A query may hold `..`, since decoding leaves it out, but
// `://` is refused anywhere.
test.each([
  ['/api/vq-web/x', true],
  ['/api/vq-web/x?next=../y', true],
  ['/api//x', false],
  ['api/x', false],
  ['/apix', false],
  ['//host/api/x', false],
  ['/api/../x', false],
  ['/api/%2e%2e/x', false],
  ['/api/%252e%252e/x', false],
  ['/api/a%5Cb', false],
  ['/api/x%', false],
  ['/api/x?to=https://host', false],
])('%s is a path of the backend: %s', (path, isAllowed) => {
  const check = expect(() => validateApiPath(path))
  if (isAllowed) check.not.toThrow()
  else check.toThrow('Invalid same-origin API path')
})

test('a project is billed by its own id, the page by its context, and a strange name bills nobody', () => {
  setWebBillingProjectContext({ projectId: 'p1', projectName: '长夜' })
  expect(resolveBillingProject()).toEqual({ projectId: 'p1', projectName: '长夜' })
  expect(resolveBillingProject({ projectId: 'p1' })).toEqual({ projectId: 'p1', projectName: '长夜' })
  expect(resolveBillingProject({ projectId: 'p2' })).toEqual({ projectId: 'p2', projectName: '' })
  expect(resolveBillingProject({ projectId: '' }).projectId).toBe('')
  expect(buildVqBillingProjectHeaders('p1', 'a\nb')).toEqual({})
  // This character takes two UTF-16 units. A limit of 100 units would keep only 50 of them, so the
  // expected 100 show that whole characters are counted.
  expect(buildVqBillingProjectHeaders('p1', '𠮷'.repeat(150))).toEqual({
    'x-vq-billing-project-id': 'p1',
    'x-vq-billing-project-name': encodeURIComponent('𠮷'.repeat(100)),
  })
})

const answerWith = (status: number, body = '', headers = {}) => ({
  fetchImpl: async () => new Response(body, { status, headers }),
})

test.each([
  [401, '', 'HTTP 401（登录状态已失效，请重新登录）', 'UNAUTHORIZED'],
  [401, '{"error":"已在别处登录，请重新登录"}', '已在别处登录，请重新登录', 'UNAUTHORIZED'],
  [426, '', '客户端协议版本过旧，请升级后重试', 'UPGRADE_REQUIRED'],
  [500, '{"message":"坏了"}', '坏了', 'HTTP_500'],
])('a refusal with status %i and the body %s reads %s', async (status, body, message, code) => {
  const answer = await vqWebFetchJson('/api/vq-web/x', answerWith(status, body))
  expect(answer).toMatchObject({ ok: false, status, error: { message, code } })
})

test('the token comes from the header of any answer, and from the body of the auth answers', async () => {
  // Outside the auth paths a token in the body is ignored, so the kept one stays empty.
  await vqWebFetchJson('/api/vq-web/x', answerWith(200, '{"csrfToken":"no"}'))
  expect(getWebCsrfToken()).toBe('')
  await vqWebFetchJson('/api/vq-web/auth/session', answerWith(200, '{"csrfToken":"body"}'))
  expect(getWebCsrfToken()).toBe('body')
  await vqWebFetchJson(
    '/api/vq-web/auth/session',
    answerWith(200, '{"csrfToken":"body"}', { 'x-vq-csrf-token': 'head' }),
  )
  expect(getWebCsrfToken()).toBe('head')
})

// The language comes from the first path segment, else from the locale. The third page is not on
// the official origin, and the fourth path decodes to `///example`, so neither gets a callback.
test.each([
  [`${OFFICIAL}/en/projects?x=1`, 'zh', `${OFFICIAL}/en/login?callbackUrl=%2Fen%2Fprojects%3Fx%3D1`],
  [`${OFFICIAL}/projects`, 'en-GB', `${OFFICIAL}/en/login?callbackUrl=%2Fprojects`],
  ['http://127.0.0.1:2000/projects', 'zh-CN', `${OFFICIAL}/zh/login`],
  [`${OFFICIAL}/%2F%2Fexample`, 'zh', `${OFFICIAL}/zh/login`],
])('from %s (%s) the login is at %s', (from, locale, login) => {
  buildFor(OFFICIAL)
  expect(officialLoginUrl(new URL(from), locale)).toBe(login)
})

test('a path that hides another site is no way back from the login', () => {
  buildFor(OFFICIAL)
  // `/%255Chost` passes two rounds of decoding before its backslash shows, and `/a%0Ab` turns out
  // to hold a line break.
  expect(['//host', '/%2F%2Fhost', '/%255Chost', '/a%0Ab'].filter(safePath)).toEqual([])
})

test('a tab sends itself to the login once in thirty seconds', () => {
  // Only the clock is faked, because the pause is measured with Date.now() and sets no timer.
  vi.useFakeTimers({ toFake: ['Date'] })
  const replace = vi.fn()
  vi.stubGlobal('location', { replace })
  replaceWithOfficialLogin('a')
  vi.advanceTimersByTime(29_999)
  replaceWithOfficialLogin('b')
  // At 29,999 ms the pause still holds; at exactly 30,000 it is over. The refused attempt must not
  // renew the mark, or this one would be refused as well.
  vi.advanceTimersByTime(1)
  replaceWithOfficialLogin('c')
  vi.unstubAllGlobals()
  vi.useRealTimers()
  expect(replace.mock.calls).toEqual([['a'], ['c']])
})

test('on the official site a changed account stops every request but the reading of the session', async () => {
  buildFor(location.origin)
  // One answer for each check, in order: the focus event takes the first, its repetition the
  // second, the storage event the third.
  const answers: (() => Promise<boolean>)[] = [
    () => Promise.reject(new Error('offline')),
    async () => true,
    async () => false,
  ]
  const stop = watchWebSessionChanges(() => answers.shift()!())
  const read = (path: string) => vqWebFetchJson(path, answerWith(200, '{}')).then(({ ok }) => ok)
  window.dispatchEvent(new Event('focus'))
  // The check that could not tell is repeated.
  expect(await read('/api/vq-web/x')).toBe(true)
  // This tab's own announcement starts no check, because the listener knows its sender. Browsers
  // fire no storage event in the window that wrote the item, so the next line plays the other tab.
  announceWebSessionChange()
  window.dispatchEvent(new StorageEvent('storage', { key: 'vq-web:session-changed' }))
  expect(await read('/api/vq-web/x')).toBe(false)
  // The state is still invalid here; the session path gets through because it skips the check.
  expect(await read('/api/vq-web/auth/session?refresh=1')).toBe(true)
  expect(answers).toEqual([])
  // Stopping sets the shared state back to valid, which an invalid one would never reach by
  // further checks.
  stop()
})
