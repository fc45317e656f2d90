import { LINE_DOWN } from '@shared/ai/line-pause'
import { expect, it, vi } from 'vitest'
import { startPackage } from './package-runner'
import { startTestJob } from './testing'

it('keeps a result that was paid for while the disk is full, and has the model make no other', async () => {
  const { core, job, call } = startTestJob({ faux: true })
  const submit = vi.spyOn(core, 'submit').mockImplementationOnce(() => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  const { outcome } = startPackage({ core: call, gateway: vi.fn() }, job, ['chunk:1'])
  expect(await outcome).toMatchObject({ ok: true })
  expect(submit.mock.calls[0]).toEqual(submit.mock.calls[1])
  expect(submit).toHaveBeenCalledTimes(2)
})

it('waits for a line that is down within the package, which costs it nothing', async () => {
  const { core, job, call } = startTestJob()
  const unreached = Object.assign(new Error('fetch failed', { cause: { code: 'ECONNREFUSED' } }), { retryAfterMs: 1 })
  const told: string[] = []
  const gateway = vi.fn(async () => {
    told.push(running.refusal())
    throw told.length < 5 ? unreached : Object.assign(new Error('余额不足'), { status: 402 })
  })
  const running = startPackage({ core: call, gateway }, job, ['chunk:1'])
  expect(await running.outcome).toEqual({ ok: false, error: '余额不足' })
  expect(told).toEqual(['', ...Array(4).fill(LINE_DOWN)])
  expect(core.get(job.id).units['chunk:1']?.attempts).toBe(1)
})
