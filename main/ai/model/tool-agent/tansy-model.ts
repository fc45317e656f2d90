import { isDeepSeekV4Model } from '@shared/ai/model-families'
import type { SystemRole, WritingProtocol } from '@shared/cloud/types'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { requestOutputLimit } from '@shared/long-text-decomposition/output-budget'
import { choice } from '@shared/values'

const THINKING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const
export type ThinkingLevel = (typeof THINKING_LEVELS)[number]

/** What a request needs to know of its model. */
export interface TansyModel {
  id: string
  protocol: WritingProtocol
  systemRole: SystemRole
  reasoning: boolean
  /** Such a line has a thinking format of its own, and wants its earlier thoughts back. */
  isDeepSeekV4: boolean
  contextWindow?: number
  maxTokens: number
}

export function tansyModel(snapshot: LongTextModelSnapshot): TansyModel {
  return {
    id: snapshot.model,
    protocol: snapshot.protocol,
    systemRole: snapshot.systemRole ?? 'system',
    reasoning: snapshot.reasoningEffort !== 'disabled',
    isDeepSeekV4: snapshot.family === 'deepseek-v4' || isDeepSeekV4Model(snapshot.model),
    contextWindow: snapshot.contextWindow,
    maxTokens: requestOutputLimit(snapshot.maxOutputTokens),
  }
}

export function thinking({ reasoningEffort }: LongTextModelSnapshot): ThinkingLevel {
  return reasoningEffort === 'disabled' ? 'off' : choice(reasoningEffort, THINKING_LEVELS, 'high')
}
