/*
 * Pins down with vitest how the canvas checks paths and ids, words errors for the author and cuts
 * a storyboard into shots. The tables run one assertion per row, so a rule is extended by adding a
 * row. For errors, the tests follow a failure from its raw value through code, status and wording
 * to a payload, and then pass that payload through the wording again. Each test builds its own
 * values, and FALLBACK is the one input that several share.
 */
import { expect, test } from 'vitest'
import { vqCanvasAssetReferenceSchema } from './asset-reference'
import { storyboardShots } from './cloud-canvas'
import { connectionErrorFields } from './errors/connection'
import { canvasErrorDetail, canvasErrorMessage } from './errors/message'
import { normalizeCanvasNodeError } from './errors/node-error'
import { localizeCanvasErrorPayload } from './errors/payload'
import { isAllowedCanvasLocalMediaPath } from './local-media'
import { vqCanvasScopeSchema } from './scope'

/**
 * Stands in where neither the error's own code nor its text gives a better one.
 */
const FALLBACK = { fallbackCode: 'CANVAS_AGENT_CLOUD_FAILED', fallbackMessage: '砚舟画布助手 云端请求失败。' }

// Repeated and backward slashes still count as the folder, while an encoded "..", an encoded null
// byte and a malformed escape are refused. "/outputs" shares only its first letters with
// "/output", so a bare prefix comparison would fail here.
test.each([
  ['/output/a.png', true],
  ['//output//a.png', true],
  ['\\library\\media\\a.png', true],
  ['/output/%2e%2e/secret', false],
  ['/output/a%00.png', false],
  ['/output/%zz', false],
  ['/outputs/a.png', false],
  ['output/a.png', false],
])('the canvas may read its own "%s": %s', (path, isAllowed) => {
  expect(isAllowedCanvasLocalMediaPath(path)).toBe(isAllowed)
})

test('ids that would name a folder elsewhere are no scope, and no asset reference names a path', () => {
  expect(vqCanvasScopeSchema.safeParse({ projectId: 'p-1', chapterId: 'c_1' }).success).toBe(true)
  expect(vqCanvasScopeSchema.safeParse({ projectId: '..', chapterId: 'c' }).success).toBe(false)

  const accepts = (referenceUrl: string) =>
    vqCanvasAssetReferenceSchema.safeParse({ assetId: 'a', kind: 'image', referenceUrl }).success
  // The schema trims before it checks, and %3A decodes to a colon, which an id may hold.
  expect(accepts(' /api/vq/assets/asset-1%3A2 ')).toBe(true)
  // Some tails fail the URL pattern itself: the empty one, a bare slash or question mark, and
  // escapes without two hex digits. "a%2fb" and "%2e%2e" pass the pattern and are refused only
  // after decoding, as a slash and as "..".
  for (const tail of ['', 'a/b', 'a?b', 'a%2fb', 'a%5Cb', 'a..b', 'a%2', 'a%zz', '%2e%2e']) {
    expect(accepts(`/api/vq/assets/${tail}`), tail).toBe(false)
  }
  // The schema is a strict object, so an unknown key such as `path` fails the whole reference
  // instead of being dropped.
  expect(vqCanvasAssetReferenceSchema.safeParse({ assetId: 'a', kind: 'image', path: '/a' }).success).toBe(false)
})

// The anchors carry much of the meaning. "^…$" on plain progress texts proves that no advice is
// added, and a message that already has its advice gets no second one. The request id "req-1" is
// appended, but "a b c d" is not: there the text must end with the advice.
test.each([
  [{ code: 'RATE_LIMIT', message: 'slow down' }, /限流。\n处理办法：减少同时生成的数量/],
  [{ code: 'CLOUD_RECEIPT_INVALID', message: '素材登记失败' }, /^素材登记失败\n处理办法：云端素材服务返回异常/],
  [
    '所选线路密钥额度不足，请到服务商后台检查密钥额度。',
    /^所选线路密钥额度不足。\n处理办法：请联系管理员补充该线路的密钥额度/,
  ],
  ['网络中断，正在核对原任务', /\n处理办法：请保持应用联网并保留原节点/],
  ['视频正在生成', /^视频正在生成$/],
  ['保存位置选择失败', /^保存位置选择失败$/],
  [
    { message: '云端已拒绝\n处理办法：改提示词', requestId: 'req-1' },
    /^云端已拒绝\n处理办法：改提示词（请求ID：req-1）$/,
  ],
  [{ message: '参数有误', requestId: 'a b c d' }, /组，联系管理员。$|联系管理员。$/],
  [new Error('MANAGED_REFERENCE_TOO_LARGE'), /^素材超过大小上限。\n处理办法：将素材压缩到/],
  [new Error('fetch failed'), /^网络连接异常.+\n处理办法：检查电脑网络/],
  [new Error('Seed 7 is odd'), /^画布请求没有完成。（Seed 7 is odd）\n处理办法：请保留原节点/],
])('tells the author what %j means and what to do', (value, message) => {
  expect(canvasErrorMessage(value)).toMatch(message)
})

test('a failure that leaves twice is worded once, and keeps its secrets', () => {
  // Every secret contains the same word, "plum", so that one search through the finished payload
  // finds a leak from any of them.
  const error = Object.assign(
    new Error(
      '上传失败 https://cdn.example/a?sign=plum authorization: Bearer plum, data:image/png;base64,plum sk-plum',
    ),
    { requestId: 'req-77', submissionState: 'not-submitted', retryable: true, cause: new Error('socket hang up') },
  )
  const payload = normalizeCanvasNodeError(error, FALLBACK)
  // The text fits no rule for a code, so the fallback applies, and its status is the default 502.
  // The code alone would not be retryable; the error's own flag makes it so.
  expect(payload).toMatchObject({
    code: 'CANVAS_AGENT_CLOUD_FAILED',
    status: 502,
    retryable: true,
    requestId: 'req-77',
    submissionConfirmed: false,
    generationFailureConfirmed: false,
  })
  expect(payload.message).toContain('上传失败 [url] authorization=[redacted], [media-data] [key]\n处理办法：')
  expect(payload.errorDetail).toMatch(/ ← socket hang up$/)
  expect(JSON.stringify(payload)).not.toContain('plum')
  // Wording a finished payload again must change nothing, or the advice would pile up at each
  // layer that it passes.
  expect(localizeCanvasErrorPayload(payload, payload.status)).toEqual(payload)
})

// "429" counts only as a whole word, so "14290" falls through to the fallback. A status of 200 on
// a failure gives way to the one of the code, here 402, and a status inside `error` wins over the
// outer 500.
test.each([
  [
    { code: 'auth_session_expired', message: '过期' },
    { code: 'AUTH_SESSION_EXPIRED', status: 401 },
  ],
  [new Error('upstream said 429'), { code: 'RATE_LIMIT', status: 429, retryable: true }],
  [new Error('task 14290 is lost'), { code: 'CANVAS_AGENT_CLOUD_FAILED', status: 502, retryable: false }],
  [
    { status: 200, message: '余额不足' },
    { code: 'INSUFFICIENT_BALANCE', status: 402 },
  ],
  [{ error: { message: 'no', httpStatus: 409 }, status: 500 }, { status: 409 }],
  [
    Object.assign(new Error('MANAGED_VIDEO_DURATION_INVALID'), { submissionState: 'not-submitted', status: 400 }),
    { status: 400, submissionState: 'not-submitted', message: expect.stringMatching(/^所选模型不支持这个时长。\n/) },
  ],
  [undefined, { code: 'CANVAS_AGENT_CLOUD_FAILED', message: expect.stringContaining(FALLBACK.fallbackMessage) }],
])('gives %j its code and status', (error, payload) => {
  expect(normalizeCanvasNodeError(error, FALLBACK)).toMatchObject(payload)
})

test('a payload is changed only when it tells of a failure', () => {
  const done = { status: 'succeeded', error: '', message: 'ok' }
  // `toBe` asks for the very same object: a success is handed back without a copy.
  expect(localizeCanvasErrorPayload(done, 200)).toBe(done)
  // The HTTP status is 200 here, so `success: false` alone marks the failure. The code stays in
  // `error` for programs, and the wording goes into `message`.
  expect(localizeCanvasErrorPayload({ success: false, error: 'CANVAS_LOGIN_REQUIRED' }, 200)).toEqual({
    success: false,
    error: 'CANVAS_LOGIN_REQUIRED',
    message: expect.stringContaining('处理办法：先确认应用账号是否已登录'),
  })
  const failed = localizeCanvasErrorPayload({ status: 'failed', fail_reason: '内容违规', error: '内容违规' }, 200)
  // One matcher serves three fields, since the reason, the error and the added message must all be
  // worded alike.
  const text = expect.stringMatching(/^内容违规\n处理办法：这是线路的内容审核拒绝/)
  expect(failed).toEqual({ status: 'failed', fail_reason: text, error: text, message: text })
})

test('causes are told once each, also when they go round in a circle', () => {
  // Three links, two of them with the same text. The detail names that text once, and the code is
  // found on the innermost link, a plain object.
  const outer = new Error('外层', { cause: new Error('外层', { cause: { code: 'ETIMEDOUT', message: '内层' } }) })
  expect(canvasErrorDetail(outer)).toBe('外层 ← ETIMEDOUT 内层')
  expect(connectionErrorFields(outer)).toEqual({ errorKind: 'timeout', errorCode: 'ETIMEDOUT' })
  const circle = Object.assign(new Error('自己'), { authReason: 'refresh-rejected', code: 'AUTH_SESSION_EXPIRED' })
  // The error is its own cause, so a walk that did not remember its links would not end by itself.
  circle.cause = circle
  expect(canvasErrorDetail(circle)).toBe('AUTH_SESSION_EXPIRED 自己')
  expect(connectionErrorFields(circle)).toMatchObject({ errorKind: 'authentication', authReason: 'refresh-rejected' })
})

test('the canvas in a browser shows all that a video is ordered with', () => {
  // The section before the first video holds for all videos, so its style line must appear in
  // front of the shot's own text.
  const text = '## 视觉与连续性锁定\n画风：冷色调\n\n## 视频编号 01｜灯\n\n周屿点灯。'
  expect(storyboardShots(text).shots).toEqual([{ title: '灯', text: '画风：冷色调\n\n周屿点灯。' }])
})
