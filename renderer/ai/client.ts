// How pages talk to the AI: one-shot requests and streams, both stopped by an abort signal.
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { refusedBy } from '@shared/ai/refusal'
import type { AiContextOf, AiResultOf, TypedTaskKind } from '@shared/ai/tasks/table'
import type { AiSettingsInput, AiStreamEvent, AiTaskPayload, CutMark } from '@shared/ai/types'
import { deferred } from '@shared/async/waits'
import type { AiRunRecord } from '@shared/knowledge/types'
import { uniqueId } from '@shared/values'
import { SESSION_CHANGED } from '@shared/web-edition/session-changed'
import { whileAwaited } from './awaited'
import { noteSignOfLife } from './signs-of-life'

const AI_CALL_FAILED = 'AI 调用失败'

/** The warning for a result that is used although it is `truncated`. */
export const ANSWER_CUT = 'AI 的回答没有写完，内容可能不完整，请检查后再用'

/** The warning for a result that is used although it lacks a part, if it does. */
export const flawOf = ({ truncated, refusal }: CutMark): string | undefined =>
  refusal ? `${ANSWER_CUT}。${refusedBy(refusal).message}` : truncated && ANSWER_CUT

/** What a request had brought when it failed. The author may have paid for it. */
interface ReceivedOutput {
  text: string
  meta?: AiRunRecord
}

export class AiCanceledError extends Error {
  override readonly name = 'AiCanceledError'

  constructor(
    readonly received: ReceivedOutput = { text: '' },
    /** Why, where it was not the author. */
    readonly reason = '',
  ) {
    super('canceled')
  }
}

export class AiFailedError extends Error {
  override readonly name = 'AiFailedError'

  constructor(
    message: string,
    readonly received: ReceivedOutput,
  ) {
    super(message)
  }
}

export const isAiCanceled = (error: unknown): error is AiCanceledError => error instanceof AiCanceledError

export const receivedOutputOf = (error: unknown): ReceivedOutput =>
  error instanceof AiFailedError || isAiCanceled(error) ? error.received : { text: '' }

export interface AiRequest<Kind extends TypedTaskKind>
  extends Pick<AiTaskPayload, 'clientKey' | 'skillExecutionPolicy'> {
  task: Kind
  /** Name the `projectId`, or the run is logged under the project that is open when it ends. */
  context: AiContextOf<Kind>
  /** Laid over the app's settings for this request. */
  settings?: AiSettingsInput
  /** The error text when the host gives none. */
  failureText?: string
}

export interface AiAnswer<Result> {
  result: Result & CutMark
  meta: AiRunRecord
}

export interface AiStreamOutcome<Result> {
  /** The final text, else what was streamed; trimmed. */
  text: string
  result?: Result & CutMark
  meta: AiRunRecord
}

export type AiStreamProgress = Exclude<AiStreamEvent, { type: 'alive' | 'done' | 'error' | 'canceled' }>

interface AiStreamOptions {
  /** A text that it is aborted with goes to the host as the reason of the stop. */
  signal?: AbortSignal
  onProgress?: (event: AiStreamProgress) => void
  /** What its author knows it as, where the kind of the request tells of other work. */
  name?: string
  /** The model may use tools. Its calls and the edits that it proposes arrive as progress. */
  agent?: boolean
}

/** The kind's handler has read the model's reply into this shape. */
const resultOf = <Kind extends TypedTaskKind>(result: object) => result as AiResultOf<Kind> & CutMark

function payloadOf<Kind extends TypedTaskKind>(request: AiRequest<Kind>): AiTaskPayload {
  const { task, context, settings, clientKey, skillExecutionPolicy } = request
  return { task, context, settings: { ...useAppStore().appSettings, ...settings }, clientKey, skillExecutionPolicy }
}

interface RequestRun {
  signal?: AbortSignal
  clientTaskId?: string
}

async function generate<Kind extends TypedTaskKind>(request: AiRequest<Kind>, run: RequestRun) {
  const { signal, clientTaskId = uniqueId('task') } = run
  if (signal?.aborted) throw new AiCanceledError()
  const cancel = () => platformApi.cancelAiTask(clientTaskId).catch(() => undefined)
  signal?.addEventListener('abort', cancel)
  const unsubscribe = platformApi.onAiStreamEvent(({ streamId }) => {
    if (streamId === clientTaskId) noteSignOfLife(signal)
  })
  try {
    const answer = await whileAwaited(request, platformApi.generateAi({ ...payloadOf(request), clientTaskId }))
    const isOfEarlierSession = !answer.success && answer.code === SESSION_CHANGED
    if (signal?.aborted || isOfEarlierSession) throw new AiCanceledError()
    return answer
  } finally {
    unsubscribe()
    signal?.removeEventListener('abort', cancel)
  }
}

/** Fails with the host's sentence, or with `AiCanceledError` once the signal has aborted. */
export async function requestAi<Kind extends TypedTaskKind>(
  request: AiRequest<Kind>,
  run: RequestRun = {},
): Promise<AiAnswer<AiResultOf<Kind>>> {
  const answer = await generate(request, run)
  if (!answer.success || !answer.result) {
    const text = (!answer.success && answer.error) || request.failureText || AI_CALL_FAILED
    throw new AiFailedError(text, { text: '', meta: answer.meta })
  }
  return { result: resultOf<Kind>(answer.result), meta: answer.meta }
}

/** Like `requestAi`, but a failure that still brought something is answered with its `failure`: it was paid for. */
export async function requestAnyResult<Kind extends TypedTaskKind>(
  request: AiRequest<Kind>,
  run: RequestRun = {},
): Promise<{ result: Partial<AiResultOf<Kind>> & CutMark; failure?: string }> {
  const answer = await generate(request, run)
  const failure = answer.success ? undefined : answer.error
  if (!answer.result) {
    throw new AiFailedError(failure || request.failureText || AI_CALL_FAILED, { text: '', meta: answer.meta })
  }
  return { result: resultOf<Kind>(answer.result), failure }
}

/** Like `requestAi`, with the text as it is written. An abort also stops a stream that is only just starting. */
export async function streamAi<Kind extends TypedTaskKind>(
  request: AiRequest<Kind>,
  { signal, onProgress, name, agent }: AiStreamOptions = {},
): Promise<AiStreamOutcome<AiResultOf<Kind>>> {
  if (signal?.aborted) throw new AiCanceledError()
  const outcome = deferred<AiStreamOutcome<AiResultOf<Kind>>>()
  // Answer and events travel apart, so events may overtake the answer that names their stream.
  const early: AiStreamEvent[] = []
  let streamId = ''
  let streamed = ''

  const received = (content = '', meta?: AiRunRecord): ReceivedOutput => ({
    text: content.length >= streamed.length ? content : streamed,
    meta,
  })
  const failure = (text?: string, output = received()) =>
    new AiFailedError(text || request.failureText || AI_CALL_FAILED, output)

  function receive(event: AiStreamEvent): void {
    if (!streamId) return void early.push(event)
    if (event.streamId !== streamId) return
    noteSignOfLife(signal)
    if (event.type === 'alive') return
    if (event.type === 'chunk') streamed += event.delta
    if (event.type === 'canceled') outcome.reject(new AiCanceledError(received(event.content, event.meta)))
    else if (event.type === 'error') outcome.reject(failure(event.error, received(event.content, event.meta)))
    else if (event.type !== 'done') onProgress?.(event)
    else
      outcome.resolve({
        text: event.content.trim() || streamed.trim(),
        result: event.result && resultOf<Kind>(event.result),
        meta: event.meta,
      })
  }

  function stop(): void {
    const reason = typeof signal?.reason === 'string' ? { reason: signal.reason } : {}
    platformApi.stopAiStream({ streamId, ...reason }).catch(() => undefined)
    outcome.reject(new AiCanceledError(received()))
  }

  const unsubscribe = platformApi.onAiStreamEvent(receive)
  try {
    const started = await platformApi[agent ? 'startAiAgentStream' : 'startAiStream'](payloadOf(request))
    if (!started.success) throw failure(started.error)
    streamId = started.result.streamId
    if (signal?.aborted) stop()
    signal?.addEventListener('abort', stop)
    early.splice(0).forEach(receive)
    return await whileAwaited({ ...request, task: name ?? request.task }, outcome.promise)
  } finally {
    unsubscribe()
    signal?.removeEventListener('abort', stop)
  }
}
