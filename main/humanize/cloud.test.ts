import { startModelServer } from '@local-cloud/writing/testing'
import { createRunningWork } from '@main/ai/runner/running-work'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { startCloudAndClient, startSignedIn } from '@main/cloud/testing'
import { expect, it } from 'vitest'
import { humanizeTextViaCloud, registerHumanizeChannel } from './cloud'

const path = '/api/desktop/humanize'

async function open(start: typeof startCloudAndClient = startSignedIn) {
  const { cloud, client } = await start()
  const channels = createMemoryChannels()
  const work = createRunningWork()
  registerHumanizeChannel(channels, client.duskmereCloudFetch, work)
  return {
    cloud,
    client,
    work,
    rewrite: (text: string, level?: number) =>
      channels.invoke('humanizeTextCloud', { text, level, clientTaskId: 'task', projectId: 'p1' }),
  }
}

it('refuses before any request, and counts code points of the trimmed text', async () => {
  const { cloud, rewrite } = await open()
  expect(await rewrite(' ')).toMatchObject({ code: 'HUMANIZE_TEXT_REQUIRED', status: 400 })
  expect(await rewrite('字'.repeat(10_001))).toMatchObject({ code: 'HUMANIZE_TEXT_TOO_LONG' })
  expect(await rewrite('字', 2.5)).toMatchObject({ code: 'HUMANIZE_LEVEL_INVALID' })
  const text = '𠮷'.repeat(10_000)
  expect(await rewrite(` ${text}\n`)).toMatchObject({ result: { text: `${text}【示例】` } })
  expect(cloud.requestsTo(path)).toMatchObject([
    { body: { text, type: 'novel', version: 'v3', level: 3 }, headers: { 'x-vq-billing-project-id': 'p1' } },
  ])
})

it('tells each failure of the cloud by its code', async () => {
  const { cloud, client, rewrite } = await open()
  for (const [status, body, expected] of [
    [402, { code: 'QUOTA', message: '额度不足' }, { code: 'QUOTA', status: 402, error: '额度不足' }],
    [400, '不是 JSON', { code: 'HUMANIZE_CLOUD_ERROR', error: '不是 JSON' }],
    [200, '  \n', { code: 'HUMANIZE_EMPTY_RESPONSE', status: 502 }],
    [
      200,
      '抱歉，我无法改写这段内容。',
      { code: 'HUMANIZE_REFUSED', error: expect.stringContaining('无法改写这段内容') },
    ],
  ] as const) {
    cloud.fault({ path, status, body })
    expect(await rewrite('字')).toMatchObject(expected)
  }
  cloud.fault({ path, stall: 'body' })
  await expect(humanizeTextViaCloud(client.duskmereCloudFetch, { text: '字' }, { limitMs: 200 })).rejects.toThrow(
    '雾刃接口响应超时',
  )
  expect(await (await open(startCloudAndClient)).rewrite('字')).toMatchObject({
    code: 'CLOUD_SESSION_REQUIRED',
    status: 0,
  })
})

it('hangs up on the cloud once nobody waits for the text', async () => {
  const { cloud, work, rewrite } = await open()
  cloud.fault({ path, stall: 'body' })
  const answer = rewrite('原文')
  const request = await cloud.waitForRequest(path)
  expect(work.cancel('task')).toBe(true)
  expect(await answer).toMatchObject({ success: false })
  expect(await request.ended).toEqual({ closedByClient: true })
})

it('rewrites through a connected model, and never answers half a text', async () => {
  const endings = ['stop', 'length']
  const deltas = ['好的：\n<正文>\n改好', '了\n</正文>\n我动了两处。']
  const { url, bodies } = await startModelServer(() => ({ deltas, finishReason: endings.shift() }))
  const { rewrite } = await open(() => startSignedIn({ upstream: { url, model: 'own' } }))
  expect(await rewrite('原文', 5)).toMatchObject({ result: { text: '改好了' } })
  expect(bodies[0]?.messages).toMatchObject([{ content: expect.stringContaining('（5/5）') }, { content: '原文' }])
  expect(await rewrite('原文')).toMatchObject({ success: false, code: 'OUTPUT_INCOMPLETE', status: 502 })
})
