import { WRITING_LINES } from '@local-cloud/routes/models'
import { startSignedIn } from '@main/cloud/testing'
import { createWritingGateway } from '@main/cloud/writing/gateway'
import { estimateJsonTokens } from '@shared/ai/token-estimate'
import { cloudScopeOf } from '@shared/cloud/scope'
import { type LongTextModelSnapshot, modelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { asRecord, type UnknownRecord } from '@shared/values'
import { describe, expect, it } from 'vitest'
import { createFetchBridge } from '../relay/fetch-bridge'
import { createModelRelay } from '../relay/host-relay'
import { WRITING_PATH } from '../testing'
import { createAgent, textResult } from './agent'
import { CONTEXT_BUDGET_EXCEEDED, requestSize } from './request-size'
import { createRequiredOutputGuard } from './required-output'
import { tansyModel, thinking } from './tansy-model'
import { tansyStream } from './tansy-stream'

/** An agent that reaches a local cloud through both halves of the relay. */
async function start(line: Partial<LongTextModelSnapshot> = {}) {
  const { cloud, client } = await startSignedIn()
  const ids = { catalogId: 'c', route: 'r', promptVersion: '1', schemaVersion: '1' }
  const snapshot = modelSnapshot({ ...ids, model: WRITING_LINES.chat, protocol: 'chat-completions', ...line })
  const bridge = createFetchBridge((call) => queueMicrotask(() => relay.receive(call)))
  const relay = createModelRelay({
    gateway: createWritingGateway(client.duskmereCloudFetch, () => {}),
    authorize: async () => ({ projectId: 'billed', expectedScope: cloudScopeOf(await client.ensureDuskmereSession()) }),
    send: (answer) => queueMicrotask(() => bridge.receive(answer)),
  })
  const saved: UnknownRecord[] = []
  const failures: unknown[] = []
  const save = (args: UnknownRecord) => {
    if (!args.name) throw new Error('缺少名称')
    saved.push(args)
    return textResult({ saved: true }, args.last === true)
  }
  const tools = [{ name: 'save', label: '保存', description: '保存', parameters: { type: 'object' }, execute: save }]
  const fetch = bridge.forJob({ id: 'job', projectId: 'claimed' }, snapshot.model)
  const agent = createAgent({
    systemPrompt: '规则',
    model: tansyModel(snapshot),
    thinkingLevel: thinking(snapshot),
    tools,
    stream: tansyStream(snapshot, fetch, (error) => failures.push(error)),
  })
  const bodies = () => cloud.requestsTo(WRITING_PATH).map(({ body }) => asRecord(body.requestBody))
  return { cloud, agent, tools, saved, failures, bodies }
}

const call = (input: unknown) => ({ name: 'save', arguments: input })

describe('a tool agent behind the relay', () => {
  it.each([
    [{ systemRole: 'developer' }, { max_tokens: 32_000, reasoning_effort: 'high' }, '"role":"developer"'],
    [{ model: WRITING_LINES.deepSeek }, { thinking: { type: 'enabled' } }, '"reasoning_content":"想一想"'],
    [
      { model: WRITING_LINES.responses, protocol: 'responses', reasoningEffort: 'xhigh' },
      { store: false, reasoning: { effort: 'max' } },
      '"function_call_output"',
    ],
  ] as const)('runs calls in order, tells failures and ends when a tool says so: %o', async (line, fields, sent) => {
    const { cloud, agent, tools, saved, bodies } = await start(line)
    const first = [call({ name: '甲' }), call({}), call('{"name":"乙')]
    cloud.queueReply('*', { reasoning: '想一想', toolCalls: first }, { toolCalls: [call({ name: '甲', last: true })] })
    await agent.prompt('{"任务":"开始"}')

    expect(saved).toEqual([{ name: '甲' }, { name: '甲', last: true }])
    const [, second, ...more] = bodies()
    expect(more).toEqual([])
    expect(second).toMatchObject(fields)
    for (const text of [sent, '缺少名称', '不是完整的 JSON']) expect(JSON.stringify(second)).toContain(text)
    expect(JSON.stringify(second)).not.toContain('item_reference')
    expect(cloud.requestsTo(WRITING_PATH)[0]?.body.projectId).toBe('billed')
    const planned = requestSize({ systemPrompt: '规则', messages: agent.messages.slice(0, -2), tools })
    expect(planned.tokens).toBeGreaterThanOrEqual(estimateJsonTokens(second))
    expect(planned.bytes).toBeGreaterThanOrEqual(Buffer.byteLength(JSON.stringify(second)))
  })

  it('is reminded twice to hand in its result, then given up', async () => {
    const { cloud, agent, bodies } = await start()
    cloud.queueReply('*', '好的', { text: '我先', cutOff: true }, '完成了')
    const guard = createRequiredOutputGuard(agent, 'save')
    const decisions: unknown[] = []
    agent.subscribe((event) => {
      if (event.type === 'message_end' && event.message.role === 'assistant') {
        decisions.push(guard.inspect(event.message, false)?.kind)
      }
    })
    await agent.prompt('开始')
    expect(decisions).toEqual(['continue', 'continue', 'error'])
    expect(JSON.stringify(bodies()[2])).toContain('被截断')
  })

  it('sends nothing that cannot fit the window', async () => {
    const { agent, bodies } = await start({ contextWindow: 40_000 })
    await agent.prompt('字'.repeat(3600))
    expect(agent.lastReply()).toMatchObject({ stopReason: 'error', errorMessage: CONTEXT_BUDGET_EXCEEDED })
    expect(bodies()).toEqual([])
  })

  it('keeps the status of a refusal and does not ask again', async () => {
    const { cloud, agent, failures, bodies } = await start()
    cloud.fault({ path: WRITING_PATH, status: 429, headers: { 'retry-after': '7' } })
    await agent.prompt('开始')
    expect(failures).toMatchObject([{ statusCode: 429, retryAfterMs: 7000, responseReceived: true }])
    expect(bodies()).toHaveLength(1)
  })
})
