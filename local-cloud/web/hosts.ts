import { join } from 'node:path'
import { startUtilityProcess, type UtilityProcess } from '@main/support/utility-process'
import type { FromWebHost, PageAnswer, PageCall, PageEvent, ToWebHost } from '@main/web-host/messages'
import { type Deferred, deferred, withTimeLimit } from '@shared/async/waits'
import { errorMessage } from '@shared/values'
import type { Account } from '../state'

type Reply = Exclude<FromWebHost, { type: 'event' | 'piece' }>

/** The JSON stays in the pieces in which it came: a library is copied too often as it is. */
type HostAnswer = Omit<PageAnswer, 'json'> & { json: Buffer[] }

interface WebHost {
  call(call: PageCall): Promise<HostAnswer>
  /** Answers a call that comes again, under the same key, with what the first one has brought. */
  callOnce(key: string, call: PageCall): Promise<HostAnswer>
  closePage(pageId: string): void
}

interface Follower {
  onEvent(event: PageEvent): void
  /** The host has ended, and what it had to tell may be lost. */
  onEnd(): void
}

interface HostProcess extends WebHost {
  child: UtilityProcess<ToWebHost, FromWebHost>
}

const STOP_LIMIT_MS = 20_000
/** A browser repeats a request as soon as its connection breaks. */
const ANSWER_KEPT_MS = 30_000

/** The host has ended before it could answer. What only reads can be asked of the next one. */
export class HostEndedError extends Error {
  constructor() {
    super('网页版的后台进程已中断，请重试。')
  }
}

interface WebHostOptions {
  /** Holds a folder per account. */
  directory: string
  cloudUrl(): string
  /** What the cloud answers to a sign-in of this account at this device. */
  signIn(account: Account, deviceId: string): Promise<unknown>
}

export type WebHosts = ReturnType<typeof createWebHosts>

/** One that cannot write down how its work goes, as while the disk is away, must not take the cloud with it. */
function tell({ onEvent }: Follower, event: PageEvent): void {
  try {
    onEvent(event)
  } catch (error) {
    console.warn(`[local-cloud] 进度没有记下：${errorMessage(error)}`)
  }
}

/** One host per account: started by its first request, and again by the next one after it has died. */
export function createWebHosts({ directory, cloudUrl, signIn }: WebHostOptions) {
  const hosts = new Map<string, Promise<HostProcess>>()
  const followers = new Map<string, Set<Follower>>()
  let stopped = false

  const followersOf = ({ id }: Account) => [...(followers.get(id) ?? [])]

  async function start(account: Account): Promise<HostProcess> {
    const assertRunning = () => {
      if (stopped) throw new Error('本地云正在退出')
    }
    assertRunning()
    const deviceId = `web-${account.id}`
    const login = await signIn(account, deviceId)
    assertRunning()
    const child = startUtilityProcess<ToWebHost, FromWebHost>('web-host-utility', '网页版')
    const replies = new Map<number, Deferred<Reply> & { pieces: Buffer[] }>()
    let lastId = 0
    child.onMessage((message) => {
      if (message.type === 'event') for (const follower of followersOf(account)) tell(follower, message.event)
      else if (message.type === 'piece') replies.get(message.id)?.pieces.push(message.piece)
      else replies.get(message.id)?.resolve(message)
    })
    let hasExited = false
    void child.exited.then(() => {
      hasExited = true
      hosts.delete(account.id)
      for (const reply of replies.values()) reply.reject(new HostEndedError())
      for (const { onEnd } of followersOf(account)) onEnd()
    })
    child.send({ type: 'start', userDataDir: join(directory, account.id), cloudUrl: cloudUrl(), deviceId, login })

    async function call(call: PageCall): Promise<HostAnswer> {
      if (hasExited) throw new HostEndedError()
      const id = ++lastId
      const reply = { ...deferred<Reply>(), pieces: [] as Buffer[] }
      replies.set(id, reply)
      child.send({ type: 'call', id, call })
      const message = await reply.promise.finally(() => replies.delete(id))
      if (message.type === 'failed') throw new Error(message.error)
      return { ...message.answer, json: [...reply.pieces, message.answer.json] }
    }

    const answered = new Map<string, Promise<HostAnswer>>()
    function callOnce(key: string, request: PageCall): Promise<HostAnswer> {
      const known = answered.get(key)
      if (known) return known
      const answer = call(request)
      answered.set(key, answer)
      const forget = () => void setTimeout(() => answered.delete(key), ANSWER_KEPT_MS).unref()
      answer.then(forget, forget)
      return answer
    }

    return {
      child,
      call,
      callOnce,
      closePage: (pageId) => child.send({ type: 'close-page', pageId }),
    }
  }

  async function end({ child }: HostProcess): Promise<void> {
    child.send({ type: 'stop' })
    await withTimeLimit(child.exited, STOP_LIMIT_MS, () => new Error('超时')).catch(() => child.kill())
  }

  return {
    of(account: Account): Promise<WebHost> {
      const host = hosts.get(account.id) ?? start(account)
      hosts.set(account.id, host)
      host.catch(() => hosts.delete(account.id))
      return host
    },
    follow(account: Account, follower: Follower): () => void {
      const group = followers.get(account.id) ?? new Set()
      followers.set(account.id, group.add(follower))
      return () => group.delete(follower)
    },
    async stop(): Promise<void> {
      stopped = true
      await Promise.all([...hosts.values()].map((host) => host.then(end, () => {})))
    },
  }
}
