import { randomUUID } from 'node:crypto'
import { asRecord } from '@shared/values'
import type { Delivery } from '../faults'
import type { RecordedRequest } from '../recorder'
import type { Piece, Usage } from './completion'
import { sampleLongTextAnswer } from './long-text/answers'
import { sampleAnswer } from './sample'
import { sampleTextOfTask } from './sample-texts'
import { sampleToolCalls } from './sample-tool-calls'

const DEFAULT_CHUNK_SIZE = 12

/** What a test makes the model say, and how it arrives. One that names no content gets the sample answer. */
export interface Reply extends Delivery {
  text?: string
  /** Sent as the text. */
  json?: unknown
  /** By itself, it gives an answer of reasoning only. */
  reasoning?: string
  toolCalls?: Array<{ name: string; arguments?: unknown; id?: string }>
  /** The answer ends at the output limit. */
  cutOff?: boolean
  /** The provider's filter ends it. */
  isFiltered?: boolean
  /** The model fails after so many characters of its text. */
  breakOffAfter?: number
  /** By default a token is counted for each character. */
  usage?: Partial<Usage>
  /** Characters per streamed chunk. */
  chunkSize?: number
}

export type QueuedReply = string | Reply | ((request: RecordedRequest) => string | Reply)

export type ReplyQueue = ReturnType<typeof createReplyQueue>

export function createReplyQueue() {
  const queues = new Map<string, QueuedReply[]>()
  return {
    /** Each reply answers one request of that task type, in order. "*" serves any type that has none of its own. */
    add(taskType: string, ...replies: QueuedReply[]): void {
      queues.set(taskType, [...(queues.get(taskType) ?? []), ...replies])
    },
    take(request: RecordedRequest): Reply | undefined {
      const queued = queues.get(request.taskType)?.shift() ?? queues.get('*')?.shift()
      const reply = typeof queued === 'function' ? queued(request) : queued
      return typeof reply === 'string' ? { text: reply } : reply
    },
  }
}

function replyText({ text, json, reasoning, toolCalls }: Reply, request: RecordedRequest): string {
  if (json !== undefined) return JSON.stringify(json)
  if (text !== undefined || reasoning || toolCalls) return text ?? ''
  return (
    sampleLongTextAnswer(request) ??
    sampleTextOfTask(request.taskType, request.prompt) ??
    sampleAnswer(asRecord(request.body.requestBody))
  )
}

function withSampleToolCalls(reply: Reply, request: RecordedRequest): Reply {
  const { text, json, reasoning, toolCalls } = reply
  const calls = [text, json, reasoning, toolCalls].every((part) => part === undefined) ? sampleToolCalls(request) : []
  return calls.length > 0 ? { ...reply, toolCalls: calls } : reply
}

export function* replyPieces(asked: Reply, request: RecordedRequest): Generator<Piece> {
  const reply = withSampleToolCalls(asked, request)
  const { reasoning = '', toolCalls = [], chunkSize = DEFAULT_CHUNK_SIZE, breakOffAfter } = reply
  const text = replyText(reply, request).slice(0, breakOffAfter)
  const chunksOf = (whole: string) => whole.match(new RegExp(`.{1,${chunkSize}}`, 'gsu')) ?? []

  for (const delta of chunksOf(reasoning)) yield { kind: 'reasoning', delta }
  for (const delta of chunksOf(text)) yield { kind: 'text', delta }
  if (breakOffAfter !== undefined) throw new Error('模型中途断线')
  for (const { name, arguments: input = {}, id = `call_${randomUUID()}` } of toolCalls) {
    yield {
      kind: 'tool-call',
      call: { id, name, arguments: typeof input === 'string' ? input : JSON.stringify(input) },
    }
  }
  const counted = {
    inputTokens: request.prompt.length,
    outputTokens: reasoning.length + text.length,
    reasoningTokens: reasoning.length,
  }
  const naturalEnd = toolCalls.length ? 'tool_calls' : 'stop'
  const unfiltered = reply.cutOff ? 'length' : naturalEnd
  yield {
    kind: 'end',
    finishReason: reply.isFiltered ? 'content_filter' : unfiltered,
    usage: { ...counted, ...reply.usage },
  }
}
