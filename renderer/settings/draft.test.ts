import { startStore } from '@renderer/testing/store-fixture'
import type { CloudModelCatalog } from '@shared/cloud/types'
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { normalizeAiProfile, normalizeAppSettings } from '@shared/settings/normalize'
import { expect, test } from 'vitest'
import {
  activeProfileOf,
  addProfile,
  applyCloudImageModel,
  draftOf,
  reconcileImageModel,
  removeActiveProfile,
  writeDraftToStore,
} from './draft'
import { applyLineToProfile, FOLLOW_CLOUD_DEFAULT, lineChoices } from './writing-lines'

const CATALOG: CloudModelCatalog = {
  models: [
    { value: 'long', label: '长文' },
    { value: 'fast', label: '快速' },
    { value: 'on-this-machine', label: '本机', provider: 'local:runner' },
  ],
  preferredModel: 'long',
  imageModels: [{ value: 'libtv-image', label: '本机', image: { isDefault: true } }],
  preferredImageModel: 'libtv-image',
  videoModels: [],
  preferredVideoModel: '',
}

test('edits reach the store only on saving, and then requests use the active profile', async () => {
  const { store } = await startStore()
  const before = structuredClone(store.appSettings)
  const draft = draftOf(store.appSettings)
  let base = draftOf(store.appSettings)
  function save() {
    writeDraftToStore({ base, own: draft }, store)
    base = draftOf(store.appSettings)
  }
  Object.assign(activeProfileOf(draft)!, { temperature: 1.2 })
  applyLineToProfile(activeProfileOf(draft)!, 'fast', CATALOG)
  expect(store.appSettings).toEqual(before)

  save()
  expect(store.appSettings).toMatchObject({ model: 'fast', modelSelectionMode: 'manual', temperature: 1.2 })

  addProfile(draft)
  applyLineToProfile(activeProfileOf(draft)!, FOLLOW_CLOUD_DEFAULT, CATALOG)
  save()
  expect(store.appSettings.aiProfiles.map(({ name }) => name)).toEqual(['云端线路', '云端线路 2'])
  expect(store.appSettings).toMatchObject({ model: 'long', modelSelectionMode: 'cloud-default' })
  expect(store.appSettings.temperature).toBeUndefined()

  removeActiveProfile(draft)
  removeActiveProfile(draft)
  save()
  expect(store.appSettings).toMatchObject({ model: 'fast', aiProfiles: [{ name: '云端线路' }] })
})

test('the line that a new team has brought meanwhile stays, unless the author has chosen another', async () => {
  const { store } = await startStore()
  const base = draftOf(store.appSettings)
  const own = draftOf(store.appSettings)
  Object.assign(activeProfileOf(own)!, { name: '主力', temperature: 1.2 })
  store.updateActiveAiProfileModel('team-line', 'cloud-default')
  store.updateAppSetting('imageModel', 'team-ink')
  writeDraftToStore({ base, own }, store)
  expect(store.appSettings).toMatchObject({ model: 'team-line', temperature: 1.2, imageModel: 'team-ink' })
  expect(store.appSettings.aiProfiles).toMatchObject([{ name: '主力', model: 'team-line' }])

  applyLineToProfile(activeProfileOf(own)!, 'fast', CATALOG)
  writeDraftToStore({ base, own }, store)
  expect(store.appSettings).toMatchObject({ model: 'fast', modelSelectionMode: 'manual' })
})

test('a chosen image line stays until a list that was read lacks it', () => {
  const { imageModels, preferredImageModel, ...unread } = CATALOG
  const offered = { ...CATALOG, imageModels: [{ value: 'ink', label: '水墨' }], preferredImageModel: 'ink' }
  const draft = { ...normalizeAppSettings(), imageProvider: CLOUD_IMAGE_PROVIDER, imageModel: 'oil' }
  reconcileImageModel(draft, unread)
  expect(draft.imageModel).toBe('oil')
  reconcileImageModel(draft, offered)
  expect(draft.imageModel).toBe('ink')
})

test('lines of local executors are never offered, and a withdrawn line says so', () => {
  const labels = lineChoices(normalizeAiProfile({ model: 'old' }), CATALOG).map(({ label }) => label)
  expect(labels).toEqual(['跟随云端默认：长文', '长文', '快速', 'old（已下架）'])

  const draft = normalizeAppSettings()
  applyCloudImageModel(draft, CATALOG)
  expect(draft.imageModel).toBe(CLOUD_IMAGE_MODEL)
})
