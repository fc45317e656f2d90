// Prompt, tool results and answer share the window of the line. What the tools read gives way first.
import { estimateJsonTokens, estimateTokens } from '@shared/ai/token-estimate'
import type { AgentRunParams, AgentTool } from '@shared/ai/tools'

const ORDINARY_WINDOW = 128_000
/** Where the task sets no cap. */
const ANSWER_TOKENS = 8192
/** For what the model says between its calls, and for the protocol. */
const REPLIES_TOKENS = 2048
/** In characters. A result is never cut to less, so that an edit or a failure is always told. */
const LEAST_RESULT = 400

export type ToolRoom = ReturnType<typeof createToolRoom>

export function createToolRoom(params: AgentRunParams, tools: readonly AgentTool[]) {
  const { settings, systemPrompt, userPrompt, maxTokens = ANSWER_TOKENS } = params
  const { contextWindow = ORDINARY_WINDOW } = settings.writingRuntime ?? {}
  const asked =
    estimateTokens(systemPrompt + userPrompt) + estimateJsonTokens(tools.map(({ definition }) => definition))
  let left = contextWindow - maxTokens - REPLIES_TOKENS - asked

  /** The characters that the next result may take. Another one finds as much again. */
  const next = () => Math.max(LEAST_RESULT, Math.floor(left / 2.2))

  return {
    next,
    /** The result as the model gets it. */
    take(args: object, result: string): string {
      const room = next()
      const over = result.length - room
      const told =
        over > 0
          ? `${result.slice(0, room)}\n…（还有约 ${over} 字，这次请求放不下。请只读需要的部分，或根据已有内容完成任务。）`
          : result
      left -= estimateJsonTokens(args) + estimateTokens(told)
      return told
    },
  }
}
