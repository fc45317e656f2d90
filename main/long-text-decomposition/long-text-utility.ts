// The process that runs long-text jobs. It has no credentials: the model lies behind the host.
import { createFetchBridge } from '@main/ai/model/relay/fetch-bridge'
import { isRelayMessage } from '@main/ai/model/relay/messages'
import { connectToHost } from '@main/support/utility-process'
import { asRecord, errorMessage } from '@shared/values'
import type { FromUtility, RpcCall, ToUtility, UtilityOperations, UtilitySetup } from './protocol'
import { createUtilityOperations } from './utility/operations'

const host = connectToHost<FromUtility, ToUtility>()
if (!host) throw new Error('长文拆解只能在 Utility Process 中启动')

const bridge = createFetchBridge(host.send)
let operations: UtilityOperations | undefined

const init = async (setup: UtilitySetup) => {
  if (operations) throw new Error('Utility 已初始化')
  operations = createUtilityOperations(setup, bridge, (job) => host.send({ type: 'progress', job }))
}

async function handle({ operation, input }: RpcCall): Promise<unknown> {
  if (operation !== 'init' && !operations) throw new Error('长文后台尚未就绪')
  const run = operation === 'init' ? init : asRecord(operations)[operation]
  if (typeof run !== 'function') throw new Error('不支持的长文操作')
  return Reflect.apply(run, undefined, [input])
}

host.onMessage((message) => {
  if (isRelayMessage(message)) return bridge.receive(message)
  if (message?.type !== 'rpc' || !Number.isSafeInteger(message.id)) return
  const answer = { type: 'rpc-result', id: message.id } as const
  handle(message).then(
    (result) => host.send({ ...answer, success: true, result }),
    (error) => host.send({ ...answer, success: false, error: errorMessage(error) }),
  )
})
