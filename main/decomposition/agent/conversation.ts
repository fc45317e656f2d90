import { createAgent } from '@main/ai/model/tool-agent/agent'
import { createRequiredOutputGuard } from '@main/ai/model/tool-agent/required-output'
import { tansyModel, thinking } from '@main/ai/model/tool-agent/tansy-model'
import type { AgentTool, StreamFunction } from '@main/ai/model/tool-agent/types'
import { addUsage } from '@main/ai/model/tool-agent/usage'
import { fateOf } from '@shared/ai/fate'
import { isRefusal, refusedBy } from '@shared/ai/refusal'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { errorMessage } from '@shared/values'
import type { AgentCore } from './protocol'

const MAX_TURNS = 12

export interface AgentRuntime {
  core: AgentCore
  model: LongTextModelSnapshot
  stream: StreamFunction
}

interface Assignment {
  jobId: string
  systemPrompt: string
  task: string
  tool: AgentTool
  isDelivered(): boolean
  isCoordinator?: boolean
}

/** A failure goes on as its words, which must say what has become of the unit. */
const asToldRefusal = (error: unknown) => {
  throw fateOf(error) === 'refused' && !isRefusal(error) ? refusedBy(errorMessage(error)) : error
}

/** Runs an agent that has one tool. Answers why it ended, when that was a failure. */
export async function converse({ core, model, stream }: AgentRuntime, assignment: Assignment) {
  const { jobId, systemPrompt, tool, isDelivered, isCoordinator } = assignment
  let turns = 0
  let failure: string | undefined
  const agent = createAgent({
    systemPrompt,
    model: tansyModel(model),
    thinkingLevel: thinking(model),
    tools: [tool],
    stream(...turn) {
      if (++turns > MAX_TURNS) throw new Error('本任务工具修复轮次已达上限，已保存成果保留')
      return stream(...turn).catch(asToldRefusal)
    },
  })
  const guard = createRequiredOutputGuard(agent, tool.name, isCoordinator)

  agent.subscribe((event) => {
    if (event.type !== 'message_end' || event.message.role !== 'assistant') return
    const reply = event.message
    failure = reply.errorMessage
    if (failure) return
    const usage = {}
    addUsage(usage, reply)
    // Per reply, since the process may be killed at any time. A figure that is lost must not fail the work.
    core('recordUsage', jobId, { ...usage, attempts: 1 }).catch(() => {})
    const decision = guard.inspect(reply, isDelivered())
    if (decision?.kind !== 'error') return
    failure = decision.message
    agent.abort()
  })
  await agent.prompt(assignment.task)
  return { failure, hasBrokenOff: agent.lastReply()?.stopReason === 'error' && turns <= MAX_TURNS }
}
