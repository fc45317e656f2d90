import type { HostChannels } from '@main/channels/types'
import type { KnowledgePort } from '@main/ports/knowledge'
import type { AiLog } from '@main/ports/model'
import { logError } from '@main/support/log-error'
import { isDraftTask } from '@shared/ai/task-kinds'
import type { TaskStreamHandlers } from '@shared/ai/tools'
import type { AiStreamEventBody, AiTaskPayload } from '@shared/ai/types'
import { delay } from '@shared/async/waits'
import { getErrorMessage } from '@shared/logging/error-message'
import { sanitizeLog } from '@shared/logging/redact'
import type { SkillScriptRequest } from '@shared/skills/types'
import { asRecord, asText, uniqueId } from '@shared/values'
import type { RunRelay } from '../runner/run-relay'
import type { RunningWork } from '../runner/running-work'
import { TaskRun } from '../runner/task-run'
import type { TaskRunner } from '../runner/task-runner'
import { ActiveAiStream, type StreamOutcome } from './active-stream'
import { tellingSignsOfLife } from './signs-of-life'
import { readTaskRequest, recordFailure } from './task-request'

/** A page that was reloaded answers no more; its conversation then goes on without the script. */
const PATIENCE_MS = 10 * 60_000

/** Asks the page of a conversation whether a script may run. Only that page's answer counts. */
function createScriptApprovals(channels: HostChannels) {
  const waiting = new Map<string, { windowId: string; answer(isAllowed: boolean): void }>()

  channels.handle('answerSkillScript', (payload, { windowId }) => {
    const { approvalId, isAllowed } = asRecord(payload)
    const asked = waiting.get(asText(approvalId))
    if (asked?.windowId !== windowId) return { success: false, error: '这个脚本已不再等待确认' }
    asked.answer(isAllowed === true)
    return { success: true }
  })

  return (windowId: string, send: (event: AiStreamEventBody) => void) =>
    (request: SkillScriptRequest, signal?: AbortSignal) =>
      new Promise<boolean>((resolve) => {
        const approvalId = uniqueId('script')
        const decline = () => answer(false)
        const limit = setTimeout(decline, PATIENCE_MS)
        function answer(isAllowed: boolean): void {
          clearTimeout(limit)
          signal?.removeEventListener('abort', decline)
          waiting.delete(approvalId)
          resolve(isAllowed && !signal?.aborted)
        }
        waiting.set(approvalId, { windowId, answer })
        signal?.addEventListener('abort', decline)
        if (signal?.aborted) decline()
        else send({ type: 'script_proposed', approvalId, ...request })
      })
}

const SKILL_TEXT_TOOLS = new Map([
  ['skill_load', '已加载 Skill。'],
  ['skill_read_reference', '已读取 Skill 参考文件。'],
])

/** The text of a skill is for the model alone. */
function redactToolResultForUi(toolName: string, content: string, isError: boolean): string {
  return (!isError && SKILL_TEXT_TOOLS.get(toolName)) || sanitizeLog(content)
}

/** Turns what a run reports into stream events, and keeps the text that has been streamed. */
function createStreamEvents(
  stream: Pick<ActiveAiStream, 'countDelta'>,
  send: (event: AiStreamEventBody) => void,
  { reportsAppliedEdits, approveScript }: { reportsAppliedEdits: boolean } & Pick<TaskStreamHandlers, 'approveScript'>,
) {
  let text = ''
  const handlers: TaskStreamHandlers = {
    onTextDelta(delta) {
      if (!delta) return
      text += delta
      stream.countDelta('text', delta.length)
      send({ type: 'chunk', delta, charCount: text.length })
    },
    onReasoningDelta(delta) {
      if (!delta) return
      stream.countDelta('reasoning', delta.length)
      send({ type: 'reasoning', delta })
    },
    onAgentStatus: (message) => send({ type: 'agent_status', message }),
    onToolUseStart: (toolUseId, toolName, args) => send({ type: 'tool_use_start', toolUseId, toolName, args }),
    onToolResult(toolUseId, toolName, output, isError, durationMs) {
      const content = redactToolResultForUi(toolName, output, isError)
      send({ type: 'tool_result', toolUseId, toolName, content, isError, durationMs })
    },
    onEditProposed: (edit) => send({ type: 'edit_proposed', ...edit }),
    approveScript,
    onEditApplied: reportsAppliedEdits ? (edit) => send({ type: 'edit_applied', ...edit }) : undefined,
  }
  return { handlers, streamedText: () => text }
}

interface StreamChannelOptions {
  channels: HostChannels
  runner: Pick<TaskRunner, 'runStreamedAiTask' | 'runStreamingAgentTask'>
  knowledge: Pick<KnowledgePort, 'retrieveKnowledgeContext'>
  relay: Pick<RunRelay, 'recordRun'>
  log: Pick<AiLog, 'logAiStreamLifecycle'>
  work: Pick<RunningWork, 'run' | 'orderOnce'>
}

interface OpenStream {
  stream: ActiveAiStream
  request: AiTaskPayload
  windowId: string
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
    windowId,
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
      const order = () => run(request, knowledge.retrieveKnowledgeContext(request), signal, handlers)
      const { text, result, meta } = await work.orderOnce(request, windowId, order)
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
    const open = { stream, request, windowId, isAgentChannel, approveScript: approvalsOf(windowId, send), send }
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
