// The process of one work package. It owns no data and no credentials: the core and the model lie behind the host.
import { createFetchBridge } from '@main/ai/model/relay/fetch-bridge'
import { patientFetch } from '@main/ai/model/relay/patient-fetch'
import { tansyStream } from '@main/ai/model/tool-agent/tansy-stream'
import { connectToHost } from '@main/support/utility-process'
import { type Deferred, deferred, delay } from '@shared/async/waits'
import { errorMessage } from '@shared/values'
import { fauxStream } from './agent/faux-stream'
import type { AgentCore, FromAgent, ToAgent } from './agent/protocol'
import { runPackage } from './agent/run-package'

/** The host hears of a line that is down by its refusals, and would take a longer silence for a package that hangs. */
const LONGEST_WAIT_MS = 60_000

const host = connectToHost<FromAgent, ToAgent>()
if (!host) throw new Error('资产拆解 Agent 只能在 Utility Process 中启动')

const bridge = createFetchBridge(host.send)
const pendingCalls = new Map<number, Deferred<unknown>>()
let lastCallId = 0
let setup: Extract<ToAgent, { type: 'init' }> | undefined

const core: AgentCore = (method, ...args) => {
  const call = deferred<unknown>()
  pendingCalls.set(++lastCallId, call)
  host.send({ type: 'core-call', id: lastCallId, method, args })
  return call.promise as Promise<never>
}

async function run(jobId: string, unitIds: string[]) {
  if (!setup) throw new Error('Agent 尚未初始化模型')
  const { model, faux } = setup
  const job = await core('get', jobId)
  const wait = (ms: number) => delay(Math.min(ms, LONGEST_WAIT_MS))
  const stream = faux ? fauxStream : tansyStream(model, patientFetch(bridge.forJob(job, model.model), { wait }))
  return runPackage({ core, model, stream }, job, unitIds)
}

host.onMessage((message) => {
  if (message.type === 'init') setup = message
  else if (message.type === 'run') {
    const answer = { type: 'run-result', id: message.id } as const
    run(message.jobId, message.unitIds).then(
      (result) => host.send({ ...answer, success: true, result }),
      (error) => host.send({ ...answer, success: false, error: errorMessage(error) }),
    )
  } else if (message.type === 'core-reply') {
    const call = pendingCalls.get(message.id)
    pendingCalls.delete(message.id)
    if (message.success) call?.resolve(message.result)
    else call?.reject(new Error(message.error || 'Core 调用失败'))
  } else bridge.receive(message)
})
