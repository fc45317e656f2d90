import { afterEach, expect, it, vi } from 'vitest'
import type { CoreCall } from './core/core'
import { createEngine } from './engine'
import { startTestJob } from './testing'

afterEach(() => void vi.useRealTimers())

it('tells why a step waits for a full disk, and waits no longer than the author wants', async () => {
  vi.useFakeTimers()
  const { core, job } = startTestJob({ faux: true })
  const onFullDisk: CoreCall = async (method, ...args) => {
    if (method === 'get') return Reflect.apply(core[method], core, args)
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  }
  const engine = createEngine(onFullDisk, () => expect.fail('Nothing can be stored'))
  const step = engine.runNextPackage(job.id).catch(String)
  await vi.advanceTimersByTimeAsync(2500)
  expect(engine.refusalOf(job.id)).toContain('磁盘可用空间不足')

  await expect(engine.control(job.id, { action: 'stop' })).rejects.toThrow('full')
  await vi.advanceTimersByTimeAsync(1000)
  expect(await step).toContain('磁盘可用空间不足')
})
