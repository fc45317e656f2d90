import type { WorkspaceRealtimeEvent } from '@shared/cloud-sync/wire'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { CloudSyncContext } from '../context'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { openBoundWorkspace } from '../testing'
import { createWorkspaceRealtime } from './realtime'
import { realtimeBackoffDelayMs } from './subscription'

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const settle = () => vi.advanceTimersByTimeAsync(10)

async function follow() {
  const { store, channels, db } = await openBoundWorkspace('team')
  const opened: (string | undefined)[] = []
  let stream: ReadableStreamDefaultController<Uint8Array>
  const client = {
    async openCloudWorkspaceRealtimeStream({ cursor, signal }: { cursor?: string; signal: AbortSignal }) {
      opened.push(cursor)
      const start = (controller: typeof stream) => {
        stream = controller
        signal.addEventListener('abort', () => controller.error(signal.reason))
      }
      return new Response(new ReadableStream({ start }))
    },
  }
  const cloud = { getDuskmerePublicSession: async () => ({ deviceId: 'mine' }) }
  const read: string[][] = []
  const pull = vi.fn(async (_: string, { targetedEntities = [] }: { targetedEntities?: readonly object[] }) => {
    read.push(targetedEntities.map((target) => Object.values(target).join(':')))
  })
  const onConnected = vi.fn()
  const context = { workspace: store, channels, client, cloud, pull, onConnected } as unknown as CloudSyncContext & {
    pull: typeof pull
    onConnected: typeof onConnected
  }
  const realtime = createWorkspaceRealtime(context)
  const binding = readWorkspaceCloudProjectBinding(db, 'p1')!
  expect([realtime.start(binding), realtime.start(binding)]).toEqual([true, false])
  await settle()
  const sendText = (text: string) => stream.enqueue(new TextEncoder().encode(text))
  function send(event: Partial<WorkspaceRealtimeEvent>) {
    const whole = { type: 'workspace_patch_available', cloudProjectId: 'cloud-1', ...event }
    sendText(`data: ${JSON.stringify(whole)}\r\n\r\n`)
    return settle()
  }
  return { db, channels, realtime, pull, onConnected, opened, sendText, send, pulls: () => read.splice(0) }
}

const changed = (...changedEntities: object[]) => ({ payload: { changedEntities } }) as Partial<WorkspaceRealtimeEvent>

it('reads what was announced, then all that is new, and nothing twice', async () => {
  const { send, sendText, pulls, channels } = await follow()
  await send({ eventId: 'a', ...changed({ entityType: 'character', entityId: 'hero' }) })
  expect(pulls()).toEqual([['character:hero'], []])
  await send({ eventId: 'a', ...changed({ entityType: 'character', entityId: 'hero' }) })
  await send({ eventId: 'own', deviceId: 'mine' })
  expect(pulls()).toEqual([])
  const many = Array.from({ length: 51 }, (_, index) => ({ entityType: 'character', entityId: `c${index}` }))
  await send({ eventId: 'many', ...changed(...many) })
  expect(pulls()).toEqual([[]])

  const event = JSON.stringify({ type: 'workspace_patch_available', cloudProjectId: 'cloud-1' })
  sendText(`: alive\n\ndata: ${event}\n\nda`)
  sendText(`ta: ${event}\r`)
  sendText('\n\r\n')
  await settle()
  expect(pulls()).toEqual([[]])

  await send({ type: 'lease_changed', payload: { resourceId: 'c1' } })
  expect(channels.events('onTeamProductionEvent')).toEqual([
    { projectId: 'p1', type: 'lease_changed', payload: { resourceId: 'c1' } },
  ])
})

it('opens the stream again after a failed pull, from where the project stands, and pulls then', async () => {
  const { send, pull, pulls, opened, realtime, db, channels, onConnected } = await follow()
  pull.mockRejectedValueOnce(new Error('断网'))
  await send({ eventId: 'a', cursor: '9' })
  expect(opened).toEqual(['1'])
  await vi.advanceTimersByTimeAsync(1300)
  expect(opened).toEqual(['1', '1'])
  expect(onConnected.mock.calls).toEqual([['p1'], ['p1']])
  expect(pulls()).toEqual([[]])

  await realtime.holdBackDuring('p1', async () => {
    await send({ eventId: 'b' })
    expect(pulls()).toEqual([])
  })
  await settle()
  expect(pulls()).toEqual([[]])

  await send({ eventId: 'c', payload: { archived: true } })
  expect(readWorkspaceCloudProjectBinding(db, 'p1')?.syncStatus).toBe('archived')
  expect(channels.events('onWorkspacePatch')).toMatchObject([{ notice: expect.stringContaining('团队回收站') }])
  await vi.advanceTimersByTimeAsync(100_000)
  expect([pulls(), opened.length]).toEqual([[], 2])
})

it('opens a broken stream at once when a page asks for it, as it does when the machine is online again', async () => {
  const { send, pull, opened, realtime, db } = await follow()
  pull.mockRejectedValueOnce(new Error('断网'))
  await send({ eventId: 'a' })
  expect(opened).toHaveLength(1)
  expect(realtime.start(readWorkspaceCloudProjectBinding(db, 'p1')!)).toBe(false)
  await vi.advanceTimersByTimeAsync(100_000)
  expect(opened).toHaveLength(2)
})

it('opens a stream again that has fallen silent', async () => {
  const { sendText, opened } = await follow()
  await vi.advanceTimersByTimeAsync(100_000)
  sendText(': alive\n\n')
  await vi.advanceTimersByTimeAsync(100_000)
  expect(opened).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(22_000)
  expect(opened).toHaveLength(2)
})

it('waits longer after each failure, up to a minute', () => {
  expect([0, 1.5, 99].map((attempt) => realtimeBackoffDelayMs(attempt, 0))).toEqual([800, 1600, 48_000])
  expect(realtimeBackoffDelayMs(0, Number.NaN)).toBe(1000)
})
