import { startStore } from '@renderer/testing/store-fixture'
import { expect, it } from 'vitest'
import { settle, useFakeClock } from './testing'

useFakeClock()

it('mirrors the active profile, and only that one, at the top level, never with a key', async () => {
  const { store, host } = await startStore()
  const first = store.appSettings.aiProfiles[0]!
  store.updateAppSetting('aiProfiles', [first, { ...first, id: 'second' }])
  store.updateAiProfile('second', { model: '乙', modelSelectionMode: 'manual', temperature: 0.3, apiKey: 'secret' })
  store.switchAiProfile('gone')
  expect(store.appSettings).toMatchObject({ activeAiProfileId: first.id, model: first.model })

  store.switchAiProfile('second')
  expect(store.appSettings).toMatchObject({ model: '乙', modelSelectionMode: 'manual', temperature: 0.3 })
  store.updateAiProfile('second', { model: undefined, temperature: undefined })
  expect([store.appSettings.model, store.appSettings.temperature]).toEqual(['乙', undefined])

  store.updateActiveAiProfileModel('丙', 'cloud-default')
  await settle()
  const choice = { model: '丙', modelSelectionMode: 'cloud-default', apiKey: '' }
  expect(host.api.saveAppSettings.mock.calls).toMatchObject([
    [{ appSettings: { ...choice, aiProfiles: [first, choice] } }],
  ])
})
