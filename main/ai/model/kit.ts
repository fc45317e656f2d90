import type { WritingGatewayFetch } from '@main/cloud/writing/gateway'
import type { AgentRunParams } from '@shared/ai/tools'
import { runAgent } from './agent-loop'
import { createGeneration } from './generation'
import { createModelFactory } from './providers'

export type ModelCalls = ReturnType<typeof createModelCalls>

/** Everything that needs the model kit hangs on this module. */
export function createModelCalls(gatewayFetch: WritingGatewayFetch) {
  const createModel = createModelFactory(gatewayFetch)
  return { ...createGeneration(createModel), runAgent: (params: AgentRunParams) => runAgent(createModel, params) }
}
