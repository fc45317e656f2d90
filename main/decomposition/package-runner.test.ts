import { expect, it, onTestFinished, vi } from 'vitest'
import { createDecompositionCore } from './core/core'
import { startPackage } from './package-runner'
import { createDecompositionStore } from './store/job-store'
import { openJobDatabase } from './store/schema'
import { createAssetWriter } from './writer/asset-writer'

it('keeps a result that was paid for while the disk is full, and has the model make no other', async () => {
  const db = openJobDatabase(':memory:')
  onTestFinished(() => void db.close())
  const core = createDecompositionCore(createDecompositionStore(db), createAssetWriter(''))
  const model = { modelId: 'm', displayName: 'm', contextWindow: 128_000 }
  const { id } = core.create({
    projectId: 'p1',
    projectTitle: '书',
    chapters: [{ id: 'c1', title: '', order: 1, text: '正文' }],
    range: { start: 1, end: 1 },
    extractionMode: 'full',
    models: { reading: model, integration: model },
    baseline: {},
    faux: true,
  })
  const submit = vi.spyOn(core, 'submit').mockImplementationOnce(() => {
    throw Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' })
  })
  const { outcome } = startPackage(
    {
      core: async (method, ...args) => Reflect.apply(core[method], core, args),
      gateway: vi.fn(),
      currentScope: vi.fn(),
    },
    core.get(id),
    ['chunk:1'],
  )
  expect(await outcome).toMatchObject({ ok: true })
  expect(submit.mock.calls[0]).toEqual(submit.mock.calls[1])
  expect(submit).toHaveBeenCalledTimes(2)
})
