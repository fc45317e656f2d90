import { expect, it } from 'vitest'
import { inspectVideoHistoryResponse } from './history'
import { registerIdempotency } from './idempotency'
import { getVideoPollIntervalMs, pollVideoResult } from './polling'
import { GENERATE_PATH, jimengRequest } from './requests'
import { serveJimeng } from './testing'

const service = await serveJimeng()

/**
 * Submits an empty order and takes the id of the newest submission, which is this one.
 */
async function submit(): Promise<string> {
  await jimengRequest('POST', GENERATE_PATH, service.sessionId, { data: {} })
  return service.submissions.at(-1)!.historyId
}

it('waits for the video, from the thirteenth question on in both ways', async () => {
  service.holdsRecords = true
  const historyId = await submit()
  service.requests.length = 0
  const statuses: [number, number][] = []
  const onStatus = (status: number, count: number) => {
    statuses.push([status, count])
    // The record is released during the fifteenth status, so the poll can end only after that.
    if (count === 15) service.release()
  }
  const url = await pollVideoResult(historyId, service.sessionId, { onStatus })
  expect(url).toBe(`${service.origin}/results/${historyId}.mp4?sign=1`)
  expect(statuses.at(-1)).toEqual([20, 15])
  // Positions count from one over all requests since the log was cleared: the 13th and the 15th
  // went to get_history_records, the 14th did not.
  const other = service.requests.flatMap((request, index) =>
    request.endsWith('get_history_records') ? [index + 1] : [],
  )
  expect(other).toEqual([13, 15])
})

it('ends with the reason or a cancellation, and lets go of what is still in the making after its time', async () => {
  const { sessionId } = service
  service.failCode = '2038'
  await expect(pollVideoResult(await submit(), sessionId)).rejects.toThrow('视频生成失败: 2038')
  // The id was never submitted, so the code shows that the cancellation wins over a video that
  // cannot be found.
  const cancelled = pollVideoResult('h', sessionId, { shouldCancel: () => true })
  await expect(cancelled).rejects.toMatchObject({ code: 'VIDEO_GENERATION_CANCELLED' })

  service.holdsRecords = true
  const historyId = await submit()
  service.requests.length = 0
  // The deadline of 1 has long passed, yet one request is still made: the poll asks before it
  // gives up.
  const late = pollVideoResult(historyId, sessionId, { deadlineAtMs: 1 })
  await expect(late).rejects.toMatchObject({ code: 'VIDEO_OUT_OF_REACH', message: expect.stringContaining('12 小时') })
  expect(service.requests).toHaveLength(1)
})

it('lets go of a video that the SessionID cannot reach', async () => {
  const historyId = await submit()
  // The keys are SessionIDs, one of another account and one whose login has ended, each with the
  // reason that the message must contain.
  const reasons = { [service.otherSessionId]: '查不到这个视频。', expired: '请求失败: login required (错误码: 1015)' }
  for (const [sessionId, reason] of Object.entries(reasons)) {
    service.requests.length = 0
    // Its login may have ended while the computer slept.
    const asked = pollVideoResult(historyId, sessionId, { deadlineAtMs: 1 }).catch((error) => error)
    expect(await asked).toMatchObject({ code: 'VIDEO_OUT_OF_REACH', message: expect.stringContaining(reason) })
    // Both ways of asking are tried before the poll lets go. Later requests are not looked at.
    expect(service.requests.slice(0, 2)).toEqual([
      'POST /mweb/v1/get_history_by_ids',
      'POST /mweb/v1/get_history_records',
    ])
  }
})

it('bears with a connection that fails, also past the deadline', async () => {
  const historyId = await submit()
  service.cutPath = '/mweb/v1/get_history_by_ids'
  // The first status repairs the connection, so the video is found only if the poll goes on after
  // the failed request.
  const onStatus = () => {
    service.cutPath = undefined
  }
  expect(await pollVideoResult(historyId, service.sessionId, { onStatus, deadlineAtMs: 1 })).toContain(historyId)
})

const video = (urls: object) => [{ video: urls }]
/**
 * Here the status is text, while other rows use numbers; both have to be understood.
 */
const done = { status: '50', item_list: video({ url: 'https://v/1' }) }

// A record counts if its id or its name in the answer matches, or if it is the only one, even with
// id 9. Two records without ids are ambiguous and give "missing". In the last row three addresses
// lead to sound, told by the mime type, the ending in capitals and the file name, so the fourth is
// taken.
it.each([
  [
    'by its id',
    {
      history_list: [
        { id: 2, status: 20 },
        { ...done, history_id: 1 },
      ],
    },
    'completed',
    'https://v/1',
  ],
  ['as the only record', { result: { history_records: [{ ...done, id: 9 }] } }, 'completed', 'https://v/1'],
  ['by its name', { data: { 1: done } }, 'completed', 'https://v/1'],
  ['not among others', { history_list: [done, done] }, 'missing', undefined],
  ['still in the making', { 1: { status: 42 } }, 'processing', undefined],
  [
    'without the sound',
    {
      1: {
        status: 50,
        items: video({
          transcoded_video: { origin: { video_url: 'https://v/a?mime=audio_mp4' } },
          play_url: 'https://v/a.MP3?x=1',
          download_url: 'https://v/a?filename=a.m4a',
          url: 'https://v/4',
        }),
      },
    },
    'completed',
    'https://v/4',
  ],
])('finds the record %s', (_how, answer, state, url) => {
  // The address is compared only in rows that give one.
  expect(inspectVideoHistoryResponse(answer, '1')).toMatchObject({ state, ...(url && { url }) })
})

it('asks less and less often', () => {
  const minute = 60_000
  const waits = [
    getVideoPollIntervalMs(0, 0),
    getVideoPollIntervalMs(3 * minute, 1),
    getVideoPollIntervalMs(40 * minute, 9),
  ]
  // The wait grows with the time passed: 5 seconds at the start, 30 after 3 minutes and 120 after
  // 40 minutes.
  expect(waits).toEqual([5000, 30_000, 120_000])
})

it('remembers the last 500 keys', () => {
  // This registers 501 keys, k0 to k500, one more than are kept, so k0 is pushed out.
  for (let index = 0; index <= 500; index++) expect(registerIdempotency(`k${index}`, `s${index}`)).toBeUndefined()
  // k1 is asked before k0, because registering k0 anew could push out k1.
  expect(registerIdempotency('k1', 'other')).toBe('s1')
  expect(registerIdempotency('k0', 'again')).toBeUndefined()
})
