/*
 * Checks who gets the desktop bridge, what it says the desktop can do, and what it lets through to
 * the host and back. A made-up page and host stand in for the window, so each test picks an
 * address, the window's arguments and whether the page is framed. The host mock records requests
 * and keeps the listeners, which a test can then call itself.
 */
import type { PageHost } from '@desktop/wire'
import type { VqDesktopBridge } from '@shared/external-jobs/desktop-bridge'
import { asRecord } from '@shared/values'
import { waitFor } from '@tests/waits'
import { expect, it, vi } from 'vitest'
import { installVqDesktopBridge, type VqDesktopBridgeOptions } from './expose'

const LOCAL = 'http://127.0.0.1:4100'
const capabilities = (text: string) => `--vq-plan-a-capabilities=${text}`

/**
 * Options given by a test come last in the call and so replace the defaults, the host included. In
 * that case the returned host and heard are the unused defaults.
 */
function install(address: string, { argv = [], ...options }: Partial<VqDesktopBridgeOptions> = {}, isFramed = false) {
  const page = { location: new URL(address), top: undefined as unknown }
  // A top window is its own top. For a framed page any other value will do, since the bridge
  // compares by identity.
  page.top = isFramed ? undefined : page
  const heard = new Set<(payload: unknown) => void>()
  const host = {
    invoke: vi.fn<PageHost['invoke']>(async () => ({})),
    on: (_channel: string, listener: (payload: unknown) => void) => {
      heard.add(listener)
      return () => void heard.delete(listener)
    },
    listenerCount: () => heard.size,
  }
  const allowedOrigins = ['https://web.example']
  const isInstalled = installVqDesktopBridge({ host, argv, page, allowedOrigins, allowLoopbackHttp: false, ...options })
  return { isInstalled, host, heard, bridge: asRecord(page).vqDesktopBridge as VqDesktopBridge }
}

it.each([
  ['https://web.example/canvas/', [], true],
  ['https://other.example/', [], false],
  [`${LOCAL}/`, [`--vq-plan-a-loopback=${LOCAL}`], true],
  [`${LOCAL}/`, ['--vq-plan-a-loopback='], false],
  ['http://localhost:4100/', ['--vq-plan-a-loopback=http://localhost:4100'], false],
  ['https://web.example/', [`--vq-plan-a-loopback=${LOCAL}`], true],
])('a page at %s, in a window with %j, sees the desktop: %s', (address, argv, isTrusted) => {
  const { isInstalled, bridge } = install(address, { argv })
  expect([isInstalled, bridge !== undefined]).toEqual([isTrusted, isTrusted])
  // Every address is tried again in a frame, where even an allowed origin is refused.
  expect(install(address, { argv }, true).isInstalled).toBe(false)
})

it('tells what the desktop can do: first what the window says, then what the host knows', async () => {
  // The text "true" is no boolean and is dropped, so localFfmpeg starts as false.
  const argv = [capabilities(encodeURIComponent('{"jimengLocal":true,"localFfmpeg":"true","autoUpdate":true}'))]
  let answer = (_value: unknown) => {}
  // A promise runs its executor at once, so by the time install returns, answer already resolves
  // the bridge's question.
  const invoke = () => new Promise<unknown>((resolve) => (answer = resolve))
  const { bridge } = install('https://web.example/', { argv, host: { invoke, on: vi.fn(), listenerCount: () => 0 } })
  const none = { libtvCli: false, localComfyUi: false, localStorageManagement: false }
  expect(bridge.capabilities).toEqual({ ...none, jimengLocal: true, localFfmpeg: false, autoUpdate: true })
  // The first two are execution modes and overrule the window: true becomes false, and false
  // becomes true. The host's autoUpdate is no execution mode, so the window's true stays.
  answer({ jimeng_local: false, ffmpeg_local: true, autoUpdate: false })
  await waitFor(() => expect(bridge.capabilities.localFfmpeg).toBe(true))
  expect(bridge.capabilities).toEqual({ ...none, jimengLocal: false, localFfmpeg: true, autoUpdate: true })

  // A lone percent sign cannot be decoded, and the failure must leave the bridge installed with
  // every capability false.
  expect(
    Object.values(install('https://web.example/', { argv: [capabilities('%')] }).bridge.capabilities),
  ).not.toContain(true)
})

it('sends plain data only, and nothing that is no request', () => {
  const { bridge, host, heard } = install('https://web.example/')
  // Installing already asked for the capabilities; without the reset that call would count below.
  host.invoke.mockClear()
  const unchecked = bridge as unknown as Record<string, (argument?: unknown) => unknown>
  // These throw before the host is asked, which the check after the loop relies on.
  for (const [member, argument, message] of [
    ['executeExternalJob', [], 'request must be a plain object'],
    ['executeExternalJob', new Date(), 'request must be a plain object'],
    ['cancelExternalJob', ' ', 'jobId must be a non-empty string'],
    ['retryUploadOutbox', '', 'entryId must be a non-empty string'],
    ['onExternalJobEvent', {}, 'listener must be a function'],
  ] as const) {
    expect(() => unchecked[member]?.(argument), member).toThrow(new TypeError(message))
  }
  expect(() => bridge.jimengLocal.saveAndValidate(' ')).toThrow('sessionId must be a non-empty string')
  expect(host.invoke).not.toHaveBeenCalled()

  void bridge.cancelExternalJob(' job ')
  void bridge.retryUploadOutbox()
  void bridge.jimengLocal.saveAndValidate(' sid ')
  expect(host.invoke.mock.calls).toEqual([
    ['plotvane:vq-plan-a-external-job-cancel', 'job'],
    ['plotvane:vq-plan-a-upload-outbox-retry', undefined],
    ['plotvane:jimeng-local-save-validate', { sessionId: 'sid' }],
  ])

  const seen: unknown[] = []
  // Both listeners write to the event they get. With a shared object the original jobId would no
  // longer be job.
  const listen = () => bridge.onExternalJobEvent((event) => seen.push(Object.assign(event, { jobId: 'changed' })))
  const [stop] = [listen(), listen()]
  const event = { type: 'heartbeat', jobId: 'job' }
  for (const listener of heard) listener(event)
  expect([seen.length, event.jobId]).toEqual([2, 'job'])
  // Stopping twice must not remove the other listener, so one is left of two.
  stop()
  stop()
  expect(heard.size).toBe(1)
})
