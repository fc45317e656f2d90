import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, vi } from 'vitest'
import { ensureCredit, getTokenLiveStatusResult } from './account'
import { checkJimengResult, GENERATE_PATH, isJimengSignatureTimeoutMessage, jimengRequest } from './requests'
import { serveJimeng } from './testing'
import { formatSidGuardDate, generateCookie, generateSign, generateWebId } from './web-client'

const service = await serveJimeng()

it('introduces itself like the page of the service', () => {
  expect(generateWebId()).toMatch(/^7\d{18}$/)
  expect(formatSidGuardDate(5_184_000)).toBe('Mon, 02-Mar-1970 00:00:00 GMT')
  expect(generateCookie('abc', 0)).toMatch(
    /; sid_guard=abc%7C0%7C5184000%7CMon%2C\+02-Mar-1970\+00%3A00%3A00\+GMT; uid_tt=([\da-f]{32}); uid_tt_ss=\1; sid_tt=abc; sessionid=abc; sessionid_ss=abc; sid_tt=abc$/,
  )
  expect(generateSign('/short', 1)).toMatch(/^[\da-f]{32}$/)
})

it.each([
  [{ ret: 0, data: 'd' }, 'd'],
  [{ ret: '0', data: 'd' }, 'd'],
  [
    { ret: 'ok', data: 'd' },
    { ret: 'ok', data: 'd' },
  ],
  [{ user_id: 1 }, { user_id: 1 }],
])('takes %j out of its envelope', (body, result) => {
  expect(checkJimengResult(body)).toEqual(result)
})

it.each([
  [{ ret: 1006, errmsg: '不足' }, 'INSUFFICIENT_CREDITS', '积分不足: 不足 (错误码: 1006)'],
  [{ ret: '7', errmsg: 'Signature-Timestamp expired' }, 'JIMENG_SIGNATURE_TIMEOUT', '请求失败: '],
  [{ ret: '', errmsg: 'bad' }, 'API_ERROR', '请求失败: bad (错误码: )'],
])('reports %j', (body, code, message) => {
  expect(() => checkJimengResult(body)).toThrow(
    expect.objectContaining({ code, message: expect.stringContaining(message) }),
  )
})

it('tells a late signature from other time-outs', () => {
  const late = ['signed_time_expired', 'signe timeout', 'sign time out', '签名已超时', '已过期的签名']
  expect(late.filter(isJimengSignatureTimeoutMessage)).toEqual(late)
  expect(['timeout', 'design', '签名错误', '超时'].some(isJimengSignatureTimeoutMessage)).toBe(false)
})

it('goes by the clock of the service', async () => {
  service.clockOffsetMs = 3_600_000
  service.credit = 0
  await ensureCredit(service.sessionId)
  expect(service.credit).toBe(60)
  expect(service.requests).toEqual([
    'POST /commerce/v1/benefits/user_credit',
    'HEAD /',
    'POST /commerce/v1/benefits/user_credit',
    'POST /commerce/v1/benefits/credit_receive',
  ])
  service.clockOffsetMs = 0
  await ensureCredit(service.sessionId)
  expect(service.credit).toBe(60)
})

it.each([
  ['submission', GENERATE_PATH, 1, /连接中断.*没有自动重新提交$/],
  ['question', '/mweb/v1/get_history_by_ids', 4, /连接中断[^；]*$/],
])('repeats a %s whose answer was cut only where that costs nothing', async (_what, path, times, reason) => {
  service.cutPath = path
  await expect(jimengRequest('post', path, service.sessionId, { data: {} })).rejects.toThrow(reason)
  expect(service.requests).toEqual(Array(times).fill(`POST ${path}`))
})

it('repeats a submission that the service refused for its time, and no other', async () => {
  service.refusals = [
    { ret: '1', errmsg: 'sign timeout' },
    { ret: '2', errmsg: 'network timeout' },
  ]
  await expect(jimengRequest('POST', GENERATE_PATH, service.sessionId, { data: {} })).rejects.toThrow('network timeout')
  expect(service.submissions).toHaveLength(2)
})

it('repeats a submission that never left', async () => {
  const closed = createServer()
  await new Promise<void>((resolve) => closed.listen(0, '127.0.0.1', resolve))
  const { port } = closed.address() as AddressInfo
  await new Promise((resolve) => closed.close(resolve))
  const reallyFetch = fetch
  vi.spyOn(globalThis, 'fetch').mockImplementationOnce((_url, init) => reallyFetch(`http://127.0.0.1:${port}`, init))
  await jimengRequest('POST', GENERATE_PATH, service.sessionId, { data: {} })
  expect(service.submissions).toHaveLength(1)
})

it('trusts no connection that has been idle with a submission', async () => {
  service.hangsUpOnReuse = true
  await ensureCredit(service.sessionId)
  await jimengRequest('POST', GENERATE_PATH, service.sessionId, { data: {} })
  expect(service.submissions).toHaveLength(1)
})

it('knows whether the session is live', async () => {
  expect(await getTokenLiveStatusResult(service.sessionId)).toEqual({ valid: true, retryable: false })
  expect(await getTokenLiveStatusResult('old')).toEqual({
    valid: false,
    retryable: false,
    code: 'JIMENG_SESSION_EXPIRED',
    message: '即梦账户验证未返回用户信息',
  })
})
