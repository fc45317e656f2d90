import { toolCallsOf } from '@main/ai/model/tool-agent/agent'
import { CONTEXT_BUDGET_EXCEEDED } from '@main/ai/model/tool-agent/request-size'
import type { AssistantReply, Conversation, StreamFunction } from '@main/ai/model/tool-agent/types'
import { asRecord, type UnknownRecord } from '@shared/values'
import { expect, it } from 'vitest'
import { snapshotOf } from '../package-runner'
import { startTestJob, TEST_MODEL } from '../testing'
import { fauxStream } from './faux-stream'
import { runPackage } from './run-package'

/** A package of two chunks, with two chapters and one. `edit` may change each scripted reply, or throw. */
function start(edit: (reply: AssistantReply, conversation: Conversation) => AssistantReply) {
  const chapters = ['v1', 'v1', 'v2'].map((volume, i) => ({
    id: `c${i + 1}`,
    title: '',
    order: i + 1,
    volume,
    text: '正文',
  }))
  const { core, job, call } = startTestJob({ chapters })
  const stream: StreamFunction = async (...turn) => edit(await fauxStream(...turn), turn[1])
  const outcome = runPackage({ core: call, model: snapshotOf(TEST_MODEL), stream }, job, ['chunk:1', 'chunk:2'])
  return { outcome, stored: () => core.get(job.id) }
}

const calling = (reply: AssistantReply, name: string, ...calls: UnknownRecord[]): AssistantReply => ({
  ...reply,
  content: calls.map((args) => ({ type: 'toolCall', id: 'call', name, arguments: args })),
})

it('dispatches a unit once, and keeps the others when its agent only claims to be done', async () => {
  let turns = 0
  const { outcome, stored } = start((reply, { systemPrompt }) => {
    const tasks = (...ids: string[]) => ({ tasks: ids.map((unitId) => ({ unitId })) })
    if (systemPrompt.includes('主控')) {
      return calling(reply, 'spawn_subagent', tasks('chunk:9'), tasks('chunk:2', 'chunk:2'), {
        tasks: JSON.stringify(['chunk:1', 'chunk:2']),
      })
    }
    if (systemPrompt.includes('chunk:1')) return reply
    turns++
    return { ...reply, stopReason: 'stop', content: [{ type: 'text', text: '已完成' }] }
  })
  await expect(outcome).rejects.toThrow('模型仍未通过 submit_unit 成功提交')
  expect(turns).toBe(3)
  expect(stored()).toMatchObject({
    status: 'idle',
    usage: { attempts: 5, outputTokens: 25 },
    units: { 'chunk:1': { status: 'done' }, 'chunk:2': { status: 'pending', attempts: 1 } },
  })
})

it('asks a model that refuses the story once, and a line that does so', async () => {
  let turns = 0
  const { outcome, stored } = start((reply, { systemPrompt }) => {
    if (!systemPrompt.includes('chunk:')) return reply
    turns++
    if (systemPrompt.includes('chunk:1')) throw Object.assign(new Error('it breaches our rules'), { statusCode: 400 })
    return { ...reply, stopReason: 'stop', content: [{ type: 'text', text: '抱歉，我无法处理呼吸机超时的情节。' }] }
  })
  await expect(outcome).rejects.toThrow('模型拒绝了这次请求：it breaches')
  expect(turns).toBe(2)
  const refused = { status: 'failed', attempts: 1 }
  expect(stored().units).toMatchObject({ 'chunk:1': refused, 'chunk:2': refused })
})

it('lets a reader whose window is full begin anew with the chapters that are left', async () => {
  const given: unknown[] = []
  const { outcome } = start((reply, { systemPrompt, messages }) => {
    if (!systemPrompt.includes('chunk:1')) return reply
    if (messages.length > 1) throw new Error(CONTEXT_BUDGET_EXCEEDED)
    const submission = asRecord(toolCallsOf(reply)[0]?.arguments?.submission)
    const { chunkId, cards } = asRecord(submission.data)
    const [first, ...others] = [cards].flat()
    given.push(others.length + 1)
    return calling(reply, 'submit_unit', { ...submission, data: { chunkId, cards: [first] } })
  })
  await expect(outcome).resolves.toMatchObject({ submitted: ['chunk:1', 'chunk:2'] })
  expect(given).toEqual([2, 1])
})
