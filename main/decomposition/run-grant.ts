// An agent process acts on its own job only, opens only its own units, and submits only under the attempt it opened.
import type { JobPhase } from '@shared/decomposition/types'
import { asList, asRecord, isOneOf } from '@shared/values'
import { AGENT_METHODS, type CoreCallMessage } from './agent/protocol'

const RUNNABLE: readonly JobPhase[] = ['read', 'registry', 'integrate']
const VALID_ID = /^\P{Cc}{1,512}$/u

export interface DecompositionRunGrant {
  jobId: string
  phase: JobPhase
  unitIds: string[]
  attemptIds: string[]
}

/** Throws the refusal. */
export function authorizeCoreCall(
  grant: DecompositionRunGrant,
  { method, args }: Pick<CoreCallMessage, 'method' | 'args'>,
) {
  const [first, second] = asList(args)
  const submitted = asRecord(first)
  const assertOwnAttempt = (attemptId: unknown) => {
    if (!isOneOf(attemptId, grant.attemptIds)) throw new Error('尝试不属于本次运行')
  }

  if ((method === 'submit' ? submitted.jobId : first) !== grant.jobId) throw new Error('任务不属于本次运行')
  if (!isOneOf(method, AGENT_METHODS)) throw new Error(`Agent 不能调用 Core 方法：${method}`)
  if (method === 'openPackage') {
    if (!RUNNABLE.includes(grant.phase)) throw new Error('当前阶段不能开包')
    const outside = (Array.isArray(second) ? second : [second]).filter((unitId) => !isOneOf(unitId, grant.unitIds))
    if (outside.length > 0) throw new Error(`单元不在本次运行授权范围：${outside.join(',')}`)
  }
  if (method === 'beginUnit' && !isOneOf(second, grant.unitIds)) throw new Error('查询单元不在授权范围')
  if (method === 'finishPackage') assertOwnAttempt(second)
  if (method === 'submit') {
    assertOwnAttempt(submitted.attemptId)
    if (!isOneOf(submitted.unitId, grant.unitIds)) throw new Error('单元不在本次运行授权范围')
    if (!VALID_ID.test(submitted.unitId)) throw new Error('单元标识无效')
  }
}
