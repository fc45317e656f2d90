import { describe, expect, it, vi } from 'vitest'
import { createFetchBridge } from './fetch-bridge'
import { createModelRelay, type ModelRelayOptions } from './host-relay'
import { MAX_REQUEST_BYTES } from './messages'

function connect(options: Partial<ModelRelayOptions> = {}) {
  const canceled = vi.fn()
  const gateway = vi.fn(async () => new Response(new ReadableStream({ cancel: canceled })))
  const bridge = createFetchBridge((call) => queueMicrotask(() => relay.receive(call)))
  const relay = createModelRelay({
    gateway,
    authorize: async () => ({ projectId: 'p', expectedScope: { userId: 'u', organizationId: null, teamId: null } }),
    send: (answer) => queueMicrotask(() => bridge.receive(answer)),
    ...options,
  })
  const ask = (init: RequestInit = {}) => bridge.forJob({ id: 'j', projectId: 'p' }, 'm')('', { body: '{}', ...init })
  return { ask, relay, gateway, canceled }
}

const failing = (error: Error) => () => Promise.reject(error)
const REFUSED = { code: 'RELAY_REFUSED', requestNotSent: true }

describe('the model relay', () => {
  it.each([
    [{ authorize: failing(new Error('任务不在运行中')) }, { message: '任务不在运行中', ...REFUSED }],
    [{ isAccepting: () => false }, REFUSED],
    [{ gateway: failing(Object.assign(new Error('请先登录'), { code: 'AUTH_LOGIN_REQUIRED' })) }, REFUSED],
    [
      { gateway: failing(new Error('fetch failed', { cause: { code: 'ECONNREFUSED' } })) },
      { code: 'ECONNREFUSED', requestNotSent: true },
    ],
  ])('says when a request never left the machine: %#', async (options, fields) => {
    await expect(connect(options).ask()).rejects.toMatchObject(fields)
  })

  it('does not say so of a connection that broke', async () => {
    const { ask } = connect({ gateway: failing(new Error('broken', { cause: { code: 'ECONNRESET' } })) })
    await expect(ask()).rejects.not.toHaveProperty('requestNotSent')
  })

  it('has five places, and frees that of a canceled response', async () => {
    const { ask, relay, canceled } = connect()
    await expect(ask({ body: 'x'.repeat(MAX_REQUEST_BYTES + 1) })).rejects.toThrow('超过 2 MiB')
    const [first, second] = await Promise.all(Array.from({ length: 5 }, () => ask()))
    await expect(ask()).rejects.toThrow('模型并发或请求大小超过限制')
    await first?.body?.cancel()
    await ask({ body: 'x'.repeat(MAX_REQUEST_BYTES) })

    relay.abortAll('已停止')
    await expect(second?.text()).rejects.toThrow('已停止')
    expect(canceled).toHaveBeenCalledTimes(6)
  })

  it('does not call the cloud for a request that was given up while it was authorized', async () => {
    const { ask, gateway } = connect()
    const stop = new AbortController()
    const response = ask({ signal: stop.signal })
    stop.abort()
    await expect(response).rejects.toMatchObject({ name: 'AbortError' })
    await new Promise(setImmediate)
    expect(gateway).not.toHaveBeenCalled()
  })
})
