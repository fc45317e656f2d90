import type { AgentTool, AgentToolContext } from '@shared/ai/tools'
import { getErrorMessage } from '@shared/logging/error-message'
import type { UnknownRecord } from '@shared/values'

export interface ToolSpec {
  name: string
  description: string
  /** A JSON schema per argument. */
  properties?: Record<string, UnknownRecord>
  required?: string[]
  /** Answers the text for the model. What it throws becomes a failed call with that message. */
  run(args: UnknownRecord, context: AgentToolContext): string | Promise<string>
}

export function defineTool({ name, description, properties = {}, required, run }: ToolSpec): AgentTool {
  return {
    definition: { name, description, inputSchema: { type: 'object', properties, ...(required && { required }) } },
    async handler(args, context) {
      try {
        return { content: await run(args, context) }
      } catch (error) {
        return { content: getErrorMessage(error), isError: true }
      }
    },
  }
}
