import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryDesktop } from '@desktop/memory/memory-desktop'
import { HOST_EVENTS, REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createLifecycle } from './app/lifecycle'
import { createPageRoutes } from './app/page-routes'
import { createWindowPair } from './app/window-pair'
import { createHostChannels } from './channels/host-channels'
import type { ChannelHandler } from './channels/types'
import { wireServices } from './services'
import { openDatabase } from './support/sqlite'
import { temporaryDirectory } from './support/testing'
import { adoptWebSignIn } from './web-host/sign-in'
import { createWindowManager } from './windows/window-manager'

// Nobody listens there.
const CLOUD = 'http://127.0.0.1:1'
const OUTSIDE = '../../../../elsewhere'

function startServices(userDataDir = temporaryDirectory()) {
  const desktop = createMemoryDesktop()
  const channels = createHostChannels(desktop)
  const handle = vi.spyOn(channels, 'handle')
  const lifecycle = createLifecycle()
  onTestFinished(lifecycle.stop)
  const host = {
    userDataDir,
    dataDir: join(userDataDir, 'data'),
    env: { PLOTVANE_CLOUD_URL: CLOUD },
    desktop,
    windows: createWindowPair(desktop, 'linux'),
    channels,
    lifecycle,
    pageRoutes: createPageRoutes(),
    recordAppCrashEvent: () => {},
  }
  createWindowManager({ ...host, ...wireServices(host), bridgeScript: '', loadWebBridgeScript: async () => '' })
  const handlers = new Map<RequestMember, ChannelHandler<RequestMember>>()
  for (const [member, handler] of handle.mock.calls) handlers.set(member, handler as ChannelHandler<RequestMember>)
  return { desktop, channels, handlers }
}

it('answers every channel of the table, each under a name of its own, and only to its group', async () => {
  const { desktop, channels, handlers } = startServices()
  const names = Object.values({ ...REQUEST_CHANNELS, ...HOST_EVENTS }).map(({ name }) => name)
  expect([...handlers.keys()].sort()).toEqual(Object.keys(REQUEST_CHANNELS).sort())
  expect(names).toEqual([...new Set(names)])

  const page = { id: 'web', isClosed: () => false, address: () => 'https://elsewhere.test/', send: () => {} }
  for (const { name, sender } of Object.values(REQUEST_CHANNELS)) {
    if (sender !== 'own-page-or-canvas') {
      expect(await channels.answerCanvas(name, {}, 'canvas'), name).toMatchObject({ error: '砚舟画布 请求来源无效' })
    }
    if (sender !== 'own-page-or-web-origin') {
      await expect(channels.answerWebPage(name, {}, page), name).rejects.toThrow('No handler')
    }
  }

  const window = await desktop.openWindow({ path: '/' })
  const asked = window.invoke('plotvane:vq-plan-a-external-job-execute', {})
  await expect(asked).rejects.toThrow('Untrusted Plan A IPC sender')
})

/** The members that a handler reads of a request whose every member is `value`. */
async function membersRead(handler: ChannelHandler<RequestMember>, value: unknown): Promise<string[]> {
  const members = new Set<string>()
  const request = new Proxy(
    {},
    {
      get(_, name) {
        if (typeof name !== 'string' || name === 'then') return undefined
        members.add(name)
        return value
      },
    },
  )
  await Promise.resolve(request)
    .then((asked) => handler(asked as never, { windowId: 'window-1' }))
    .catch(() => {})
  return [...members]
}

it('answers requests of wrong types, and with paths that lead out, in the envelope, and does nothing', async () => {
  const top = temporaryDirectory()
  const userDataDir = join(top, '1', '2', '3')
  mkdirSync(userDataDir, { recursive: true })
  const asked: string[] = []
  vi.stubGlobal('fetch', async (address: unknown) => {
    asked.push(String(address))
    throw new Error('offline')
  })
  onTestFinished(() => void vi.unstubAllGlobals())

  const { desktop, handlers } = startServices(userDataDir)
  const tokens = { accessToken: 'access', refreshToken: 'refresh', accessExpiresAt: '2999-01-01' }
  await adoptWebSignIn({
    directory: join(userDataDir, 'auth'),
    credentials: desktop.credentials,
    cloudUrl: CLOUD,
    deviceId: 'device',
    login: { user: { id: 'u1' }, memberships: [], tokens },
  })
  const window = await desktop.openWindow({ path: '/' })
  const workspace = aPayload({ chapters: [aChapter({ content: '<p>正文</p>' })] }, { theme: 'forest' })
  expect(await window.invoke(REQUEST_CHANNELS.saveWorkspace.name, workspace)).toMatchObject({ success: true })

  const db = openDatabase(join(userDataDir, 'data', 'workspace.db'), { readonly: true })
  onTestFinished(() => void db.close())
  const tables = db.prepare<[], { name: string }>(`SELECT name FROM sqlite_master WHERE sql LIKE 'CREATE TABLE%'`).all()
  const stored = () => tables.map(({ name }) => [name, db.prepare(`SELECT * FROM "${name}"`).all()])
  const before = stored()

  for (const [member, handler] of handlers) {
    // These take no request; the latter is slow and wants to know who has asked.
    if (handler.length === 0 || member === 'getStorageOverview') continue
    const requests: unknown[] = [undefined, 7, [OUTSIDE]]
    for (const value of [OUTSIDE, {}]) {
      const members = await membersRead(handler, value)
      requests.push(Object.fromEntries(members.map((name) => [name, value])))
    }
    for (const request of requests) {
      const answer = await window.invoke(REQUEST_CHANNELS[member].name, request)
      expect(answer, member).toMatchObject({ success: expect.any(Boolean) })
    }
    expect(stored(), member).toEqual(before)
  }
  expect(readdirSync(top)).toEqual(['1'])
  expect(desktop.state).toMatchObject({ opened: [], revealed: [] })
  expect(asked.filter((address) => !address.startsWith(CLOUD) || address.includes('../'))).toEqual([])
}, 180_000)
