import { expect, it, vi } from 'vitest'
import { startPackage } from './package-runner'
import { startTestJob } from './testing'

it('keeps a result that was paid for while the disk is full, and has the model make no other', async () => {
  const { core, job, call } = startTestJob({ faux: true })
  const submit = vi.spyOn(core, 'submit').mockImplementationOnce(() => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  const { outcome } = startPackage({ core: call, gateway: vi.fn(), payerOf: vi.fn() }, job, ['chunk:1'])
  expect(await outcome).toMatchObject({ ok: true })
  expect(submit.mock.calls[0]).toEqual(submit.mock.calls[1])
  expect(submit).toHaveBeenCalledTimes(2)
})
