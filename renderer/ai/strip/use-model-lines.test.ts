import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useModelLines } from './use-model-lines'

test.for([
  ['a listed choice stays', 'kept', 'manual', 'preferred', 'kept', 0],
  ['a withdrawn choice falls back with a warning', 'gone', 'manual', 'preferred', 'preferred', 1],
  ['a local line counts as withdrawn', 'local:x', 'manual', 'preferred', 'preferred', 1],
  ['the default follows silently', 'kept', 'cloud-default', 'preferred', 'preferred', 0],
  ['nothing changes without a preferred line', 'gone', 'manual', '', 'gone', 0],
] as const)('%s', async ([, model, mode, preferredModel, expected, warnings]) => {
  const models = ['preferred', 'kept', 'local:x'].map((value) => ({ value, label: value }))
  const result = {
    models,
    preferredModel,
    imageModels: [],
    preferredImageModel: '',
    videoModels: [],
    preferredVideoModel: '',
  }
  const { store } = await startStore(libraryOf(1), { fetchDuskmereModels: async () => ({ success: true, result }) })
  store.updateActiveAiProfileModel(model, mode)
  const warn = vi.fn()
  await effectScope().run(() => useModelLines(warn).handleFetchModels())
  expect(store.appSettings.model).toBe(expected)
  expect(warn).toHaveBeenCalledTimes(warnings)
})
