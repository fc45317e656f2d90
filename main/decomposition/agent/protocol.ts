import type { RelayAnswer, RelayCall } from '@main/ai/model/relay/messages'
import type { PackageResult } from '@shared/decomposition/types'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import type { CoreCall } from '../core/core'

/** All that an agent process may ask of the core. */
export const AGENT_METHODS = [
  'get',
  'openPackage',
  'submit',
  'finishPackage',
  'coverage',
  'beginUnit',
  'recordUsage',
  'chapters',
  'registry',
  'records',
  'cards',
] as const

export type AgentCore = CoreCall<(typeof AGENT_METHODS)[number]>

type Outcome<Result> = { success: true; result: Result } | { success: false; error: string }

export interface CoreCallMessage {
  type: 'core-call'
  id: number
  method: string
  args: unknown[]
}

export type ToAgent =
  | { type: 'init'; model: LongTextModelSnapshot; faux: boolean }
  | { type: 'run'; id: number; jobId: string; unitIds: string[] }
  | ({ type: 'core-reply'; id: number } & Outcome<unknown>)
  | RelayAnswer

export type FromAgent = ({ type: 'run-result'; id: number } & Outcome<PackageResult>) | CoreCallMessage | RelayCall
