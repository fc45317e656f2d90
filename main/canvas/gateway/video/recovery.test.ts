import type { CloudRequestInit } from '@main/cloud/transport/request'
import { asRecord, type UnknownRecord } from '@shared/values'
import { expect, test } from 'vitest'
import { startTestGateway, TEST_SCOPE } from '../testing'
import { fetchVideoRecoveryWithRetry, videoRecoveryQueryFailure } from './recovery-query'
import { videoClientRequestId } from './task-identity'

type Tasks = (query: URLSearchParams) => unknown

/** A gateway whose cloud answers searches for tasks like this. */
async function startRecovery(answer: Tasks) {
  const queries: URLSearchParams[] = []
  const { request } = await startTestGateway({
    options: {
      async cloudFetch(path) {
        const query = new URL(path, 'https://cloud.example').searchParams
        queries.push(query)
        const answered = answer(query)
        return answered instanceof Response ? answered : Response.json(answered)
      },
    },
  })
  async function ask(path: string, query: Record<string, string> = {}): Promise<UnknownRecord> {
    const response = await request(`/api/v2/vq/${path}?${new URLSearchParams(query)}`)
    return { ...asRecord(await response.json()), httpStatus: response.status }
  }
  return { queries, ask }
}

const idOf = (prefix: Parameters<typeof videoClientRequestId>[0]) =>
  videoClientRequestId(prefix, TEST_SCOPE.projectId, 'r-1')

test('a request finds its task on whichever line it went', async () => {
  const pool = idOf('canvas-doubao-pool')
  const record = { id: 'video-1', status: 'processing', provider: 'doubao-pool', clientRequestId: pool, createdAt: 'T' }
  const { queries, ask } = await startRecovery((query) => ({
    task: query.get('clientRequestId') === pool ? record : null,
  }))
  expect(await ask('video-recovery', { requestId: 'r-1' })).toMatchObject({
    ...{ httpStatus: 200, submitId: 'vq-doubao-pool-seedance:video-1', status: 'processing', cloudCreatedAt: 'T' },
  })
  expect(queries).toHaveLength(3)
  await ask('video-recovery', { requestId: 'r-1', modelId: 'desktop-doubao-pool-seedance-api::film' })
  expect(queries[3]?.get('clientRequestId')).toBe(pool)
  expect(await ask('video-recovery', { requestId: 'r-2' })).toMatchObject({ submitId: '', status: 'unknown' })
})

test('a task of the workflow line that was chosen from the list is followed under its short name', async () => {
  const { queries, ask } = await startRecovery(() => ({ task: { id: 'w-1', provider: 'autodl-comfyui' } }))
  expect(await ask('video-recovery', { taskId: 'w-1' })).toMatchObject({ submitId: 'vq-autodl-seedance:w-1' })
  expect(Object.fromEntries(queries[0]!)).toEqual({ recoveryTaskId: 'w-1', projectId: TEST_SCOPE.projectId })
})

test.each<[string, Record<string, string>, Tasks, object]>([
  ['video-recovery', { requestId: 'a/b' }, () => ({}), { httpStatus: 400, error: 'VIDEO_RECOVERY_IDENTITY_INVALID' }],
  ['video-recovery-tasks', { cursor: 'a/b' }, () => ({}), { httpStatus: 400 }],
  ['video-recovery', { requestId: 'r-1' }, () => ({}), { httpStatus: 503, error: 'VIDEO_RECOVERY_LOOKUP_UNAVAILABLE' }],
  [
    'video-recovery',
    { requestId: 'r-1' },
    () => ({ task: { id: 'x', clientRequestId: 'of another' } }),
    { httpStatus: 502, error: 'VIDEO_RECOVERY_IDENTITY_MISMATCH' },
  ],
  [
    'video-recovery',
    { requestId: 'r-1' },
    (query) => ({ task: { id: query.get('clientRequestId'), clientRequestId: query.get('clientRequestId') } }),
    { httpStatus: 409, code: 'VIDEO_RECOVERY_IDENTITY_AMBIGUOUS' },
  ],
  [
    'video-recovery-tasks',
    {},
    () => Response.json({ error: 'AUTH_SESSION_EXPIRED', authReason: 'refresh-rejected' }, { status: 403 }),
    { httpStatus: 403, code: 'CANVAS_LOGIN_REQUIRED', authReason: 'refresh-rejected' },
  ],
  ['video-recovery-tasks', {}, () => ({ items: [] }), { httpStatus: 503, code: 'VIDEO_RECOVERY_LOOKUP_UNAVAILABLE' }],
])('%s with %o binds no wrong task', async (path, query, answer, expected) => {
  const { ask } = await startRecovery(answer)
  expect(await ask(path, query)).toMatchObject(expected)
})

test('the list comes in pages of tasks that can be followed', async () => {
  const tasks = Array.from({ length: 60 }, (_, index) => ({
    id: index ? `t-${index}` : 'a b',
    prompt: '雾'.repeat(600),
  }))
  const { ask } = await startRecovery(() => ({ tasks, nextCursor: 'a b' }))
  const { tasks: listed, nextCursor } = await ask('video-recovery-tasks')
  expect([listed, nextCursor]).toMatchObject([{ length: 49 }, null])
  expect(listed).toMatchObject({ 0: { id: 't-1', status: 'unknown', promptExcerpt: '雾'.repeat(500) } })
})

test('a read is tried three times, a lost login once', async () => {
  const signal = new AbortController().signal
  const readWith = async (...answers: (number | Error)[]) => {
    const given: (CloudRequestInit | undefined)[] = []
    const cloudFetch = async (_path: string, init?: CloudRequestInit) => {
      const answer = answers[given.push(init) - 1] ?? 200
      if (answer instanceof Error) throw answer
      return new Response('', { status: answer })
    }
    const outcome = await fetchVideoRecoveryWithRetry(cloudFetch, '/', signal).catch(videoRecoveryQueryFailure)
    return [outcome.status, given.length]
  }
  const lost = Object.assign(new Error('登录已失效'), { code: 'AUTH_SESSION_EXPIRED' })
  const broken = Object.assign(new Error('fetch failed'), { cause: { code: 'UND_ERR_HEADERS_TIMEOUT' } })
  expect(await Promise.all([readWith(503), readWith(503, 502, 503), readWith(401), readWith(lost)])).toEqual([
    [200, 2],
    [503, 3],
    [401, 1],
    [401, 1],
  ])
  expect(await readWith(broken, broken, broken)).toEqual([504, 3])
})
