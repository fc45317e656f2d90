import { readInForm } from '@shared/ai/reply-form'
import type { AgentTool, AgentToolContext, AgentToolResult } from '@shared/ai/tools'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, dropUndefined, type UnknownRecord } from '@shared/values'

type ToolAnswer = string | AgentToolResult

interface ToolSpec {
  name: string
  description: string
  /** A JSON schema per argument. */
  properties?: Record<string, UnknownRecord>
  required?: string[]
  /** Answers the text for the model. What it throws becomes a failed call with that message. */
  run(args: UnknownRecord, context: AgentToolContext): ToolAnswer | Promise<ToolAnswer>
}

/** What a schema asks for, as a form that arguments can be laid into. */
function formOf({ type, items }: UnknownRecord): unknown {
  if (type === 'array') return [formOf(asRecord(items))]
  return type === 'string' ? '' : undefined
}

export function defineTool({ name, description, properties = {}, required, run }: ToolSpec): AgentTool {
  const form = dropUndefined(Object.fromEntries(Object.entries(properties).map(([key, part]) => [key, formOf(part)])))
  return {
    definition: { name, description, inputSchema: { type: 'object', properties, ...(required && { required }) } },
    async handler(args, context) {
      try {
        const answer = await run(readInForm(args, form), context)
        return typeof answer === 'string' ? { content: answer } : answer
      } catch (error) {
        return { content: getErrorMessage(error), isError: true }
      }
    },
  }
}
