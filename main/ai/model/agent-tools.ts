import type { AgentRunParams, AgentTool, AgentToolCall } from '@shared/ai/tools'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, asText, stableStringify, type UnknownRecord } from '@shared/values'
import { jsonSchema, type ToolSet, tool } from 'ai'
import type { StreamPart } from './stream-call'
import type { ToolRoom } from './tool-room'

const REPORTED_RESULT_LENGTH = 200
const RECORDED_ERROR_LENGTH = 240
const MAX_LEAF_DEPTH = 6

/** Their answers are out of date once a chapter has been edited. */
const CHAPTER_READING_TOOLS = ['read_chapter', 'search_project', 'list_chapters', 'read_project_data']

export interface ToolOutput {
  tool: string
  args: UnknownRecord
  output: string
}

export function longestStringLeaf(value: unknown, depth = 0): string {
  if (depth > MAX_LEAF_DEPTH) return ''
  if (typeof value !== 'object' || value === null) return asText(value)
  const leaves = Object.values(value).map((member) => longestStringLeaf(member, depth + 1))
  return leaves.reduce((longest, leaf) => (leaf.length > longest.length ? leaf : longest), '')
}

/** The tools of one run. A call that repeats an earlier one is answered from memory. */
export function createToolRunner(tools: AgentTool[], context: AgentRunParams['ctx'], room: ToolRoom) {
  const remembered = new Map<string, ToolOutput>()
  const outputs: ToolOutput[] = []
  let previousCall: Promise<unknown> = Promise.resolve()

  async function run(agentTool: AgentTool, args: UnknownRecord): Promise<string> {
    context.signal?.throwIfAborted()
    const { name } = agentTool.definition
    const fingerprint = `${name}:${stableStringify(args)}`
    const earlier = remembered.get(fingerprint)
    if (earlier) {
      const repeated = `（此调用「${name}」已用相同参数执行过，结果见上文，无需重复调用。请基于已有结果继续。）\n\n${earlier.output}`
      return room.take(args, repeated)
    }
    const answer = await agentTool.handler(args, { ...context, room: room.next() })
    const content = room.take(args, answer.content)
    if (answer.isError) throw new Error(content)
    if (name === 'edit_chapter') forgetChapterReads()
    const output = { tool: name, args, output: content }
    remembered.set(fingerprint, output)
    outputs.push(output)
    return content
  }

  function forgetChapterReads(): void {
    for (const [fingerprint, output] of remembered) {
      if (CHAPTER_READING_TOOLS.includes(output.tool)) remembered.delete(fingerprint)
    }
  }

  /** The kit starts the calls of a step together, but a read that follows an edit has to see it. */
  function runInTurn(agentTool: AgentTool, input: unknown): Promise<string> {
    const call = previousCall.then(() => run(agentTool, asRecord(input)))
    previousCall = call.catch(() => {})
    return call
  }

  const toolSet: ToolSet = {}
  for (const agentTool of tools) {
    const { name, description, inputSchema } = agentTool.definition
    toolSet[name] = tool({
      description,
      inputSchema: jsonSchema(inputSchema),
      execute: (input) => runInTurn(agentTool, input),
    })
  }
  return { toolSet, outputs }
}

export interface StepRecord {
  steps: number
  toolCalls: AgentToolCall[]
  /** Calls of tools that were never offered. */
  phantomCalls: Array<{ name: string; input: unknown }>
  lastStep: { text: string; calledTools: boolean }
  /** The texts of the steps that called tools. */
  asides: string[]
}

/** Follows the stream of a run: reports its steps and tool calls, and keeps their record. */
export function createStepTracker(offered: AgentTool[], handlers: AgentRunParams['handlers'], maxSteps: number) {
  const startedAt = new Map<string, number>()
  const state: StepRecord = {
    steps: 0,
    toolCalls: [],
    phantomCalls: [],
    lastStep: { text: '', calledTools: false },
    asides: [],
  }

  function finishCall(
    part: { toolCallId: string; toolName: string; input: unknown },
    content: string,
    failed: boolean,
  ) {
    const durationMs = Date.now() - (startedAt.get(part.toolCallId) ?? Date.now())
    handlers.onToolResult?.(
      part.toolCallId,
      part.toolName,
      content.slice(0, REPORTED_RESULT_LENGTH),
      failed,
      durationMs,
    )
    const call = { tool: part.toolName, args: asRecord(part.input), durationMs }
    state.toolCalls.push(
      failed ? { ...call, status: 'error', error: content.slice(0, RECORDED_ERROR_LENGTH) } : { ...call, status: 'ok' },
    )
  }

  function onPart(part: StreamPart): void {
    switch (part.type) {
      case 'start-step':
        state.steps += 1
        state.lastStep = { text: '', calledTools: false }
        if (state.steps > 1) handlers.onAgentStatus?.('正在根据工具结果继续...', state.steps, maxSteps)
        break
      case 'text-delta':
        state.lastStep.text += part.text
        break
      case 'tool-call':
        state.lastStep.calledTools = true
        if (!offered.some(({ definition }) => definition.name === part.toolName)) {
          state.phantomCalls.push({ name: part.toolName, input: part.input })
        }
        startedAt.set(part.toolCallId, Date.now())
        handlers.onToolUseStart?.(part.toolCallId, part.toolName, asRecord(part.input))
        break
      case 'tool-result':
        finishCall(part, asText(part.output), false)
        break
      case 'tool-error':
        finishCall(part, getErrorMessage(part.error), true)
        break
      case 'finish-step':
        if (state.lastStep.calledTools && state.lastStep.text) state.asides.push(state.lastStep.text)
        break
    }
  }

  return { state, onPart }
}
