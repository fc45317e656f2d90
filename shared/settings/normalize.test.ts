import { expect, it } from 'vitest'
import {
  CLOUD_DEFAULT_MODEL,
  CLOUD_IMAGE_MODEL,
  CLOUD_IMAGE_PROVIDER,
  CLOUD_PROFILE_ID,
  CLOUD_PROVIDER,
} from './cloud-lines'
import { normalizeAppSettings, normalizeStoredAppSettings } from './normalize'

const outside = { id: 'outside', provider: 'openai-compatible', apiKey: 'secret' }
const messy = {
  apiKey: 'secret',
  imageApiKey: 'secret',
  model: 'old',
  temperature: 9,
  topP: 0.5,
  activeAiProfileId: 'deleted',
  aiProfiles: [
    outside,
    null,
    { provider: CLOUD_PROVIDER },
    { id: 'mine', provider: CLOUD_PROVIDER, model: 'm', topP: -1 },
  ],
  imageProvider: ` ${CLOUD_IMAGE_PROVIDER} `,
  uiScale: '1.2',
  darkMode: 1,
  aiTimeoutSeconds: 900,
}

it.each([normalizeStoredAppSettings, normalizeAppSettings])('%o keeps no key and settles at once', (normalize) => {
  const settings = normalize(messy)
  expect(JSON.stringify(settings)).not.toContain('secret')
  expect(settings).toMatchObject({ uiScale: 1, temperature: 2, aiTimeoutSeconds: 600 })
  expect(normalize(settings)).toStrictEqual(settings)
})

it('stores the profiles of every provider', () => {
  expect(normalizeStoredAppSettings(messy)).toMatchObject({
    darkMode: true,
    aiProfiles: [{ id: 'outside', modelSelectionMode: 'manual' }, { id: 'mine' }],
  })
})

it('gives pages cloud lines only, with the active one on top', () => {
  expect(normalizeAppSettings(messy)).toMatchObject({
    aiProfiles: [{ id: 'mine', name: '云端线路' }],
    activeAiProfileId: 'mine',
    model: 'm',
    modelSelectionMode: 'manual',
    topP: 0,
    imageModel: CLOUD_IMAGE_MODEL,
    darkMode: false,
  })
  expect(normalizeAppSettings({ aiProfiles: [outside], imageProvider: 'other', imageModel: 'x' })).toMatchObject({
    aiProfiles: [{ id: CLOUD_PROFILE_ID, model: CLOUD_DEFAULT_MODEL }],
    modelSelectionMode: 'cloud-default',
    imageModel: '',
    aiTimeoutSeconds: 180,
  })
})
