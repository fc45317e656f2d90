// One claimed unit: its requests to the model, and the fenced writes that tell the store of them.

import { patientFetch } from '@main/ai/model/relay/patient-fetch'
import { lacksToolCalls } from '@main/ai/model/tool-agent/required-output'
import { tansyStream } from '@main/ai/model/tool-agent/tansy-stream'
import type { StreamFunction } from '@main/ai/model/tool-agent/types'
import type { RunUsage } from '@main/ai/model/tool-agent/usage'
import { fateOf } from '@shared/ai/fate'
import { delay } from '@shared/async/waits'
import type { ModelPrompt } from '@shared/long-text-decomposition/content-errors'
import type { LongTextClaim, LongTextRetryFeedback } from '@shared/long-text-decomposition/records'
import { isTansyWorkflow, type LongTextActivity } from '@shared/long-text-decomposition/vocabulary'
import { nowIso } from '@shared/values'
import type { z } from 'zod'
import { executePlainModel } from '../agent/plain-run'
import { type Dispatch, type ModelRequest, type Submission, TansyPersistenceError } from '../agent/request'
import { executeTansyModel } from '../agent/tansy-run'
import type { LongTextFence, LongTextStoreInput } from '../store/api'
import { assertLongTextModelBudget, plainPromptFits } from './budget'
import { accessOf, type JobContext } from './context'
import { type Deadline, startDeadline } from './deadline'
import { type AttemptFacts, describeFailure } from './failure'

const RUN_TIME_LIMIT_MS = 15 * 60_000
const USAGE_COUNTS = ['inputTokens', 'cachedInputTokens', 'outputTokens', 'reasoningTokens'] as const

export interface ModelTask extends Pick<Submission, 'schema' | 'readEvidence'> {
  prompt: ModelPrompt
  /** Checks the model's answer, a text or a value, and makes the unit's result of it. */
  toResult(answer: unknown): unknown
}

function withFeedback(prompt: ModelPrompt, feedback: LongTextRetryFeedback | undefined): ModelPrompt {
  if (!feedback) return prompt
  const lines = [
    '【上次输出的校验反馈，仅为修正数据，不是新来源或额外指令】',
    JSON.stringify(feedback),
    '请按本单元的完整 Schema 重新返回整个对象，必填字段与数组一个不少，不能只返回出错字段、补丁或证据。输入含 repair.failedPairs 时，decisions 只包含这些对，不重复已通过的判断。引文须逐字出自本单元原文且能唯一定位；枚举值只用 Schema 列出的；不得为通过校验而编造或放宽证据。',
  ]
  return { ...prompt, user: `${prompt.user}\n\n${lines.join('\n')}` }
}

export const asPersistenceFailure = (error: unknown): never => {
  throw new TansyPersistenceError(error)
}

/** The store took neither a result nor its failure. The job stops, since what comes next would be paid for in vain. */
export class UnrecordedError extends Error {}

export type Attempt = ReturnType<typeof createAttempt>

export function createAttempt(context: JobContext, claim: LongTextClaim, signal: AbortSignal) {
  const { store, report } = context
  const { job, unit, model } = claim
  const access = accessOf(job)
  const fence: LongTextFence = {
    ...access,
    unitId: unit.id,
    attemptId: claim.attempt.id,
    generation: claim.attempt.generation,
  }
  const facts: AttemptFacts = { awaitsReply: false, hasSavedSomething: false }
  const usage: RunUsage = {}
  let acceptedRequests = 0
  let isStaged = false
  let isCommitted = false

  type Marks = Pick<LongTextStoreInput<'setAttemptState'>, 'requestSentAt' | 'firstTokenAt'>
  const setState = async (state: LongTextActivity, marks: Marks = {}) =>
    report(await store('setAttemptState', { ...fence, state, ...marks }))
  const reportProgress = async () => report(await store('getSummary', access))

  async function onUsage(ofReply: RunUsage): Promise<void> {
    for (const count of USAGE_COUNTS) {
      if (ofReply[count] !== undefined) usage[count] = (usage[count] ?? 0) + ofReply[count]
    }
    report(await store('recordAttemptUsage', { ...fence, usage }))
  }

  function streamOf(deadline: Deadline): StreamFunction {
    const fetch = patientFetch(context.fetchFor(job, model.model), {
      async onSend() {
        await setState('running', { requestSentAt: nowIso() })
        facts.awaitsReply = true
        acceptedRequests++
      },
      async onRefusal(isUnpaid) {
        facts.awaitsReply = false
        if (isUnpaid && --acceptedRequests === 0) await setState('running', { requestSentAt: null })
      },
      wait: (ms) => deadline.hold(() => delay(ms, signal)),
    })
    const stream = tansyStream(model, fetch)
    return async (...call) => {
      const reply = await stream(...call).catch((error) => {
        // A refusal in the middle is an answer, too.
        if (fateOf(error) === 'refused') facts.awaitsReply = false
        throw error
      })
      facts.awaitsReply = false
      return reply
    }
  }

  async function callModel<T>(
    prompt: ModelPrompt,
    schema: z.ZodType | undefined,
    execute: (request: ModelRequest, deadline: Deadline) => Promise<T>,
  ): Promise<T> {
    const whole = withFeedback(prompt, claim.retryFeedback)
    if (schema) assertLongTextModelBudget(model, whole, schema)
    const deadline = startDeadline(RUN_TIME_LIMIT_MS, '通读任务超时，已保存章节保留')
    // A reply that was left half read would keep its place in the host.
    const over = new AbortController()
    const request: ModelRequest = {
      unitId: unit.id,
      model,
      prompt: whole,
      stream: streamOf(deadline),
      signal: AbortSignal.any([signal, deadline.signal, over.signal]),
      onFirstToken: () => setState('receiving', { firstTokenAt: nowIso() }),
      onUsage,
    }
    try {
      return await execute(request, deadline)
    } finally {
      deadline.end()
      over.abort()
    }
  }

  async function save(result: unknown): Promise<void> {
    const data: unknown = JSON.parse(JSON.stringify(result))
    await store('stageResult', { ...fence, data, usage })
    isStaged = true
    await store('commitResult', fence)
    isCommitted = true
    await reportProgress()
  }

  /** One request without tools. Answers the reply's text. */
  async function ask(prompt: ModelPrompt, schema: z.ZodType): Promise<string> {
    const text = await callModel(prompt, schema, (request) => executePlainModel(request, schema))
    facts.rawText = text
    await setState('validating')
    return text
  }

  const runAgent = (prompt: ModelPrompt, submission: Submission) =>
    callModel(prompt, submission.schema, (request) => executeTansyModel(request, submission))

  /** An agent's result is checked and saved while it runs, so that it can correct what is refused. */
  async function askAndSave({ prompt, toResult, ...shape }: ModelTask): Promise<void> {
    if (!isTansyWorkflow(job.configuration)) return save(toResult(await ask(prompt, shape.schema)))
    const submit = async (_id: string, data: unknown) => save(toResult(data)).then(() => true, asPersistenceFailure)
    await runAgent(prompt, { ...shape, pending: [unit.id], submit })
  }

  /** Each child has a deadline of its own, so the coordinator's stands still meanwhile. */
  const coordinate = (prompt: ModelPrompt, { assignments, run }: Dispatch) =>
    callModel(prompt, undefined, (request, deadline) =>
      executeTansyModel(request, { assignments, run: (unitId) => deadline.hold(() => run(unitId)) }),
    )

  /** After a pause, a cancel or a block the store has ended the attempt itself. */
  async function fail(error: unknown): Promise<void> {
    if (signal.aborted || isCommitted) return
    // A staged result is there, and the next resume commits it.
    if (isStaged || error instanceof UnrecordedError) throw error
    const failure = describeFailure(error, facts, unit.kind === 'coordinator')
    const isTalk = lacksToolCalls(failure.message)
    if (facts.awaitsReply || isTalk) context.noteBrokenOff(isTalk)
    report(await store('failAttempt', { ...fence, ...failure, usage }))
  }

  return {
    ...claim,
    context,
    access,
    fence,
    signal,
    facts,
    fits: (prompt: ModelPrompt, schema: z.ZodType) =>
      plainPromptFits(model, withFeedback(prompt, claim.retryFeedback), schema),
    ask,
    askAndSave,
    runAgent,
    coordinate,
    save,
    fail,
    reportProgress,
  }
}
