import { LINE_DOWN } from '@shared/ai/line-pause'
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

it('uses up no attempt while the line takes nothing on', async () => {
  const { core, job } = startTestJob()
  const call: CoreCall = async (method, ...args) => Reflect.apply(core[method], core, args)
  const { runNextPackage } = createEngine(call, ({ id }, unitIds) => {
    core.openPackage(id, unitIds)
    const outcome = { ok: false, error: '砚舟写作写作模型请求失败（503）：服务繁忙' } as const
    return { outcome: Promise.resolve(outcome), refusal: () => '', kill() {} }
  })
  for (let step = 0; step < 5; step++)
    expect(await runNextPackage(job.id)).toMatchObject({ retrying: { message: LINE_DOWN } })
  expect(core.get(job.id).units['chunk:1']).toMatchObject({ status: 'pending', attempts: 0 })
})

it('gives up after three attempts that were paid for in part', async () => {
  const { core, job } = startTestJob()
  const call: CoreCall = async (method, ...args) => Reflect.apply(core[method], core, args)
  const { runNextPackage } = createEngine(call, ({ id }, unitIds) => {
    core.openPackage(id, unitIds)
    core.recordUsage(id, { attempts: 1 })
    const outcome = { ok: false, error: '砚舟写作写作模型请求失败（429）：请求过多' } as const
    return { outcome: Promise.resolve(outcome), refusal: () => '', kill() {} }
  })
  for (let step = 0; step < 3; step++) await runNextPackage(job.id).catch(() => {})
  expect(core.get(job.id).units['chunk:1']).toMatchObject({ status: 'failed', attempts: 3 })
})
