import type { AiStreamEvent, AiStreamEventBody, AiTaskPayload } from '@shared/ai/types'
import { asText, errorMessage } from '@shared/values'
import { createEventStreams } from '../event-streams'
import { handledTaskOf, withRunProject } from './ai-tasks'
import type { WebBackend, WebHandler, WebRequest } from './backend'
import { askPrepared } from './prepared-prompt'

const nameOf = ({ account, pageId, fields }: WebRequest) =>
  JSON.stringify([account.id, pageId, asText(fields.streamId)])

/** The host's AI streams, each as the answer to the request that has started it. */
export function createAiStreams({ hosts }: Pick<WebBackend, 'hosts'>) {
  const streams = createEventStreams()
  /** How to stop those that run, by the page and its own name for the stream. */
  const running = new Map<string, (reason?: string) => Promise<void>>()

  const open: WebHandler = async (request) => {
    const { account, pageId, fields, call, answer } = request
    const task = handledTaskOf(fields)
    if (!task) {
      const { result, meta } = await askPrepared(request)
      return answer.json({ success: true, result: { ...result, content: result.text }, meta })
    }
    const name = nameOf(request)
    let hostStreamId = ''
    let hasEnded = false
    // Events may overtake the answer that names their stream.
    const early: AiStreamEvent[] = []

    function end(): void {
      hasEnded = true
      streams.end(name)
    }
    function tell(event: AiStreamEventBody): void {
      streams.send(name, `data: ${JSON.stringify('meta' in event ? withRunProject(event) : event)}\n\n`)
      if (event.type === 'done' || event.type === 'error' || event.type === 'canceled') end()
    }
    function receive(event: AiStreamEvent): void {
      if (!hostStreamId) early.push(event)
      else if (event.streamId === hostStreamId && !hasEnded) tell(event)
    }
    async function start(payload: AiTaskPayload): Promise<void> {
      const { answer: started } = await call(fields.mode === 'agent' ? 'startAiAgentStream' : 'startAiStream', payload)
      if (!started.success) throw new Error(started.error)
      hostStreamId = started.result.streamId
      early.splice(0).forEach(receive)
    }

    const unfollow = hosts.follow(account, {
      onEvent({ member, pageId: toPage, json }) {
        if (member === 'onAiStreamEvent' && toPage === pageId) receive(JSON.parse(json))
      },
      onEnd: end,
    })
    const started = start(task).catch((error) => tell({ type: 'error', error: errorMessage(error) }))
    async function stop(reason?: string): Promise<void> {
      await started
      if (!hasEnded) await call('stopAiStream', { streamId: hostStreamId, reason })
    }
    running.set(name, stop)
    try {
      await streams.serve(name, answer, [': open\n\n'])
    } finally {
      unfollow()
      running.delete(name)
      // The page may have left before the end.
      void stop().catch(() => {})
    }
  }

  return {
    open,
    /** One that runs no more needs no stop. */
    stop: async (request: WebRequest) => running.get(nameOf(request))?.(asText(request.fields.reason)),
  }
}
