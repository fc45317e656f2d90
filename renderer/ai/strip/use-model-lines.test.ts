import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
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

const lines = (...names: string[]) => names.map((name) => ({ value: name, label: `${name} 线路` }))
const CATALOG = {
  models: lines('preferred', 'kept'),
  preferredModel: 'preferred',
  imageModels: lines('painter'),
  preferredImageModel: 'painter',
  videoModels: [],
  preferredVideoModel: '',
}

test('the author hears of each line that another one answers for, once', async () => {
  const { store, bridge } = await startStore(libraryOf(1), {
    fetchDuskmereModels: async () => ({ success: true, result: CATALOG }),
  })
  store.updateActiveAiProfileModel('withdrawn')
  const warn = vi.fn()
  effectScope().run(() => useModelLines(warn))
  for (const model of ['withdrawn', 'cloud::of-a-storyboard', 'cloud::of-a-storyboard'])
    bridge.emit('onWritingLineReplaced', { model, usedInstead: 'preferred 线路' })
  await vi.waitFor(() => expect(store.appSettings).toMatchObject({ model: 'preferred' }))
  expect(warn.mock.calls).toEqual([
    ['“of-a-storyboard”已下架，这里改由云端默认的“preferred 线路”回答，按它计费。'],
    ['原手动选择的模型已下架，已切回云端默认模型。'],
  ])
})

test('the author hears of it also while the lines cannot be read', async () => {
  const { store, bridge } = await startStore(libraryOf(1), {
    fetchDuskmereModels: async () => ({ success: false, error: '离线' }),
  })
  store.updateActiveAiProfileModel('withdrawn')
  const warn = vi.fn()
  effectScope().run(() => useModelLines(warn))
  bridge.emit('onWritingLineReplaced', { model: 'withdrawn', usedInstead: 'preferred 线路' })
  await vi.waitFor(() => expect(warn).toHaveBeenCalledOnce())
})

test.each([
  ['a chosen image line', 'withdrawn', 1],
  ['the line with which pictures are switched on', CLOUD_IMAGE_MODEL, 0],
])('%s that is gone gives way to the preferred one, with %3$i warnings', async (_, imageModel, warnings) => {
  const { store } = await startStore(libraryOf(1), {
    fetchDuskmereModels: async () => ({ success: true, result: CATALOG }),
  })
  store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
  store.updateAppSetting('imageModel', imageModel)
  const warn = vi.fn()
  await effectScope().run(() => useModelLines(warn).handleFetchModels())
  expect(store.appSettings.imageModel).toBe('painter')
  expect(warn).toHaveBeenCalledTimes(warnings)
})
