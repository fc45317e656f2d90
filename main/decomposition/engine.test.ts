import { PAYER_CHANGED } from '@shared/cloud/scope'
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

it('goes on with the others after a refusal, and names it at the end', async () => {
  const chapters = Array.from({ length: 40 }, (_, at) => ({ id: `c${at}`, title: '', order: at + 1, text: '正文' }))
  const { core, job } = startTestJob({ chapters })
  const call: CoreCall = async (method, ...args) => Reflect.apply(core[method], core, args)
  const error = '模型拒绝了这次请求：抱歉，我无法描写呼吸机超时。'
  const { runNextPackage } = createEngine(call, ({ id }, unitIds) => {
    core.openPackage(id, unitIds)
    return { outcome: Promise.resolve({ ok: false, error }), refusal: () => '', kill() {} }
  })
  expect(await runNextPackage(job.id)).toMatchObject({ ran: true })
  await expect(runNextPackage(job.id)).rejects.toThrow('有 8 项未完成，已保留其他成果。阅读块 1（5 章）：模型拒绝了')
})

it('stops where another account would pay, and counts nothing as failed', async () => {
  const { core, job } = startTestJob()
  const call: CoreCall = async (method, ...args) => Reflect.apply(core[method], core, args)
  const { runNextPackage } = createEngine(call, ({ id }, unitIds) => {
    core.openPackage(id, unitIds)
    return { outcome: Promise.resolve({ ok: false, error: PAYER_CHANGED }), refusal: () => '', kill() {} }
  })
  await expect(runNextPackage(job.id)).rejects.toThrow(PAYER_CHANGED)
  const { status, units } = core.get(job.id)
  expect([status, units['chunk:1']?.status]).toEqual(['stopped', 'pending'])
})

it.each([
  ['terminated', '线路连续中断，任务已暂停'],
  [
    '模型仍未通过 spawn_subagent 成功提交当前阶段结果。请重试当前阶段或检查模型的工具调用支持。',
    '没有调用工具，任务已暂停',
  ],
])('pauses when one package after the other ends so: %s, and leaves the others their attempts', async (error, told) => {
  const chapters = Array.from({ length: 40 }, (_, at) => ({
    id: `c${at}`,
    title: '',
    order: at + 1,
    text: '正文'.repeat(9000),
  }))
  const { core, job } = startTestJob({ chapters })
  const call: CoreCall = async (method, ...args) => Reflect.apply(core[method], core, args)
  const { runNextPackage } = createEngine(call, ({ id }, unitIds) => {
    core.openPackage(id, unitIds)
    return { outcome: Promise.resolve({ ok: false, error }), refusal: () => '', kill() {} }
  })
  const untouched = () => Object.values(core.get(job.id).units).filter(({ attempts }) => attempts === 0).length
  await runNextPackage(job.id)
  const left = untouched()
  await runNextPackage(job.id)
  await expect(runNextPackage(job.id)).rejects.toThrow(told)
  expect([core.get(job.id).status, untouched()]).toEqual(['stopped', left])
  expect(left).toBeGreaterThan(0)
})
