import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createMemoryPartition } from '@desktop/memory/memory-partition'
import { startLocalCloud } from '@local-cloud/start'
import { IP_MONITOR_DATABASE } from '@main/backups/regenerable'
import { createMemoryChannels } from '@main/channels/memory-channels'
import { temporaryDirectory } from '@main/support/testing'
import { deferred } from '@shared/async/waits'
import { defaultIpSettings } from '@shared/ip-monitor/settings'
import { waitFor } from '@tests/waits'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startIpMonitor } from './start'

async function setUp(env: NodeJS.ProcessEnv = {}) {
  const cloud = await startLocalCloud()
  const userDataDir = temporaryDirectory()
  const channels = createMemoryChannels()
  const chosen: (string | undefined)[] = []
  const asked: (string | undefined)[] = []
  const monitor = startIpMonitor({
    channels,
    env,
    userDataDir,
    ownCloudUrl: cloud.url,
    desktop: {
      partition: createMemoryPartition,
      dialogs: {
        saveFile: async ({ defaultPath }) => {
          asked.push(defaultPath)
          return chosen.shift()
        },
      },
    },
  })
  onTestFinished(async () => {
    await monitor.stop()
    await cloud.stop()
  })
  return { cloud, userDataDir, monitor, chosen, asked, ...channels }
}

test('the first question loads the report; later ones only what is new', async () => {
  const { cloud, invoke, events, monitor, userDataDir } = await setUp()
  await monitor.start()
  expect(existsSync(join(userDataDir, 'data', IP_MONITOR_DATABASE))).toBe(false)

  const [state, report] = await Promise.all([invoke('getIpMonitorState', undefined), invoke('queryIpReport', {})])
  const total = cloud.ipFeed.works().length
  expect(state).toMatchObject({ success: true, result: { baseline: { ready: true, total }, runs: [{ total }] } })
  expect(report).toMatchObject({ success: true, result: { count: total } })
  expect(events('onIpMonitorProgress').at(-1)).toMatchObject({ running: false, message: /^云端日报已更新 · / })
  expect(await invoke('runIpMonitor', undefined)).toEqual({ success: true, result: false })

  const settings = { ...defaultIpSettings(), enabled: true, time: '00:00' }
  expect(await invoke('saveIpMonitorSettings', { ...settings, tierAReaders: 1 })).toEqual({
    success: false,
    error: 'A 档在读数不能低于长篇门槛',
  })
  expect(await invoke('saveIpMonitorSettings', settings)).toEqual({ success: true, result: settings })
})

test('a first load that fails is told and not repeated; the daily sync is tried once', async () => {
  const { cloud, invoke, monitor } = await setUp()
  const catalogueReads = () => cloud.requests.filter(({ path }) => path.endsWith('/latest.json')).length
  cloud.fault({ path: '/plotvane/', status: 503, times: Number.POSITIVE_INFINITY })
  const failed = { baseline: { ready: false, error: '云端 IP 目录读取失败（HTTP 503），本机日报保留' } }
  expect(await invoke('getIpMonitorState', undefined)).toMatchObject({ result: failed })
  expect(await invoke('getIpMonitorState', undefined)).toMatchObject({
    result: { ...failed, runs: [{ status: 'error', trigger: 'auto' }] },
  })
  await invoke('saveIpMonitorSettings', { ...defaultIpSettings(), enabled: true, time: '00:00', lookbackMonths: 3 })
  await monitor.start()
  await monitor.start()
  expect(catalogueReads()).toBe(2)
})

test('the daily sync waits a minute after the machine has slept, until it is online', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { cloud, invoke, monitor } = await setUp()
  const catalogueReads = () => cloud.requests.filter(({ path }) => path.endsWith('/latest.json')).length
  const save = () => invoke('saveIpMonitorSettings', { ...defaultIpSettings(), enabled: true, time: '00:00' })
  await monitor.start()
  await save()
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  vi.advanceTimersByTime(60_000)
  // A sync that has begun refuses it.
  expect(await save()).toMatchObject({ success: true })
  vi.advanceTimersByTime(60_000)
  await waitFor(() => expect(catalogueReads()).toBe(1))
})

test('one thing at a time: a running sync refuses another, new rules and an export, and can be canceled', async () => {
  const { cloud, invoke, events, chosen, userDataDir } = await setUp()
  await invoke('getIpMonitorState', undefined)
  const held = deferred()
  cloud.fault({ path: '/plotvane/', stall: 'headers', until: held.promise })
  const syncing = invoke('runIpMonitor', undefined)
  await waitFor(() => expect(events('onIpMonitorProgress').at(-1)).toMatchObject({ running: true }))
  expect(await invoke('runIpMonitor', undefined)).toMatchObject({ error: '已有同步正在进行' })
  expect(await invoke('saveIpMonitorSettings', defaultIpSettings())).toMatchObject({
    error: '请等同步或导出结束后再保存规则',
  })
  chosen.push(join(userDataDir, 'report.csv'))
  expect(await invoke('exportIpReport', { query: {}, format: 'csv' })).toMatchObject({
    error: '请等同步或导出结束后再导出日报',
  })
  expect(await invoke('cancelIpMonitor', undefined)).toEqual({ success: true, result: true })
  expect(await syncing).toEqual({ success: false, error: '云端同步已取消或超时，本机日报保留' })
  held.resolve()
  expect(await invoke('runIpMonitor', undefined)).toMatchObject({ success: true })
})

test('an export asks for its file, and writes nothing when the dialog is closed', async () => {
  const { cloud, invoke, chosen, asked, userDataDir } = await setUp()
  const request = { query: { day: '2026-11-02' }, format: 'csv' } as const
  expect(await invoke('exportIpReport', request)).toEqual({ success: true, result: { canceled: true, count: 0 } })
  expect(asked).toEqual(['IP日报-2026-11-02.csv'])
  const path = join(userDataDir, 'report.csv')
  chosen.push(path)
  const count = cloud.ipFeed.works().length
  expect(await invoke('exportIpReport', request)).toEqual({ success: true, result: { canceled: false, count } })
  expect(readFileSync(path, 'utf8').split('\r\n')).toHaveLength(count + 1)
  // @ts-expect-error A page may send anything.
  expect(await invoke('exportIpReport', { query: {}, format: 'pdf' })).toMatchObject({ error: '不支持的导出格式' })
})

test('the login window has no address of its own', async () => {
  const { invoke } = await setUp()
  expect(await invoke('loginIpMonitor', undefined)).toMatchObject({ error: '红果站点地址未配置，请参阅 README' })
})
