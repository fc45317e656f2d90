import { createMemoryDesktop, type MemoryWindow } from '@desktop/memory/memory-desktop'
import { createHostChannels } from '@main/channels/host-channels'
import { PAGE_FLUSH_TIMEOUT_MS } from '@main/windows/page-flush'
import { createWindowManager } from '@main/windows/window-manager'
import { asRecord } from '@shared/values'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createApplication } from './application'
import { APP_QUIT_CLEANUP_TIMEOUT_MS, createLifecycle, type LifecycleSteps } from './lifecycle'
import { registerShellChannels } from './shell-channels'
import { createWindowPair } from './window-pair'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => void vi.useRealTimers())

const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const STEPS = ['prepare', 'start', 'finish', 'abort', 'save', 'stop'] as const

async function startApplication(
  overrides: LifecycleSteps = {},
  platform: NodeJS.Platform = 'linux',
  webOrigin?: string,
) {
  const desktop = createMemoryDesktop()
  const channels = createHostChannels(desktop)
  const lifecycle = createLifecycle()
  const calls: string[] = []
  const recordAppCrashEvent = vi.fn()
  const stepOf = (step: keyof LifecycleSteps) => () => {
    calls.push(step)
    return overrides[step]?.()
  }
  lifecycle.add('subject', Object.fromEntries(STEPS.map((step) => [step, stepOf(step)])))
  registerShellChannels({ desktop, channels, recordAppCrashEvent })
  const pair = createWindowPair(desktop, platform)
  const parts = { desktop, channels, windows: pair, lifecycle, recordAppCrashEvent }
  const windows = createWindowManager({
    ...parts,
    env: {},
    webOrigin,
    getWebCapabilities: () => undefined,
    bridgeScript: '',
    loadWebBridgeScript: async () => '',
  })
  const exit = () => calls.push('exit')
  const application = createApplication({ desktop, lifecycle, windows, recordAppCrashEvent, platform, exit })
  await application.start()
  await settle()
  expect(calls.splice(0)).toEqual(['prepare', 'start'])
  return { application, desktop, pair, calls, window: desktop.windows()[0]! }
}

async function confirmFlush(window: MemoryWindow, error?: string) {
  await settle()
  const { requestId } = asRecord(window.received.at(-1)?.payload)
  await window.invoke('plotvane:flush-confirm', { requestId, error })
  await settle()
}

describe('closing', () => {
  it('waits for the page to save, then quits once, in order', async () => {
    const { application, window, calls } = await startApplication()
    window.requestClose()
    window.requestClose()
    await settle()
    expect([window.isClosed(), window.received.length, calls]).toEqual([false, 1, []])
    void application.quit()
    await confirmFlush(window)
    expect(calls).toEqual(['finish', 'save', 'stop', 'exit'])
  })

  it.each([
    ['reports an error', (window: MemoryWindow) => confirmFlush(window, '磁盘已满')],
    ['does not answer', () => settle(PAGE_FLUSH_TIMEOUT_MS)],
  ])('asks the user when the page %s', async (_name, fail) => {
    const { application, desktop, window, calls } = await startApplication()
    desktop.dialogs.answers.message.push(0, 1)
    void application.quit()
    await fail(window)
    expect([window.isClosed(), calls]).toEqual([false, []])

    window.requestClose()
    await fail(window)
    expect(calls.at(-1)).toBe('exit')
  })

  it('is cancelled by a subject that cannot finish, and the window comes back', async () => {
    const finish = vi.fn().mockRejectedValueOnce(new Error('cannot save'))
    const { desktop, window, calls } = await startApplication({ finish })
    window.requestClose()
    await confirmFlush(window)
    expect(calls.splice(0)).toEqual(['finish'])

    const reopened = desktop.windows()[0]!
    reopened.requestClose()
    await confirmFlush(reopened)
    expect(calls).toEqual(['finish', 'save', 'stop', 'exit'])
  })

  it.each([
    ['hangs', () => new Promise(() => {})],
    ['fails with the browser gone', () => Promise.reject(new Error('no window'))],
  ])('still saves when a subject %s', async (_name, finish) => {
    const { desktop, calls } = await startApplication({ finish, prepare: () => Promise.reject(new Error('ignored')) })
    await desktop.stop()
    desktop.emit('browser-exited', { code: null, signal: 'SIGKILL' })
    await settle(APP_QUIT_CLEANUP_TIMEOUT_MS)
    expect(calls).toEqual(['finish', 'abort', 'save', 'stop', 'exit'])
  })
})

it('shows the web edition when told so, in a window that counts and hears nothing of the workspace', async () => {
  const { application, desktop, calls } = await startApplication({}, 'linux', 'https://web.example')
  const [window] = desktop.webWindows()
  expect([desktop.windows(), desktop.activeWindow(), window?.address()]).toEqual([[], window, 'https://web.example/'])
  await application.wake()
  expect(window?.state.focusCount).toBe(1)
  window?.emit('crashed', { reason: 'oom' })
  window?.emit('navigation-refused', 'https://elsewhere.example/')
  await settle()
  expect([desktop.dialogs.shown.length, desktop.state.opened]).toEqual([1, ['https://elsewhere.example/']])

  const ask = (channel: string, request?: unknown) => window!.invoke(channel, request)
  await expect(ask('plotvane:open-external-url', 'https://a.example')).rejects.toThrow('No handler')
  await expect(ask('plotvane:workspace-bootstrap-v2')).rejects.toThrow('No handler')
  window?.requestClose()
  await settle()
  expect(calls).toEqual(['finish', 'save', 'stop', 'exit'])
})

describe('the main window', () => {
  it('comes forward at a second start', async () => {
    const { application, desktop, window } = await startApplication()
    await application.wake()
    expect([desktop.windows().length, window.state.focusCount, window.state.reloadCount]).toEqual([1, 1, 0])

    desktop.dialogs.answers.message.push(1)
    window.emit('crashed', { reason: 'crashed' })
    await settle()
    await application.wake()
    expect([desktop.windows().length, window.state.focusCount, window.state.reloadCount]).toEqual([1, 2, 1])
  })

  it('takes turns with the window beside it at Ctrl+Tab, on Windows only', async () => {
    expect((await startApplication()).window.options.chords).toEqual([])
    const { desktop, pair, window } = await startApplication({}, 'win32')
    const [chord = ''] = window.options.chords ?? []
    window.emit('key', chord)
    const beside = await desktop.openWindow({ path: '/beside' })
    pair.setSecondaryWindowProvider(() => beside)
    pair.bindWindowToggleShortcut(beside)
    window.emit('key', chord)
    expect([window.state.focusCount, beside.state.focusCount]).toEqual([0, 1])
    beside.emit('key', chord)
    expect([window.state.focusCount, beside.state.focusCount]).toEqual([1, 1])
  })

  it('offers a reload after a crash, but not after the third within a minute', async () => {
    const { desktop, window } = await startApplication()
    desktop.dialogs.answers.message.push(0, 0, 0, 0)
    for (const [reason, pause] of [
      ['clean-exit', 0],
      ['crashed', 0],
      ['crashed', 0],
      ['crashed', 60_001],
      ['oom', 0],
    ] as const) {
      window.emit('crashed', { reason })
      await settle(pause)
    }
    const offer = '窗口已停止响应'
    expect(desktop.dialogs.shown.map(({ title }) => title)).toEqual([offer, offer, '窗口多次崩溃', offer])
    expect(window.state.reloadCount).toBe(3)
  })

  it('hands only web and mail addresses to the system', async () => {
    const { desktop, window } = await startApplication()
    for (const address of [
      'file:///etc/passwd',
      'https://app.invalid/a',
      'https://example.com/',
      'mailto:a@example.com',
    ]) {
      window.emit('navigation-refused', address)
    }
    const answer = await window.invoke('plotvane:open-external-url', 'javascript:alert(1)')
    expect(answer).toMatchObject({ success: false, error: expect.stringContaining('只能打开') })
    expect(desktop.state.opened).toEqual(['https://example.com/', 'mailto:a@example.com'])
  })

  it.each([
    [2, 1.75],
    [0.5, 0.75],
    ['1.2', 1.2],
    ['大', 1],
  ])('zooms by %s to %s', async (asked, factor) => {
    const { window } = await startApplication()
    expect(await window.invoke('plotvane:set-zoom-factor', asked)).toEqual({ success: true, factor })
    expect(window.state.zoom).toBe(factor)
  })
})
