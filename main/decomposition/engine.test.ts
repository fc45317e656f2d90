import { LINE_DOWN } from '@shared/ai/line-pause'
import { expect, it } from 'vitest'
import type { CoreCall } from './core/core'
import { createEngine } from './engine'
import { startTestJob } from './testing'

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
