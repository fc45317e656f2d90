import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { AiLog } from '@main/ports/model'
import { logError } from '@main/support/log-error'
import { isDraftTask } from '@shared/ai/task-kinds'
import type { TaskStreamHandlers } from '@shared/ai/tools'
import type { AiStreamEventBody, AiTaskPayload } from '@shared/ai/types'
import { delay } from '@shared/async/waits'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, asText } from '@shared/values'
import type { RunRelay } from '../runner/run-relay'
import type { RunningWork } from '../runner/running-work'
import { TaskRun } from '../runner/task-run'
import type { TaskRunner } from '../runner/task-runner'
import { ActiveAiStream, type StreamOutcome } from './active-stream'
import { createScriptApprovals } from './script-approvals'
import { tellingSignsOfLife } from './signs-of-life'
import { createStreamEvents } from './stream-events'
import { readTaskRequest, recordFailure } from './task-request'

interface StreamChannelOptions {
  channels: HostChannels
  runner: Pick<TaskRunner, 'runStreamedAiTask' | 'runStreamingAgentTask'>
  knowledge: Pick<KnowledgePort, 'retrieveKnowledgeContext'>
  relay: Pick<RunRelay, 'recordRun'>
  log: Pick<AiLog, 'logAiStreamLifecycle'>
  work: Pick<RunningWork, 'run'>
}

interface OpenStream {
  stream: ActiveAiStream
  request: AiTaskPayload
  isAgentChannel: boolean
  approveScript: TaskStreamHandlers['approveScript']
  /** To the window that started the stream. */
  send(event: AiStreamEventBody): void
}

export function registerStreamChannels({ channels, runner, knowledge, relay, log, work }: StreamChannelOptions): void {
  const activeAiStreams = new Map<string, OpenStream>()
  const approvalsOf = createScriptApprovals(channels)

  async function runStream({
    stream,
    request,
    isAgentChannel,
    approveScript,
    send,
  }: OpenStream): Promise<StreamOutcome> {
    const { signal } = stream.controller
    const preparation = new TaskRun(request, undefined, signal)
    const sendProgress = (event: AiStreamEventBody) => {
      if (!(isAgentChannel && signal.aborted)) send(event)
    }
    const { handlers, streamedText } = createStreamEvents(stream, sendProgress, {
      reportsAppliedEdits: isAgentChannel,
      approveScript,
    })
    const run = isAgentChannel || isDraftTask(request.task) ? runner.runStreamingAgentTask : runner.runStreamedAiTask
    try {
      // The start answer must be on its way first: a page drops the events of a stream whose id it does not hold.
      await delay(0)
      signal.throwIfAborted()
      const { text, result, meta } = await run(request, knowledge.retrieveKnowledgeContext(request), signal, handlers)
      send({ type: 'done', content: text, result, meta: relay.recordRun(meta) })
      return 'done'
    } catch (error) {
      const { failure, meta } = recordFailure(relay, error, preparation)
      const content = streamedText()
      send(
        stream.isCanceled
          ? { type: 'canceled', content, meta }
          : { type: 'error', error: failure.message, content, meta },
      )
      return stream.isCanceled ? 'canceled' : 'error'
    }
  }

  function start(payload: AiTaskPayload, windowId: string, isAgentChannel: boolean) {
    const request = readTaskRequest(payload)
    const stream = new ActiveAiStream(request, log)
    const send = (event: AiStreamEventBody) =>
      channels.send(windowId, 'onAiStreamEvent', { streamId: stream.id, ...event })
    const open = { stream, request, isAgentChannel, approveScript: approvalsOf(windowId, send), send }
    activeAiStreams.set(stream.id, open)
    void work
      .run(() => tellingSignsOfLife(channels, windowId, stream.id, () => runStream(open)), '', stream.controller)
      .catch((error) => {
        logError('[ai-stream] stream ended without its last event:', error)
        return 'error' as const
      })
      .then((outcome) => {
        activeAiStreams.delete(stream.id)
        stream.settle(outcome)
      })
    return { success: true, result: { streamId: stream.id } } as const
  }

  channels.handle('startAiStream', (payload, { windowId }) => start(payload, windowId, false))
  channels.handle('startAiAgentStream', (payload, { windowId }) => start(payload, windowId, true))

  channels.handle('stopAiStream', async (payload) => {
    const { streamId, reason } = asRecord(payload)
    const open = activeAiStreams.get(asText(streamId))
    if (!open) return { success: false, error: '当前没有可停止的生成任务' }
    const { stream, send } = open
    if (stream.stop(reason)) {
      send({ type: 'error', error: getErrorMessage(stream.controller.signal.reason, '软校验已达到等待上限。') })
    } else {
      send({ type: 'canceled', content: '' })
    }
    await stream.settled
    return { success: true, result: { settled: true, alreadySettled: false } }
  })
}
