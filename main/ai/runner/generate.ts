import type { ModelPort } from '@main/ports/model'
import { withLastBrace } from '@shared/ai/extract-json'
import type { AiGenerationOptions, AiGenerationResult, ReasoningEffort, StreamHandlers } from '@shared/ai/generation'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { isReasoningOnlyOutputError, ReasoningOnlyOutputError, UnusableReplyError } from '@shared/ai/reasoning-only'
import { isStructuredReviewTask } from '@shared/ai/task-kinds'
import type { AiTaskContext, PromptPair } from '@shared/ai/types'
import { asRecord, finiteNumber, isOneOf } from '@shared/values'
import { CONTINUE_REQUEST, continuedText, MAX_CONTINUATIONS, mayGoOn, unlessRefused } from '../model/continued-text'
import type { PreparedTask, TaskRun } from './task-run'

const MAX_REASONING_RECOVERIES = 2
/** A reply that the provider's filter has ended is not among them: it lacks its end. */
const ORDERLY_ENDINGS = ['stop', 'length', 'tool-calls']

interface ModelCall {
  label: string
  prompt: PromptPair
  maxTokens?: number
  effort?: ReasoningEffort
  stream?: StreamHandlers
}

/** How often the page itself has already sent this task again after an empty reply. */
function emptyFinalOutputRecoveryAttempt(context: AiTaskContext): number {
  const recovery = asRecord(context.reviewRecovery)
  return recovery.reason === 'empty-final-output' ? (finiteNumber(recovery.attempt) ?? 0) : 0
}

interface GeneratedTask extends Pick<PreparedTask, 'settings' | 'prompt' | 'maxTokens'> {
  handler: Pick<AiTaskHandler, 'outputType' | 'resolveStructuredSchema'>
  /** Absent for a prompt that no handler has built. */
  input?: PromptInput
}

const FIRST_KEY = /^[^{]{0,40}\{\s*("[^"]+")/

const beginsWithKeyOf = (text: string, other: string) => {
  const key = FIRST_KEY.exec(text)?.[1]
  return key !== undefined && key === FIRST_KEY.exec(other)?.[1]
}

/** The model calls of one run: each is logged, and what it spent is counted even when it fails. */
export function createTaskGenerator(model: ModelPort, run: TaskRun, prepared: GeneratedTask) {
  const { handler, settings, input } = prepared
  const { request, signal } = run
  const { task, context } = request
  const policy = model.resolveAssetExtractionPolicy(task, context)
  const isReview = isStructuredReviewTask(task)
  const isRecoverable = isReview || policy !== undefined
  const schema = input && handler.outputType === 'json' ? handler.resolveStructuredSchema?.(input) : undefined
  const maxTokens = policy ? Math.max(prepared.maxTokens ?? 0, policy.minimumOutputTokens) : prepared.maxTokens

  const reviewEffort = (recoveries: number) =>
    model.resolveShortDramaReviewReasoningEffort(
      settings.model,
      task,
      context,
      emptyFinalOutputRecoveryAttempt(context) + recoveries,
    )

  function send({ prompt, maxTokens, effort, stream }: ModelCall): Promise<AiGenerationResult> {
    if (stream && schema)
      return model.aiStreamObjectWithUsage(settings, prompt, stream, signal, schema, maxTokens, effort)
    if (stream) return model.aiStreamTextWithUsage(settings, prompt, stream, signal, maxTokens, effort)
    const options: AiGenerationOptions = { schema, deepSeekReasoningEffort: effort }
    if (isRecoverable) options.preferStreaming = false
    if (isReview && schema) options.deepSeekResponsesJsonSchema = true
    return model.aiGenerateTextWithUsage(settings, prompt, maxTokens, signal, options)
  }

  async function generateOnce(call: ModelCall): Promise<AiGenerationResult> {
    signal?.throwIfAborted()
    model.log.logPrompt(call.label, settings, call.prompt, task, run.usedSkills)
    run.stage = 'model-or-response'
    const sentAt = Date.now()
    const generation = await send(call)
    const { usage, finishReason, rawFinishReason } = generation
    const isEndedRecord = handler.outputType === 'json' && finishReason === 'stop'
    const text = isEndedRecord ? withLastBrace(generation.text) : generation.text
    const details = { usedSkills: run.usedSkills, finishReason, rawFinishReason }
    model.log.logResponse(call.label, settings, task, text, Date.now() - sentAt, details)
    // A repair pass would have to invent the whole result of a blank reply.
    if (!text.trim() && (isRecoverable || handler.outputType === 'json')) throw new ReasoningOnlyOutputError(usage)
    run.spend(usage)
    run.replyText = text
    run.details.finishReason = finishReason
    run.details.streamCompleted = call.stream && isOneOf(finishReason, ORDERLY_ENDINGS)
    signal?.throwIfAborted()
    return { ...generation, text }
  }

  /** Less thinking, and for an extraction more room. Nothing when another try would only repeat the last. */
  function nextRecovery(last: ModelCall, attempt: number): ModelCall | undefined {
    if (!isRecoverable || signal?.aborted || attempt > MAX_REASONING_RECOVERIES) return undefined
    const extractionEffort = last.effort === 'high' ? 'low' : 'disabled'
    const effort = policy ? extractionEffort : reviewEffort(attempt)
    if (!effort || (effort === last.effort && attempt > 1)) return undefined
    const room = policy ? Math.max(maxTokens ?? 0, policy.minimumOutputTokens * (attempt + 1)) : maxTokens
    return { ...last, label: `REASONING_RECOVERY_${attempt}`, effort, maxTokens: room }
  }

  async function generateWithReasoningOnlyRecovery(first: ModelCall): Promise<AiGenerationResult> {
    let call = first
    for (let attempt = 1; ; attempt++) {
      try {
        return await generateOnce(call)
      } catch (error) {
        if (error instanceof UnusableReplyError) run.spend(error.usage)
        if (!isReasoningOnlyOutputError(error)) throw error
        const next = nextRecovery(call, attempt)
        if (!next) throw error
        call = next
        console.warn(
          `[ai] reasoning-only output recovered inside current task | task=${task} | stage=${first.label} | attempt=${attempt} | effort=${call.effort}`,
        )
      }
    }
  }

  /** What was cut at the limit, written to its end by who knows the whole task; as it was where the line takes no more. */
  async function finish(reply: AiGenerationResult): Promise<AiGenerationResult> {
    // Bound to a schema, the model would begin a new object. Extractions and reviews go on in ways of their own.
    if (schema || isRecoverable || handler.outputType !== 'json') return reply
    const { system, user } = prepared.prompt
    let whole = reply
    for (let count = 0; mayGoOn(whole) && count < MAX_CONTINUATIONS; count++) {
      const prompt = { system, user: `${user}\n\n【上一条回答】\n${whole.text}\n\n${CONTINUE_REQUEST}` }
      const next = await generateOnce({ label: 'CONTINUE', prompt, maxTokens }).catch(unlessRefused)
      if (!next) break
      // Some models begin anew, and would do so each time.
      if (beginsWithKeyOf(next.text, reply.text)) {
        if (next.finishReason !== 'length' || next.text.length > whole.text.length) whole = next
        break
      }
      whole = { ...next, text: whole.text + continuedText(whole.text, next.text) }
    }
    run.replyText = whole.text
    return whole
  }

  return {
    finish,
    generate: (stream?: StreamHandlers) =>
      generateWithReasoningOnlyRecovery({
        label: stream ? 'STREAM' : 'GENERATE',
        prompt: prepared.prompt,
        maxTokens,
        effort: policy?.reasoningEffort ?? (isReview ? reviewEffort(0) : undefined),
        stream,
      }),
    /** The prepared prompt, with the effort that whoever prepared it asks for. */
    ask: (effort?: ReasoningEffort) =>
      generateWithReasoningOnlyRecovery({ label: 'PROMPT', prompt: prepared.prompt, maxTokens, effort }),
    /** Never streamed: its text replaces the first reply, and pages append what they are sent. */
    repair: (prompt: PromptPair) =>
      generateWithReasoningOnlyRecovery({
        label: 'REPAIR',
        prompt,
        maxTokens,
        effort: policy?.repairReasoningEffort ?? 'low',
      }),
  }
}
