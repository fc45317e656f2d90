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
