import { startLocalCloud } from '@local-cloud/start'
import { temporaryDirectory } from '@main/support/testing'
import { expect, onTestFinished, test } from 'vitest'
import { createIpWorkerClient } from './client'

test('a worker that hangs is ended with all its requests, and the next request starts another', async () => {
  const cloud = await startLocalCloud()
  const root = temporaryDirectory()
  let exits = 0
  const client = createIpWorkerClient({
    workerData: () => ({ root, sources: { feedOrigin: cloud.url } }),
    onProgress: () => {},
    readPage: () => Promise.reject(new Error('No site')),
    exitMessage: 'IP 监控后台已退出',
    onExit: () => exits++,
    limitMs: (command) => (command === 'run' ? 1 : 60_000),
  })
  onTestFinished(async () => {
    await client.stop()
    await cloud.stop()
  })
  const { baseline } = await client.request('state')
  cloud.fault({ path: '/plotvane/', stall: 'headers' })
  await expect(client.request('run')).rejects.toThrow('IP 监控后台已退出')
  expect(await client.request('state')).toMatchObject({ baseline, progress: { running: false } })
  expect(exits).toBe(1)
  await client.stop()
  await expect(client.request('state')).rejects.toThrow('应用正在关闭')
})
