import { NotAcceptedError, patientFetch } from '@main/ai/model/relay/patient-fetch'
import type { StreamFunction } from '@main/ai/model/tool-agent/types'
import { asRecord, parseJson, type UnknownRecord } from '@shared/values'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { z } from 'zod'
import { startDeadline } from '../runtime/deadline'
import { modelsWith } from '../store/testing'
import { type Dispatch, type Submission, TansyPersistenceError } from './request'
import { executeTansyModel } from './tansy-run'

/** A model that makes one call a turn, and repeats its last. */
function run(work: Submission | Dispatch, ...calls: [name: string, input: UnknownRecord][]) {
  const answers: string[] = []
  let turns = 0
  const stream: StreamFunction = async (_model, { messages }) => {
    const last = messages.at(-1)
    if (last?.role === 'toolResult') answers.push(last.text)
    const [name, input] = calls[turns++] ?? calls.at(-1)!
    const usage = { input: 1, output: 1, cacheRead: 0, cacheWrite: 0 }
    return {
      role: 'assistant',
      content: [{ type: 'toolCall', id: 'c', name, arguments: input }],
      stopReason: 'toolUse',
      usage,
    }
  }
  const told = { onFirstToken: async () => {}, onUsage: async () => {} }
  const request = { unitId: 'u', model: modelsWith('1').reading, prompt: { system: '', user: '' }, stream, ...told }
  const ended = executeTansyModel({ ...request, signal: new AbortController().signal }, work)
  return { ended, answers, turns: () => turns }
}

const saving = (changed: Partial<Submission> = {}): Submission => ({
  schema: z.number(),
  pending: ['a', 'b'],
  submit: async () => true,
  ...changed,
})
const submit = (...items: unknown[]): [string, UnknownRecord] => ['submit_decomposition', { items }]

describe('an agent run', () => {
  it('answers each item by itself, and saves none twice', async () => {
    const save = vi.fn(async () => true)
    const cases = [
      [{ unitId: 'other', data: 1 }, '单元不属于当前授权任务'],
      [{ unitId: 'a', data: '很多' }, 'number'],
      [{ unitId: 'a', data: 1, more: 'true' }, 'more必须为布尔值'],
      [{ unitId: 'a', data: 1, partId: ' ' }, 'partId必须为'],
      [{ unitId: 'a', data: 1, more: true }, '分段暂存必须提供唯一partId'],
      [{ unitId: 'a', data: 1, partId: 'p' }, '当前成果必须完整提交'],
      [{ unitId: 'a', data: 1 }, ''],
      [{ unitId: 'a', data: 1 }, ''],
      [{ unitId: 'a', data: 2 }, '已保存单元不可覆盖'],
    ] as const
    const { ended, answers } = run(
      saving({ submit: save }),
      submit(...cases.map(([item]) => item)),
      submit({ unitId: 'b', data: 2 }),
    )
    expect(await ended).toEqual(['a', 'b'])
    expect(save).toHaveBeenCalledTimes(2)
    const receipts = cases.map(([, error]) => (error ? { error: expect.stringContaining(error) } : { saved: true }))
    expect(parseJson(answers[0])).toMatchObject({ receipts, remaining: ['b'] })
  })

  it('takes single entries, lists in one text and unknown words as they are meant', async () => {
    const save = vi.fn(async () => true)
    const person = z.object({ name: z.string(), aliases: z.array(z.string()), form: z.enum(['human']).optional() })
    const schema = z.object({ cards: z.array(z.object({ people: z.array(person) })) })
    const cards = { people: { name: '林晚', aliases: '晚晚、小晚', form: '人类' } }
    const { ended } = run(saving({ schema, pending: ['a'], submit: save }), submit({ unitId: 'a', data: { cards } }))
    expect(await ended).toEqual(['a'])
    const meant = { cards: [{ people: [{ name: '林晚', aliases: ['晚晚', '小晚'] }] }] }
    expect(save).toHaveBeenCalledWith('a', meant, undefined)
  })

  it('stops at once when the storage fails, and after twelve turns when the model does', async () => {
    const broken = run(
      saving({ submit: () => Promise.reject(new TansyPersistenceError('磁盘已满')) }),
      submit({ unitId: 'a', data: 1 }),
    )
    await expect(broken.ended).rejects.toThrow('成果保存失败，已停止模型补交：磁盘已满')
    const stubborn = run(saving(), submit({}))
    await expect(stubborn.ended).rejects.toMatchObject({ code: 'REQUIRED_OUTPUT_MISSING' })
    expect([broken.turns(), stubborn.turns()]).toEqual([1, 12])
  })

  it.each([
    [10, 8],
    [15_000, 5],
  ])('answers lookups of %i characters %i times', async (characters, answered) => {
    const readEvidence = () => ({ text: '雨'.repeat(characters) })
    const { ended, answers } = run(saving({ readEvidence }), ['read_decomposition_evidence', { ref: 'r1' }])
    await expect(ended).rejects.toThrow('轮次已达上限')
    expect(answers.findIndex((answer) => answer.startsWith('查证次数已达上限'))).toBe(answered)
  })

  it('dispatches a failing child twice, and pays for no turn that could start nothing', async () => {
    const child = vi.fn(async (id: string) => (id === 'a' ? undefined : Promise.reject(new Error('失败'))))
    const assignments = ['a', 'b'].map((id) => ({ id, role: 'reader' }))
    const tasks = ['a', 'b', 'c'].map((unitId) => ({ unitId, subagent_id: 'reader' }))
    const { ended, turns } = run({ assignments, run: child }, ['spawn_subagent', { tasks }])
    await expect(ended).rejects.toMatchObject({ code: 'CHILD_TASK_INCOMPLETE' })
    expect([child.mock.calls.flat(), turns()]).toEqual([['a', 'b', 'b'], 2])
  })
})

describe('waiting', () => {
  afterEach(() => void vi.useRealTimers())

  it('for a busy cloud grows to a minute and lasts a night', async () => {
    const waits: number[] = []
    const busy = () => Promise.reject(Object.assign(new Error('忙'), { statusCode: 429 }))
    const fetch = patientFetch(busy, {
      onSend: async () => {},
      onRefusal: async () => {},
      wait: async (ms) => waits.push(ms / 1000),
    })
    await expect(fetch('', { body: '{}' })).rejects.toBeInstanceOf(NotAcceptedError)
    expect(waits.slice(0, 7)).toEqual([2, 4, 8, 16, 32, 60, 60])
    expect(waits.reduce((sum, seconds) => sum + seconds)).toBe(12 * 60 * 60)
  })

  it('does not count against a deadline, nor does a night, in which some systems let the timers go on', async () => {
    vi.useFakeTimers()
    const { hold, signal } = startDeadline(900_000, '超时')
    vi.advanceTimersByTime(600_000)
    await hold(async () => vi.advanceTimersByTime(1_000_000))
    vi.setSystemTime(Date.now() + 8 * 3_600_000)
    vi.advanceTimersByTime(30_000)
    // The first look after it takes the night for a minute and a half.
    vi.advanceTimersByTime(209_999)
    expect(signal.aborted).toBe(false)
    vi.advanceTimersByTime(1)
    expect(asRecord(signal.reason).message).toBe('超时')
  })
})
