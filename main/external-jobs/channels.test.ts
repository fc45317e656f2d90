import type { BareHandler } from '@main/channels/types'
import { VQ_DESKTOP_BRIDGE_IPC } from '@shared/external-jobs/desktop-bridge'
import type { PlanABridgeEvent } from '@shared/external-jobs/types'
import { expect, it, vi } from 'vitest'
import { isAllowedPlanASender, registerPlanASidecarIpcHandlers } from './channels'
import type { PlanASidecarBridge } from './types'

const WEB = 'https://web.example'
const LOCAL = 'http://127.0.0.1:4100'

it.each([
  [`${WEB}/canvas/?a=1`, true, true],
  [`${WEB}/canvas/`, false, false],
  ['https://me@web.example/', true, false],
  ['https://app.invalid/', true, false],
  ['https://folder.example/', true, false],
  [`${LOCAL}/`, true, true],
  ['http://127.0.0.1/', true, false],
  ['http://localhost:4100/', true, false],
  ['about:blank', true, false],
])('a page at %s, main frame: %s, may use this machine: %s', (address, isMainFrame, isAllowed) => {
  const allowedOrigins = [WEB, `${LOCAL}/`, 'https://folder.example/app', 'http://127.0.0.1', 'http://localhost:4100']
  const sender = { frame: { isMainFrame, address } }
  expect(isAllowedPlanASender(sender, { allowedOrigins, allowLoopbackHttp: true })).toBe(isAllowed)
  const withoutLoopback = { allowedOrigins, allowLoopbackHttp: false }
  expect(isAllowedPlanASender(sender, withoutLoopback)).toBe(isAllowed && address.startsWith(WEB))
})

it('answers and tells the pages of the web origin alone', async () => {
  const handlers = new Map<string, BareHandler>()
  const listeners = new Set<(event: PlanABridgeEvent) => void>()
  const bridge = {
    getCapabilities: () => ({ ffmpeg_local: true }),
    executeExternalJob: vi.fn(async () => 'done'),
    retryUploadOutbox: vi.fn(),
    onExternalJobEvent(listener: (event: PlanABridgeEvent) => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  } as unknown as PlanASidecarBridge
  const openPage = (address: string) => ({ address: () => address, isClosed: vi.fn(() => false), send: vi.fn() })
  const [web, asking, own] = [openPage(`${WEB}/`), openPage(`${WEB}/canvas/`), openPage('https://app.invalid/')]
  const unregister = registerPlanASidecarIpcHandlers(bridge, {
    allowedOrigins: [WEB],
    allowLoopbackHttp: false,
    pages: () => [web, own],
    channels: {
      handleBare(channel, handler) {
        handlers.set(channel, handler)
        return () => handlers.delete(channel)
      },
    },
  })
  const ask = (channel: string, page: typeof web, payload?: unknown) =>
    handlers.get(channel)!(payload, { page, frame: { isMainFrame: true, address: page.address() } })

  expect(() => ask(VQ_DESKTOP_BRIDGE_IPC.executeExternalJob, own, {})).toThrow('Untrusted Plan A IPC sender')
  expect(bridge.executeExternalJob).not.toHaveBeenCalled()
  expect(await ask(VQ_DESKTOP_BRIDGE_IPC.executeExternalJob, asking, {})).toBe('done')
  ask(VQ_DESKTOP_BRIDGE_IPC.retryUploadOutbox, web, null)
  expect(bridge.retryUploadOutbox).toHaveBeenCalledWith(undefined)

  const event: PlanABridgeEvent = { type: 'heartbeat', jobId: 'j', leaseUntil: '', heartbeatSeq: 1 }
  for (const listener of listeners) listener(event)
  for (const page of [web, asking]) {
    expect(page.send.mock.calls).toEqual([[VQ_DESKTOP_BRIDGE_IPC.externalJobEvent, event]])
  }
  expect(own.send).not.toHaveBeenCalled()

  unregister()
  unregister()
  expect([handlers.size, listeners.size]).toEqual([0, 0])
})
