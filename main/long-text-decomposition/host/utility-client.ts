import { createModelRelay, type ModelRelayOptions } from '@main/ai/model/relay/host-relay'
import { isRelayMessage } from '@main/ai/model/relay/messages'
import { startUtilityProcess } from '@main/support/utility-process'
import { type Deferred, deferred, withTimeLimit } from '@shared/async/waits'
import type { LongTextJobSummary } from '@shared/long-text-decomposition/records'
import type { FromUtility, ToUtility, UtilityApi, UtilitySetup } from '../protocol'

const MAX_PENDING = 64
const RPC_TIME_LIMIT_MS = 60_000
const EXITED = '长文执行进程已退出，成果保留，可恢复任务'

interface UtilityOptions extends Omit<ModelRelayOptions, 'send'> {
  readSetup(): Promise<UtilitySetup>
  emit(job: LongTextJobSummary): void
}

type Call = <Name extends keyof UtilityApi>(
  operation: Name,
  input: Parameters<UtilityApi[Name]>[0],
) => Promise<Awaited<ReturnType<UtilityApi[Name]>>>

function connect({ readSetup, emit, ...relayOptions }: UtilityOptions) {
  const child = startUtilityProcess<ToUtility, FromUtility>('long-text-decomposition/long-text-utility', '长文拆解')
  const relay = createModelRelay({ ...relayOptions, send: child.send })
  const pending = new Map<number, Deferred<unknown>>()
  let lastId = 0
  let hasEnded = false

  function end(reason: string): void {
    hasEnded = true
    child.kill()
    relay.abortAll(reason)
    for (const answer of pending.values()) answer.reject(new Error(reason))
  }

  const call: Call = async (operation, input) => {
    if (hasEnded) throw new Error(operation === 'init' ? '长文执行进程在初始化前退出，请重试' : EXITED)
    if (pending.size >= MAX_PENDING) throw new Error('长文请求队列已满')
    const id = ++lastId
    child.send({ type: 'rpc', id, operation, input })
    const answer = deferred<unknown>()
    pending.set(id, answer)
    const late = () => new Error('长文后台操作超时，已保存任务可恢复')
    return withTimeLimit(answer.promise, RPC_TIME_LIMIT_MS, late).finally(() => pending.delete(id)) as Promise<never>
  }

  child.onMessage((message) => {
    if (hasEnded) return
    if (isRelayMessage(message)) relay.receive(message)
    else if (message.type === 'progress') emit(message.job)
    else if (message.success) pending.get(message.id)?.resolve(message.result)
    else pending.get(message.id)?.reject(new Error(message.error || '长文后台操作失败'))
  })
  void child.exited.then(() => end(EXITED))
  const ready = readSetup().then((setup) => call('init', setup))
  ready.catch(() => end('长文后台初始化失败，请重试'))

  return { call, ready, end, isAlive: () => !hasEnded }
}

/** Starts the process at the first call, and again after it has ended. At most one runs. */
export function createUtilityClient(options: UtilityOptions) {
  let current: ReturnType<typeof connect> | undefined

  const call: Call = (operation, input) => {
    if (!current?.isAlive()) current = connect(options)
    const utility = current
    return utility.ready.then(() => utility.call(operation, input))
  }
  const isRunning = () => current?.isAlive() === true

  return {
    call,
    isRunning,
    /** Pauses every job, closes the job database and ends the process. */
    async stop(): Promise<void> {
      const utility = current
      if (isRunning()) await call('close', null).finally(() => utility?.end(EXITED))
    },
    kill: (reason = EXITED) => current?.end(reason),
  }
}
