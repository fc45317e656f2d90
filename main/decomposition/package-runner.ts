// One work package, seen from the host: a process of its own, a grant, a time limit and a way to the model.
import { createModelRelay } from '@main/ai/model/relay/host-relay'
import { isRelayMessage, type RelayAnswer, type RelayRequest } from '@main/ai/model/relay/messages'
import { judgeRefusal } from '@main/ai/model/relay/patient-fetch'
import type { WritingGatewayFetch } from '@main/cloud/writing/gateway'
import { startUtilityProcess } from '@main/support/utility-process'
import { LINE_DOWN } from '@shared/ai/line-pause'
import { deferred, delay, startLimit } from '@shared/async/waits'
import type { DecompositionModel, JobHead, PackageResult } from '@shared/decomposition/types'
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { asRecord, asText, errorMessage } from '@shared/values'
import { whenDiskAllows } from '@shared/workspace/patient-writes'
import type { CoreCallMessage, FromAgent, ToAgent } from './agent/protocol'
import type { CoreCall } from './core/core'
import { authorizeCoreCall, type DecompositionRunGrant } from './run-grant'

const PACKAGE_TIME_LIMIT_MS = 8 * 60_000
export const DISK_PAUSE_MS = 1000
const PROMPT_VERSION = 'asset-decomposition-1'

interface PackageSources {
  core: CoreCall
  gateway: WritingGatewayFetch
}

type PackageOutcome = { ok: true; result: PackageResult } | { ok: false; error: string }

export interface RunningPackage {
  /** Never rejects. */
  outcome: Promise<PackageOutcome>
  /** Why the line or the job database takes nothing just now, if so. */
  refusal(): string
  kill(): void
}

export function snapshotOf(model: DecompositionModel): LongTextModelSnapshot {
  const { modelId, displayName, contextWindow, maxOutputTokens = 32_000, thinkingLevel = 'high' } = model
  return {
    catalogId: modelId,
    model: modelId,
    displayName,
    route: modelId.replace(/::.*/s, ''),
    protocol: 'chat-completions',
    contextWindow,
    maxOutputTokens,
    reasoningEffort: thinkingLevel,
    promptVersion: PROMPT_VERSION,
    schemaVersion: PROMPT_VERSION,
  }
}

export function startPackage({ core, gateway }: PackageSources, job: JobHead, unitIds: string[]): RunningPackage {
  const { reading, integration } = job.models
  const grant: DecompositionRunGrant = { jobId: job.id, phase: job.phase, unitIds, attemptIds: [] }
  const agent = startUtilityProcess<ToAgent, FromAgent>('decomposition/agent-utility', '资产拆解')
  const outcome = deferred<PackageOutcome>()
  let isOver = false
  let refusal = ''
  let isLineDown = false

  // The job and the project that is billed are those of this package, whatever the request says.
  async function authorize({ model }: RelayRequest) {
    if ((await patiently(() => core('head', job.id))).status !== 'running') throw new Error('任务不在运行中')
    if (job.faux || (model !== reading.modelId && model !== integration.modelId)) throw new Error('模型不属于当前任务')
    return { projectId: job.projectId }
  }

  /** The agent repeats what the line does not take on. Its time stands still, or what it was paid for would be lost. */
  function answer(message: RelayAnswer): void {
    if (message.type === 'http-head') isLineDown = false
    if (message.type === 'http-error') {
      const { isUnpaid, needsUser } = judgeRefusal(message)
      isLineDown = isUnpaid && !needsUser
      if (isLineDown) limit.restart()
    }
    agent.send(message)
  }
  const relay = createModelRelay({ gateway, authorize, send: answer })

  function settle(result: PackageOutcome): void {
    isOver = true
    limit.end()
    agent.kill()
    relay.abortAll('Agent 进程已停止')
    outcome.resolve(result)
  }
  const fail = (error: string) => settle({ ok: false, error })
  const limit = startLimit(PACKAGE_TIME_LIMIT_MS, () => fail('工作包超过运行时限，已中止并保留已保存成果'))

  async function waitForDisk(reason: string): Promise<void> {
    refusal = reason
    await delay(DISK_PAUSE_MS)
    if (isOver) throw new Error(reason)
    // What was paid for is lost with the package, however long the disk is away.
    limit.restart()
  }

  async function patiently<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = await whenDiskAllows(work, waitForDisk)
    refusal = ''
    return result
  }

  async function answerCoreCall(call: CoreCallMessage): Promise<void> {
    const reply = { type: 'core-reply', id: call.id } as const
    try {
      authorizeCoreCall(grant, call)
      // The model would take a full disk for a mistake of its own, and hand in the same again, for the same money.
      const work = (): Promise<unknown> => Reflect.apply(core, undefined, [call.method, ...call.args])
      const result = await patiently(work)
      if (call.method === 'openPackage') grant.attemptIds.push(asText(asRecord(result).attemptId))
      agent.send({ ...reply, success: true, result })
    } catch (error) {
      agent.send({ ...reply, success: false, error: errorMessage(error) })
    }
  }

  agent.onMessage((message) => {
    if (isOver) return
    if (isRelayMessage(message)) relay.receive(message)
    else if (message.type === 'core-call') void answerCoreCall(message)
    else if (message.success) settle({ ok: true, result: message.result })
    else fail(message.error || '工作包失败')
  })
  void agent.exited.then((code) => fail(`资产拆解 Utility 已退出（code ${code}），任务状态已保留`))
  agent.send({ type: 'init', model: snapshotOf(job.phase === 'read' ? reading : integration), faux: job.faux === true })
  agent.send({ type: 'run', id: 1, jobId: job.id, unitIds })

  return {
    outcome: outcome.promise,
    refusal: () => refusal || (isLineDown ? LINE_DOWN : ''),
    kill: () => fail('这一批已停止，已保存的成果都保留'),
  }
}
