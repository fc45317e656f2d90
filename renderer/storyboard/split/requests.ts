// The requests of one split: how each is sent, when it is repeated, and how text that was paid for is kept.
import { AiCanceledError, AiFailedError, isAiCanceled, receivedOutputOf, streamAi } from '@renderer/ai/client'
import { fateOf, isFreeToRepeat } from '@shared/ai/fate'
import type { ScriptSplitTaskContext } from '@shared/ai/tasks/storyboard'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import type { ScriptSplitPhaseContext } from '@shared/storyboard/split-context'
import { BATCH_FORMAT_MARK, SCRIPT_SPLIT_TASK } from '@shared/storyboard/split-profiles'
import { errorMessage, isOneOf } from '@shared/values'
import type { SplitAnswer, SplitDocuments } from './documents'
import { isRetryableScriptSplitPhaseError } from './retry-rules'

/** The longest that the host accepts. A model may think for minutes before its first word. */
const SCRIPT_SPLIT_TIMEOUT_MS = 600_000
const PARTIAL_SAVE_MS = 5000
/** The first request and one retry. */
export const SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS = 2

export const SPLIT_CANCELED = '剧本拆分已取消。'
const SPLIT_FAILED = '剧本拆分失败'

export interface SplitPhase {
  /** For messages. */
  label: string
  modelKey: string
  context: ScriptSplitPhaseContext
  /** Which attempt of a loop around the phase this is. */
  attempt?: number
}

interface SplitRequester {
  taskKey: string
  skillId: string
  context: ScriptSplitTaskContext
  signal: AbortSignal
  documents: Pick<SplitDocuments, 'saveReceived' | 'keepText'>
  onProgress(): void
  warn(text: string): void
}

/** Its text is kept, and asking again would cost the author a second time. */
class PaidTextError extends Error {}

/** The host has read the shots of a long batch and refused them. Whoever asked for the batch may ask once more. */
export class BatchFormatError extends Error {
  constructor(message: string) {
    super(message.replace(BATCH_FORMAT_MARK, '').trim())
  }
}

/** Copies what arrives to disk, at most every five seconds and one copy after the other. */
function createPartialSaves(save: (text: string) => Promise<unknown>) {
  let text = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  let saving: Promise<unknown> = Promise.resolve()

  function saveSoFar(): void {
    timer = undefined
    const received = text
    if (!received.trim()) return
    saving = saving
      .then(() => save(received))
      .catch((error) => console.warn('[script-split] failed to save received stream text:', errorMessage(error)))
  }

  return {
    add(delta: string): void {
      text += delta
      timer ??= setTimeout(saveSoFar, PARTIAL_SAVE_MS)
    },
    async settle(): Promise<void> {
      clearTimeout(timer)
      await saving
    },
  }
}

export function createSplitRequests(run: SplitRequester) {
  const { signal, documents } = run
  /** Whoever began the run anew would pay for it a second time. */
  let isPaid = false

  async function stream({ modelKey, context }: SplitPhase, attempt: number): Promise<SplitAnswer> {
    const partialSaves = createPartialSaves((text) => documents.saveReceived(text, { modelKey }))
    try {
      const { text, result, meta } = await streamAi(
        {
          task: SCRIPT_SPLIT_TASK,
          clientKey: run.taskKey,
          failureText: SPLIT_FAILED,
          skillExecutionPolicy: { mode: 'required', requiredSkillIds: [run.skillId] },
          settings: {
            provider: CLOUD_PROVIDER,
            model: modelKey,
            modelSelectionMode: 'manual',
            aiDeadlineMode: 'client-controlled',
            aiTimeoutSeconds: SCRIPT_SPLIT_TIMEOUT_MS / 1000,
          },
          context: { ...run.context, ...context, scriptSplitAttempt: attempt },
        },
        {
          agent: true,
          signal,
          onProgress(event) {
            run.onProgress()
            if (event.type === 'chunk') partialSaves.add(event.delta)
          },
        },
      )
      const received = { text, meta }
      if (result?.truncated) throw new AiFailedError('剧本拆分流式输出未完整结束，请重试。', received)
      // The last copy is still to be written, and the author may stop the run meanwhile.
      await partialSaves.settle()
      if (signal.aborted) throw new AiCanceledError(received)
      return { output: result?.content ?? text, modelKey: meta.model.trim() || modelKey, meta }
    } finally {
      await partialSaves.settle()
    }
  }

  /** The failure of one request, after the text that it brought has been kept. */
  async function keepReceivedText(error: unknown, modelKey: string): Promise<Error> {
    const reason = isAiCanceled(error) ? SPLIT_CANCELED : errorMessage(error, SPLIT_FAILED)
    const { text, meta } = receivedOutputOf(error)
    if (!text.trim()) return new Error(reason)
    return new PaidTextError(await documents.keepText(reason, text, { modelKey, meta }))
  }

  /** One phase. It is asked for a second time only when the first answer had brought nothing. */
  return async function ask(phase: SplitPhase): Promise<SplitAnswer> {
    const { label, modelKey, attempt: firstAttempt = 1 } = phase
    for (let tries = 1; ; tries++) {
      const attempt = firstAttempt + tries - 1
      try {
        const answer = await stream(phase, attempt)
        isPaid = true
        if (!answer.output.trim()) throw new Error(`${label}返回正文为空`)
        return answer
      } catch (error) {
        isPaid ||= !isFreeToRepeat(error)
        const isMalformed = !signal.aborted && errorMessage(error).includes(BATCH_FORMAT_MARK)
        if (isMalformed && attempt < SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS) throw new BatchFormatError(errorMessage(error))
        const failure = await keepReceivedText(error, modelKey)
        if (isMalformed) throw new BatchFormatError(failure.message)
        if (signal.aborted) throw failure

        const isAnswered = isOneOf(fateOf(error), ['refused', 'unusable'])
        const mayRepeat =
          !isAnswered && !(failure instanceof PaidTextError) && isRetryableScriptSplitPhaseError(failure)
        if (!mayRepeat || tries === SCRIPT_SPLIT_PHASE_MAX_ATTEMPTS) {
          const summary = tries > 1 ? '同一线路已重试一次' : '未触发自动重试'
          throw new Error(`${label}失败（${summary}）：${failure.message}`, isPaid ? undefined : { cause: error })
        }
        run.warn(`${label}首次请求失败，正在使用同一线路重试一次。`)
      }
    }
  }
}
