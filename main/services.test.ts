import { join } from 'node:path'
import { createMemoryDesktop } from '@desktop/memory/memory-desktop'
import { HOST_EVENTS, REQUEST_CHANNELS } from '@shared/channels'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createLifecycle } from './app/lifecycle'
import { createPageRoutes } from './app/page-routes'
import { createWindowPair } from './app/window-pair'
import { createHostChannels } from './channels/host-channels'
import { wireServices } from './services'
import { temporaryDirectory } from './support/testing'
import { createWindowManager } from './windows/window-manager'

it('answers every channel of the table, each under a name of its own', async () => {
  const userDataDir = temporaryDirectory()
  const desktop = createMemoryDesktop()
  const handle = vi.spyOn(desktop, 'handle')
  const lifecycle = createLifecycle()
  onTestFinished(lifecycle.stop)
  const host = {
    userDataDir,
    dataDir: join(userDataDir, 'data'),
    env: {},
    desktop,
    windows: createWindowPair(desktop, 'linux'),
    channels: createHostChannels(desktop),
    lifecycle,
    pageRoutes: createPageRoutes(),
    recordAppCrashEvent: () => {},
  }
  createWindowManager({ ...host, ...wireServices(host), bridgeScript: '' })

  const handled = handle.mock.calls.map(([name]) => name)
  const names = Object.values({ ...REQUEST_CHANNELS, ...HOST_EVENTS }).map(({ name }) => name)
  expect(Object.values(REQUEST_CHANNELS).filter(({ name }) => !handled.includes(name))).toEqual([])
  expect(names).toEqual([...new Set(names)])

  const window = await desktop.openWindow({ path: '/' })
  const asked = window.invoke('plotvane:vq-plan-a-external-job-execute', {})
  await expect(asked).rejects.toThrow('Untrusted Plan A IPC sender')
})
