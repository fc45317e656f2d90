// What the host and the long-text utility process say to each other.
import type { RelayAnswer, RelayCall } from '@main/ai/model/relay/messages'
import type { CloudSkillRoot } from '@main/skills/cloud/service'
import type { LongTextAccess, LongTextJobSummary, LongTextScope } from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import type { LongTextJobDefinition, LongTextStoreMethod } from './store/api'

export interface SkillRoots {
  builtinRoot: string
  projectRoot: string
  cloudRoots: CloudSkillRoot[]
}

export interface UtilitySetup {
  dbPath: string
  skillRoots?: SkillRoots
}

export interface ReferenceFile {
  id: string
  root: string
  path: string
}

export interface Continuation extends LongTextAccess {
  scope: LongTextScope
  retryUnknown?: boolean
  keepsSource?: boolean
  chapters?: readonly LongTextSourceChapter[]
  referenceFile?: ReferenceFile
}

type Summary = Promise<LongTextJobSummary>

export interface UtilityOperations {
  storage(call: { method: LongTextStoreMethod; input: unknown }): Promise<unknown>
  start(request: { input: LongTextJobDefinition; referenceFile?: ReferenceFile }): Summary
  resume(request: Continuation): Summary
  retry(request: Continuation & { unitId: string; skips?: boolean }): Summary
  pause(access: LongTextAccess): Summary
  cancel(access: LongTextAccess): Summary
  /** The job as it is; one that an ended process left running is paused first. */
  recover(access: LongTextAccess): Summary
  pauseProject(request: { projectId: string }): Promise<void>
  deleteProject(request: { projectId: string }): Promise<void>
  close(request: null): Promise<void>
}

export interface UtilityApi extends UtilityOperations {
  init(setup: UtilitySetup): Promise<void>
}

export interface RpcCall {
  type: 'rpc'
  id: number
  operation: keyof UtilityApi
  input: unknown
}

export type ToUtility = RpcCall | RelayAnswer

export type FromUtility =
  | { type: 'rpc-result'; id: number; success: true; result: unknown }
  | { type: 'rpc-result'; id: number; success: false; error: string }
  | { type: 'progress'; job: LongTextJobSummary }
  | RelayCall
