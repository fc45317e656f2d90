/*
 * Sends the AI requests that come back as one answer: ordinary generation, which may run many at
 * once, and the spiral bootstrap, which has one run at a time. Both capture a fence first, then go
 * through send, which waits for a turn, posts and checks that the session and the request still
 * stand. Each run has an AbortController as its handle, kept in shared state so that canceling and
 * a reset can reach it. A generation also tells the page's other parts what came with the answer,
 * whether it succeeded or was refused.
 */
import { TASK_STOPPED } from '@shared/ai/task-stopped'
import type { AnswerOf } from '@shared/channels'
import { asRecord, isRecord, type UnknownRecord } from '@shared/values'
import { SESSION_CHANGED } from '@shared/web-edition/session-changed'
import { type PreparedExtraction, prepareAssetExtractionPrompt } from '../asset-extraction/prompt'
import { normalizeWebAssetExtraction } from '../asset-extraction/step'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'
import type { WebMembers } from '../members'
import { sessionChangedError, VqWebHttpError } from '../transport/http-error'
import { gatewayBody } from './gateway-body'
import { tellRun } from './run-reports'
import { parseStructuredTaskText, resultText } from './structured-text'
import { readWebAiTask, type WebAiTask } from './task'

const GENERATE = '/api/vq-web/ai/generate'
const CANCEL = '/api/vq-web/ai/cancel'
const SPIRAL = 'spiral-bootstrap'

interface Sending {
  body: UnknownRecord
  headers?: Record<string, string>
  projectId?: string
  handle: AbortController
  fence: Fence
}

/** Requests to the AI that are answered in one piece. */
export function createAiGeneration(context: WebContext) {
  const { captureFence, assertFence, isFenceValid, rawRequest, readRawJson, request, takeLongTurn } = context
  const { notify, ok, failed, failure, staleResult, dataOf } = context
  /** By the handle that aborts it, the key of each request under way. */
  const generations = new Map<AbortController, string>()
  // The handle of the latest spiral run. A new run aborts the one before it and takes its place.
  let spiral: AbortController | undefined

  // An abort may come when nothing is listening to the signal, so it is asked for after such
  // waits.
  function assertWanted({ signal }: AbortController): void {
    if (signal.aborted) throw new Error('AI task canceled')
  }

  async function send({ body, headers, projectId, handle, fence }: Sending): Promise<unknown> {
    const { signal } = handle
    // The turn is taken before the try, so that a wait that fails leaves no turn to give back.
    // Once it is taken, the finally returns it on every way out.
    const endTurn = await takeLongTurn(signal)
    try {
      const options = {
        method: 'POST',
        headers: { 'content-type': 'application/json', ...headers },
        body: JSON.stringify(body),
        projectId,
        signal,
      }
      const answer = await readRawJson(await rawRequest(GENERATE, options, fence), fence)
      // The session may have changed or the task been canceled while the body was read. Without
      // these two checks a late answer would still reach the page.
      assertFence(fence)
      assertWanted(handle)
      return answer
    } finally {
      endTurn()
    }
  }

  // The caller has already applied dataOf once, and it is applied again here. Only a structured
  // task with text needs more work; other results go back as they are.
  function unwrapTaskResult(data: unknown, { isStructured, name, context }: WebAiTask, prepared?: PreparedExtraction) {
    const result = dataOf(data)
    const text = resultText(result)
    if (!isStructured || text === undefined) return result
    if (prepared) return normalizeWebAssetExtraction(prepared, { ...asRecord(data), ...asRecord(result), text })
    // Text that cannot be read as a record is not lost: it goes back as content beside the
    // result's other fields.
    return parseStructuredTaskText(text, name, context) ?? { ...asRecord(result), content: text }
  }

  // These four fields may stand beside the data or inside it. The outer one wins unless it is null
  // or undefined, and the rest of the data is kept around them.
  function reportOf(answer: unknown): UnknownRecord {
    const whole = asRecord(answer)
    const data = asRecord(dataOf(answer))
    const own = ['projectId', 'meta', 'stateWarnings', 'postGenerationIssues'].map((name) => [
      name,
      whole[name] ?? data[name],
    ])
    return { ...data, ...Object.fromEntries(own) }
  }

  const members = {
    async generateAi(payload) {
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      const task = readWebAiTask(payload)
      const handle = new AbortController()
      // Registered before the prompt is prepared, so that cancelTask can already reach the request
      // during that step.
      generations.set(handle, task.key)
      try {
        const prepared = task.isStructured
          ? await prepareAssetExtractionPrompt(context, task.name ?? '', task.context, task.projectId ?? '', fence)
          : undefined
        // The preparation is not given the signal, so an abort during it shows only here, before
        // anything is sent.
        assertWanted(handle)
        const answer = await send({
          body: gatewayBody(task, 'generate', prepared),
          headers: { accept: 'application/json' },
          projectId: task.projectId,
          handle,
          fence,
        })
        const report = reportOf(answer)
        tellRun(context, report, fence)
        const result = unwrapTaskResult(dataOf(answer), task, prepared)
        return { success: true, result, meta: report.meta } as AnswerOf<'generateAi'>
      } catch (error) {
        // What a failed run has brought was paid for.
        const refused = error instanceof VqWebHttpError && isFenceValid(fence) ? asRecord(error.details) : {}
        // For an error other than an HTTP one, or after a session change, the record is empty and
        // nothing is announced.
        tellRun(context, refused, fence)
        const { result, meta } = refused
        return {
          ...failed(error),
          ...(!isFenceValid(fence) && { code: SESSION_CHANGED }),
          ...(isRecord(result) && { result }),
          ...(isRecord(meta) && { meta }),
        } as AnswerOf<'generateAi'>
      } finally {
        generations.delete(handle)
      }
    },

    async spiralBootstrap(payload) {
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      // The older run is stopped before the new handle is stored. Its own promise then ends
      // through its catch.
      spiral?.abort(new Error(TASK_STOPPED))
      const handle = new AbortController()
      spiral = handle
      try {
        const { projectId } = asRecord(payload)
        const data = dataOf(
          await send({
            body: { ...asRecord(payload), task: SPIRAL },
            projectId: typeof projectId === 'string' ? projectId : undefined,
            handle,
            fence,
          }),
        )
        const { progress } = asRecord(data)
        if (progress) notify('onSpiralProgress', progress, fence)
        return ok(data) as AnswerOf<'spiralBootstrap'>
      } catch (error) {
        return failed(error)
      } finally {
        // A run that was replaced gets here after its successor has stored a handle. Clearing
        // without the comparison would put the newer run out of reach of cancelSpiralBootstrap and
        // reset.
        if (spiral === handle) spiral = undefined
      }
    },

    async cancelSpiralBootstrap() {
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      // The local request is aborted first, then the backend is asked to stop. The second step is
      // taken even when no run is known here.
      spiral?.abort(new Error(TASK_STOPPED))
      const answer = await request(CANCEL, 'POST', { task: SPIRAL }, undefined, fence)
      return answer.ok ? { success: true } : failure(answer)
    },
  } satisfies WebMembers

  return {
    members,
    cancelTask(key: string): void {
      // Several requests may carry the same key, so the loop goes on after a match. The entries
      // are removed by each request's own finally.
      for (const [handle, itsKey] of generations) if (itsKey === key) handle.abort(new Error(TASK_STOPPED))
    },
    reset(): void {
      // The spiral handle may be undefined, hence the optional call. Runs that are still unwinding
      // find their entries gone, which their finally blocks tolerate.
      for (const handle of [...generations.keys(), spiral]) handle?.abort(sessionChangedError())
      generations.clear()
      spiral = undefined
    },
  }
}
