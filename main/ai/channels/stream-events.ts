import type { TaskStreamHandlers } from '@shared/ai/tools'
import type { AiStreamEventBody } from '@shared/ai/types'
import { sanitizeLog } from '@shared/logging/redact'
import type { ActiveAiStream } from './active-stream'

const SKILL_TEXT_TOOLS = new Map([
  ['skill_load', '已加载 Skill。'],
  ['skill_read_reference', '已读取 Skill 参考文件。'],
])

/** The text of a skill is for the model alone. */
function redactToolResultForUi(toolName: string, content: string, isError: boolean): string {
  return (!isError && SKILL_TEXT_TOOLS.get(toolName)) || sanitizeLog(content)
}

/** Turns what a run reports into stream events, and keeps the text that has been streamed. */
export function createStreamEvents(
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
