// The runner with the real model client, against the local cloud.

import { WRITING_LINES } from '@local-cloud/routes/models'
import { withBillingProject } from '@main/cloud/headers'
import type { AiTaskKind } from '@shared/ai/task-kinds'
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { waitUntil } from '@tests/waits'
import { describe, expect, it } from 'vitest'
import { z } from 'zod'
import { startModelClient, WRITING_PATH } from './model/testing'
import { aJsonHandler, aTextHandler } from './runner/test-handlers'
import { aTaskRequest, startTestAi } from './testing'

const handlers = [
  aTextHandler('chapter-first-draft'),
  aJsonHandler('chapter-memo'),
  aJsonHandler('fulltext-prop-extract'),
]
const DRAFT = '雪停的时候，沈砚在桥洞下捡到一把剑。'.repeat(12)

describe.each(['chat-completions', 'responses'])('on a %s line', (protocol) => {
  async function start() {
    const { cloud, client, model } = await startModelClient()
    const lines = await client.fetchDuskmereWritingModels()
    const line = lines.find(({ writing }) => writing?.protocol === protocol)?.value
    const request = (task: AiTaskKind) =>
      aTaskRequest(task, { settings: { model: line, modelSelectionMode: 'manual' } })
    return { cloud, request, ...startTestAi(handlers, [], { model, withBillingProject }) }
  }

  it('streams a draft, billed to its project', async () => {
    const ai = await start()
    ai.cloud.queueReply('*', DRAFT)
    await ai.startStream(ai.request('chapter-first-draft'))
    expect(await ai.streamEnd()).toMatchObject({
      type: 'done',
      content: DRAFT,
      meta: { modelProtocol: protocol, streamCompleted: true, usage: { totalTokens: expect.any(Number) } },
    })
    let text = ''
    for (const event of ai.streamEvents()) {
      if (event.type !== 'chunk') continue
      text += event.delta
      expect(event.charCount).toBe(text.length)
    }
    expect(text).toBe(DRAFT)
    expect(ai.cloud.requestsTo(WRITING_PATH)).toMatchObject([{ body: { projectId: 'p1' } }])
  })

  it('streams a memo to its orderly end', async () => {
    const ai = await start()
    ai.cloud.queueReply('*', '{"title":"捡剑"}')
    await ai.startStream(ai.request('chapter-memo'))
    expect(await ai.streamEnd()).toMatchObject({ result: { title: '捡剑' }, meta: { streamCompleted: true } })
  })

  it.each(['chapter-first-draft', 'chapter-memo'] as const)('hangs up on a stopped %s', async (task) => {
    const ai = await start()
    ai.cloud.queueReply('*', DRAFT)
    ai.cloud.fault({ path: WRITING_PATH, stall: 'body', afterChunks: 6 })
    const streamId = await ai.startStream(ai.request(task))
    await waitUntil(() => ai.streamEvents().some(({ type }) => type === 'chunk'))
    await ai.channels.invoke('stopAiStream', { streamId })
    expect(ai.streamEvents().at(-1)).toMatchObject({ type: 'canceled', content: expect.stringMatching(/^雪停/) })
    expect(await ai.cloud.requestsTo(WRITING_PATH)[0]?.ended).toEqual({ closedByClient: true })
  })

  it.each([
    ['fails', { status: 500 }, 'error'],
    ['is stopped', { text: DRAFT, stall: 'body' }, 'canceled'],
  ] as const)('counts what a draft had spent before its continuation %s', async (_, continuation, type) => {
    const ai = await start()
    ai.cloud.queueReply('*', { text: DRAFT, cutOff: true, usage: { inputTokens: 70, outputTokens: 30 } }, continuation)
    const streamId = await ai.startStream(ai.request('chapter-first-draft'))
    await ai.cloud.waitForRequest(({ path }) => path === WRITING_PATH, 2)
    if (type === 'canceled') await ai.channels.invoke('stopAiStream', { streamId })
    expect(await ai.streamEnd()).toMatchObject({ type, meta: { status: type, usage: { totalTokens: 100 } } })
  })

  it('leaves an error run after nonsense twice', async () => {
    const ai = await start()
    ai.cloud.queueReply('*', '胡言')
    ai.cloud.queueReply('*', '乱语')
    const answer = await ai.channels.invoke('generateAi', ai.request('chapter-memo'))
    expect(answer).toMatchObject({ success: false, meta: { diagnostic: { stage: 'model-or-response' } } })
    expect(answer.result).toBeUndefined()
    expect(ai.cloud.requestsTo(WRITING_PATH)).toHaveLength(2)
  })

  it('gives an extraction of mere reasoning twice the room, once', async () => {
    const ai = await start()
    ai.cloud.queueReply('*', { text: '', reasoning: '先想一想' })
    ai.cloud.queueReply('*', { text: '', reasoning: '再想一想' })
    const answer = await ai.channels.invoke('generateAi', ai.request('fulltext-prop-extract'))
    expect(answer).toMatchObject({ error: expect.stringMatching(/^AI 上游本次只返回了思考过程/) })
    expect(answer.meta?.usage?.reasoningTokens).toBeGreaterThan(0)
    const caps = ai.cloud.requestsTo(WRITING_PATH).map(({ text }) => text.match(/"max_\w*tokens":(\d+)/)?.[1])
    expect(caps).toEqual(['12000', '24000'])
  })
})

it('counts a reply that missed its schema', async () => {
  const { cloud, model } = await startModelClient()
  const handler = aJsonHandler('chapter-memo', { resolveStructuredSchema: () => z.object({ title: z.string() }) })
  const { channels } = startTestAi([handler], [], { model })
  cloud.queueReply('*', { json: { title: 7 }, usage: { inputTokens: 70, outputTokens: 30 } })
  const settings = { model: WRITING_LINES.solChat, modelSelectionMode: 'manual' } as const
  const answer = await channels.invoke('generateAi', aTaskRequest('chapter-memo', { settings }))
  expect(answer).toMatchObject({ success: false, meta: { usage: { totalTokens: 100 } } })
})

it("lists the account's models for a page", async () => {
  const { model } = await startModelClient()
  const { channels } = startTestAi([], [], { model })
  const listed = (...ids: string[]) => ({ success: true, result: ids.map((id) => ({ id, ownedBy: '本地云' })) })
  expect(await channels.invoke('fetchModels', {})).toEqual(listed(...Object.values(WRITING_LINES)))
  expect(await channels.invoke('fetchImageModels', { imageProvider: CLOUD_IMAGE_PROVIDER })).toEqual(
    listed(CLOUD_IMAGE_MODEL),
  )
  expect(await channels.invoke('fetchImageModels', {})).toEqual({
    success: false,
    error: '图片生成暂未接入当前云端线路。',
  })
})
