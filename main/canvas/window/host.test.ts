import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryDesktop } from '@desktop/memory/memory-desktop'
import { createWindowPair } from '@main/app/window-pair'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { writeFiles } from '@main/skills/testing'
import { temporaryDirectory } from '@main/support/testing'
import type { CanvasMode } from '@shared/canvas/requests'
import { stableVqCanvasSessionPartition } from '@shared/canvas/scope-storage'
import { waitFor } from '@tests/waits'
import { expect, onTestFinished, test } from 'vitest'
import { resolveVqCanvasPaths } from '../component/layout'
import type { CanvasGatewayServices } from '../gateway/options'
import { VqCanvasWindowHost } from './host'
import { IS_READY_FOR_STORYBOARD, SAVE_IN_PAGE, SHOW_ACCENT } from './page-calls'

/** A backend that agrees to everything, unless the folder has a file that says otherwise. */
const LAUNCHER = `
import { existsSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
const folder = process.argv.find((arg) => arg.startsWith('--component-root=')).slice(17)
writeFileSync(folder + '/gateway', process.env.VQ_CANVAS_CLOUD_GATEWAY_URL)
if (existsSync(folder + '/broken')) process.exit(1)
const server = createServer(async (request, response) => {
  let body = ''
  for await (const chunk of request) body += chunk
  const { scope, text } = JSON.parse(body || '{}')
  response.end(JSON.stringify(text ? { videos: [text], warnings: ['少一段'] } : { scope }))
}).listen(0, '127.0.0.1', () => {
  console.log(JSON.stringify({ type: 'tidewren-canvas-ready', port: server.address().port, version: '1' }))
})`

const at = (projectId: string, chapterId = 'c1') => ({ projectId, chapterId })

function openHost() {
  const userDataDir = temporaryDirectory()
  const component = temporaryDirectory()
  writeFiles(component, {
    'frontend/index.html': '',
    'backend/server/index.js': '',
    'launcher/embedded-server.mjs': LAUNCHER,
  })
  const env = { TIDEWREN_CANVAS_COMPONENT_DIR: component, TIDEWREN_CANVAS_NODE: process.execPath }
  const desktop = createMemoryDesktop()
  const crashes: string[] = []
  const host = new VqCanvasWindowHost({
    desktop,
    env,
    windows: createWindowPair(desktop, 'linux'),
    channels: createMemoryChannels(),
    recordAppCrashEvent: ({ event }) => void crashes.push(event),
    paths: resolveVqCanvasPaths(userDataDir, env),
    services: {} as CanvasGatewayServices,
    assets: {
      getManagedAssets: () => [],
      getChapterIds: () => undefined,
      getEpisodeAssets: async () => [],
      getStoryboardContext: async () => ({}),
      resolveLocalAssetSource: async () => null,
      resolveManagedAssetReference: async () => undefined,
    },
    account: {
      fetchDesktopBalance: async () => undefined,
      onDesktopBalanceNotification: () => () => {},
      ensureDesktopTaskNotifications: async () => {},
    },
    orders: { awaiting: async () => Promise.reject(new Error('no order')) },
    persistManagedSeedanceOutput: async () => Promise.reject(new Error('no video')),
    getJimengLocalSidecarManager() {
      throw new Error('no Jimeng account')
    },
    onEvent() {},
    readTheme: () => 'forest',
    loadBridgeScript: async () => '',
  })
  onTestFinished(() => host.forceClose())

  const partitionOf = (projectId: string) => desktop.partition(stableVqCanvasSessionPartition({ projectId }))
  const windowOf = (projectId: string) => partitionOf(projectId).windows()[0]

  // As in a real one, the page loads once the window is there.
  for (const partition of [partitionOf('p1'), partitionOf('p2')]) {
    const { openWindow } = partition
    partition.openWindow = async (options) => {
      const window = await openWindow(options)
      setImmediate(() => window.emit('loaded', undefined))
      return window
    }
  }

  const open = (scope: { projectId: string; chapterId: string }, mode: CanvasMode = 'editable') =>
    host.open({ scope, mode, projectTitle: '渡口', chapterTitle: '第一集', permissions: [], managedAssets: [] })
  return { host, desktop, component, crashes, partitionOf, windowOf, open }
}

test('a canvas that has not saved keeps its place; a saved one gives it to the next project', async () => {
  const { host, open, windowOf, partitionOf } = openHost()
  const first = await open(at('p1'))
  const window = windowOf('p1')!
  expect(partitionOf('p1').state.headers).toMatchObject([{ origins: [first.baseUrl] }])
  const asked: unknown[] = []
  let saved = false
  window.page.answerCall = (source, [options]) => {
    expect(source).toBe(SAVE_IN_PAGE)
    asked.push(options)
    return { saved }
  }

  // The same window goes on with another chapter.
  expect(await open(at('p1', 'c2'))).toEqual({ ...first, scope: at('p1', 'c2') })
  expect([windowOf('p1') === window, asked]).toEqual([true, []])

  await expect(open(at('p2'))).rejects.toThrow('画布最后的修改尚未确认保存，已取消关闭。')
  expect(host.getSession()?.scope).toEqual(at('p1', 'c2'))
  expect(window.isClosed()).toBe(false)
  saved = true
  await open(at('p2'), 'readonly')
  expect([window.isClosed(), asked]).toEqual([true, [{ hold: true }, { hold: true }]])
  expect(partitionOf('p1').state).toMatchObject({ headers: [], cookies: [], holds: 0 })

  // One that cannot be changed has nothing to save.
  windowOf('p2')!.page.answerCall = () => Promise.reject(new Error('asked'))
  await expect(host.injectStoryboard(at('p2'), 'd1', '分镜')).rejects.toThrow('请先打开本集可编辑画布')
  await host.close()
  expect(host.getSession()).toBeUndefined()
})

test('a start that fails leaves neither gateway nor window behind', async () => {
  const { component, open, partitionOf } = openHost()
  writeFiles(component, { broken: '' })
  await expect(open(at('p1'))).rejects.toThrow('backend exited before ready')
  const gateway = readFileSync(join(component, 'gateway'), 'utf8')
  await expect(fetch(gateway)).rejects.toThrow()
  await waitFor(() => expect(partitionOf('p1').state.holds).toBe(0))
  expect(partitionOf('p1').isOpen()).toBe(false)
})

test('a window that is lost takes its own backend along, not that of a canvas opened meanwhile', async () => {
  const { host, open, windowOf, crashes, desktop } = openHost()
  const first = await open(at('p1'))
  await windowOf('p1')!.destroy()
  const next = await open(at('p1'))
  expect(next.sessionId).not.toBe(first.sessionId)
  expect(host.getSession()?.sessionId).toBe(next.sessionId)

  const window = windowOf('p1')!
  desktop.dialogs.answers.message.push(0)
  window.emit('crashed', { reason: 'oom' })
  await waitFor(() => expect(window.state.reloadCount).toBe(1))
  window.emit('loaded', undefined)
  const calls: unknown[][] = []
  window.page.answerCall = (source, args) => {
    if (source === SHOW_ACCENT) return undefined
    calls.push(args)
    return source === IS_READY_FOR_STORYBOARD ? calls.length > 1 : { count: 1, assetCount: 0, warnings: ['留一张'] }
  }
  expect(await host.injectStoryboard(at('p1'), 'd1', '分镜')).toMatchObject({
    count: 1,
    warnings: ['少一段', '留一张'],
  })
  expect(calls.at(-1)).toMatchObject([{ videos: ['分镜'], source: { ...at('p1'), documentId: 'd1' } }])
  expect(crashes).toEqual(['render-process-gone'])
})
