import { startLocalCloud } from '@local-cloud/start'
import { expect, onTestFinished, test } from 'vitest'
import { download } from './download'

test.each([
  ['never ends', { stall: 'body' }, { timeoutMs: 50 }, '超时'],
  ['outgrows the limit before it ends', { keepOpen: true }, { maxBytes: 99 }, '过大'],
] as const)('a download that %s is given up', async (_how, delivery, limits, message) => {
  const server = await startLocalCloud()
  onTestFinished(server.stop)
  server.fault({ status: 200, body: new Uint8Array(100), ...delivery })
  const options = { timeoutMs: 60_000, timeoutMessage: '超时', check() {}, ...limits }
  await expect(download(server.url, options)).rejects.toThrow(message)
})

test('a picture whose connection breaks is fetched again, and a refusal is not asked twice', async () => {
  const server = await startLocalCloud()
  onTestFinished(server.stop)
  const check = ({ ok, status }: Response) => {
    if (!ok) throw new Error(`HTTP ${status}`)
  }
  const options = { timeoutMs: 60_000, timeoutMessage: '超时', pausesMs: [0, 0], check }
  const picture = { path: '/picture', status: 200, body: new Uint8Array(100) }
  server.fault({ ...picture, close: 'in-body' })
  server.fault({ path: '/picture', close: 'at-once' })
  server.fault(picture)
  const { bytes } = await download(`${server.url}/picture`, options)
  expect([bytes.length, server.requestsTo('/picture').length]).toEqual([100, 3])
  server.fault({ path: '/refused', status: 403 })
  await expect(download(`${server.url}/refused`, options)).rejects.toThrow('HTTP 403')
  expect(server.requestsTo('/refused')).toHaveLength(1)
})
