/*
 * Turns a short spec into an agent tool: the parameters become an object schema, and whatever
 * `run` throws becomes a failed result, so helpers such as requiredText can simply throw.
 */
import type { AgentTool, AgentToolContext, AgentToolResult } from '@shared/ai/tools'
import { errorMessage, scalarText, type UnknownRecord } from '@shared/values'

interface ToolSpec {
  name: string
  description: string
  /** A JSON schema for each parameter. */
  parameters: Record<string, UnknownRecord>
  /**
   * Reaches the model through the schema only. The handler does not enforce it, so `run` has to
   * check for itself.
   */
  required?: string[]
  /** Whatever it throws reaches the model as a failed call with that message. */
  run(args: UnknownRecord, context: AgentToolContext): string | AgentToolResult | Promise<string | AgentToolResult>
}

export const textParameter = (description: string) => ({ type: 'string', description })

export const textListParameter = (description: string) => ({ type: 'array', items: { type: 'string' }, description })

export function defineTool({ name, description, parameters, required = [], run }: ToolSpec): AgentTool {
  return {
    definition: { name, description, inputSchema: { type: 'object', properties: parameters, required } },
    async handler(args, context) {
      try {
        // Awaited inside the `try`; without that, a rejected promise would escape the `catch`.
        const answer = await run(args, context)
        return typeof answer === 'string' ? { content: answer } : answer
      } catch (error) {
        return { content: errorMessage(error, '工具执行失败'), isError: true }
      }
    },
  }
}

/**
 * Empty text counts as missing, and the error names the parameter so that the model can correct
 * its call.
 */
export function requiredText(args: UnknownRecord, name: string): string {
  const text = scalarText(args[name])
  if (!text) throw new Error(`参数 ${name} 不能为空`)
  return text
}
