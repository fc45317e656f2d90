import { subscribeWebAssetInvalidations } from '@renderer/platform/web-assets'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWebPlatformAdapter } from '../adapter'

class FakeStream extends EventTarget {
  readyState = 1
  constructor(readonly address: string) {
    super()
  }
  close() {
    this.readyState = 2
  }
  tell(name: string, data?: unknown) {
    this.dispatchEvent(data === undefined ? new Event(name) : new MessageEvent(name, { data: JSON.stringify(data) }))
  }
  break() {
    this.close()
    this.tell('error')
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function openAdapter() {
  const streams: FakeStream[] = []
  const api = createWebPlatformAdapter({
    fetchImpl: async () => new Response('{"success":true,"result":{"session":{"user":{"id":"a"}}}}'),
    createEventSource(address) {
      const stream = new FakeStream(address)
      streams.push(stream)
      return stream as unknown as EventSource
    },
  })
  return { api, streams, start: (projectId: string) => api.startWorkspaceCloudRealtime?.({ projectId }) }
}

test('one project is followed at a time, over one stream, until the account is another', async () => {
  const { api, streams, start } = openAdapter()
  const patches: unknown[] = []
  api.onWorkspacePatch?.((patch) => patches.push(patch))
  await start('a')
  await start('a')
  await start('b')
  expect(streams.map(({ readyState }) => readyState)).toEqual([2, 1])
  const [old, current] = streams
  old?.tell('workspace-patch', { payload: 'late' })
  current?.tell('workspace-patch', { payload: 1 })
  current?.tell('message', { type: 'onWorkspacePatch', payload: 2 })
  current?.tell('message', { projectId: 'b', changes: [] })
  expect(patches).toEqual([1, 2, { projectId: 'b', changes: [] }])

  await api.stopWorkspaceCloudRealtime?.({ projectId: 'a' })
  expect(current?.readyState).toBe(1)
  await api.getDuskmereSession?.()
  expect(current?.readyState).toBe(2)
  await start('b')
  expect(streams[2]?.readyState).toBe(1)
})

test('a broken stream is opened again three times; a good one starts the count anew', async () => {
  const { streams, start } = openAdapter()
  await start('a')
  const breakAfter = (waitMs: number) => {
    streams.at(-1)?.break()
    vi.advanceTimersByTime(waitMs - 1)
    const before = streams.length
    vi.advanceTimersByTime(1)
    return streams.length - before
  }
  expect([500, 1000, 2000, 60_000].map(breakAfter)).toEqual([1, 1, 1, 0])
  await start('a')
  streams.at(-1)?.tell('open')
  expect(breakAfter(500)).toBe(1)
})

test('whoever loses a project hears so once, and is not connected again', async () => {
  const { streams, start } = openAdapter()
  const reasons: string[] = []
  const unsubscribe = subscribeWebAssetInvalidations((projectId, reason) => reasons.push(`${projectId} ${reason}`))
  await start('a')
  streams[0]?.tell('open')
  streams[0]?.tell('vq-assets-invalidated', { projectId: 'another' })
  streams[0]?.tell('error', { code: 'FORBIDDEN' })
  streams[0]?.break()
  vi.advanceTimersByTime(60_000)
  expect(reasons).toEqual(['a refresh', 'a access-lost'])
  expect(streams).toHaveLength(1)
  unsubscribe()
})
