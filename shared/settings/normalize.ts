import {
  asRecord,
  asText,
  choice,
  dropUndefined,
  numberInRange,
  recordList,
  scalarText,
  textFields,
  trimmedText,
  type UnknownRecord,
} from '@shared/values'
import {
  CLOUD_DEFAULT_MODEL,
  CLOUD_IMAGE_MODEL,
  CLOUD_IMAGE_PROVIDER,
  CLOUD_PROFILE_ID,
  CLOUD_PROFILE_NAME,
  CLOUD_PROVIDER,
  CLOUD_VIDEO_MODEL,
  CLOUD_VIDEO_PROVIDER,
  LEGACY_FIXED_CLOUD_MODEL,
} from './cloud-lines'
import type { AiProfile, AppSettings, ModelSelectionMode, PageSettings } from './types'

const UI_SCALE_RANGE = { min: 0.75, max: 1.75 } as const
export const AI_TIMEOUT_SECONDS_RANGE = { min: 30, max: 600 } as const
export const DEFAULT_AI_TIMEOUT_SECONDS = 180

function sampling(stored: UnknownRecord) {
  return { temperature: numberInRange(stored.temperature, 0, 2), topP: numberInRange(stored.topP, 0, 1) }
}

function selectionMode(stored: unknown, model: string): ModelSelectionMode {
  return choice(stored, ['manual', 'cloud-default'], model === LEGACY_FIXED_CLOUD_MODEL ? 'cloud-default' : 'manual')
}

function commonFields(stored: UnknownRecord) {
  return {
    apiKey: '',
    imageApiKey: '',
    videoProvider: trimmedText(stored.videoProvider) || CLOUD_VIDEO_PROVIDER,
    videoModel: trimmedText(stored.videoModel) || CLOUD_VIDEO_MODEL,
    autoSaveInterval: trimmedText(stored.autoSaveInterval) || '5m',
    uiScale: numberInRange(stored.uiScale, UI_SCALE_RANGE.min, UI_SCALE_RANGE.max) ?? 1,
    darkModeStyle: 'nord',
  }
}

function storedTimeout(stored: UnknownRecord): number | undefined {
  return numberInRange(stored.aiTimeoutSeconds, AI_TIMEOUT_SECONDS_RANGE.min, AI_TIMEOUT_SECONDS_RANGE.max)
}

function normalizeStoredAiProfile(profile: UnknownRecord): AiProfile {
  const model = scalarText(profile.model)
  return dropUndefined({
    ...textFields(profile, 'id', 'name', 'provider', 'baseUrl'),
    apiKey: '',
    model,
    modelSelectionMode: selectionMode(profile.modelSelectionMode, model),
    ...sampling(profile),
  })
}

/** The settings as the host stores them: field by field, whatever provider they name, and never with a key. */
export function normalizeStoredAppSettings(value?: unknown): AppSettings {
  const stored = asRecord(value)
  return dropUndefined({
    provider: asText(stored.provider) || 'openai-compatible',
    model: asText(stored.model),
    baseUrl: asText(stored.baseUrl),
    ...sampling(stored),
    aiProfiles: recordList(stored.aiProfiles)
      .map(normalizeStoredAiProfile)
      .filter((profile) => profile.id),
    activeAiProfileId: asText(stored.activeAiProfileId),
    imageProvider: asText(stored.imageProvider),
    imageModel: asText(stored.imageModel),
    imageBaseUrl: asText(stored.imageBaseUrl),
    ...commonFields(stored),
    darkMode: Boolean(stored.darkMode),
    aiTimeoutSeconds: storedTimeout(stored),
  })
}

/** A profile as pages hold it: always a cloud line. */
export function normalizeAiProfile(value: unknown): AiProfile {
  const profile = asRecord(value)
  return normalizeStoredAiProfile({
    ...profile,
    name: scalarText(profile.name) || CLOUD_PROFILE_NAME,
    provider: CLOUD_PROVIDER,
    baseUrl: '',
    model: scalarText(profile.model) || CLOUD_DEFAULT_MODEL,
  })
}

function createCloudProfile(settings: UnknownRecord): AiProfile {
  return normalizeAiProfile({
    id: CLOUD_PROFILE_ID,
    model: settings.model,
    modelSelectionMode: settings.modelSelectionMode === 'manual' ? 'manual' : 'cloud-default',
    ...sampling(settings),
  })
}

/** The settings as pages hold them: cloud lines only, at least one profile, the active one copied to the top. */
export function normalizeAppSettings(value?: unknown): PageSettings {
  const stored = asRecord(value)
  const [first = createCloudProfile(stored), ...others] = recordList(stored.aiProfiles)
    .filter((profile) => scalarText(profile.provider) === CLOUD_PROVIDER)
    .map(normalizeAiProfile)
    .filter((profile) => profile.id)
  const aiProfiles = [first, ...others]
  const active = aiProfiles.find((profile) => profile.id === trimmedText(stored.activeAiProfileId)) ?? first
  const hasImageLine = trimmedText(stored.imageProvider) === CLOUD_IMAGE_PROVIDER
  return dropUndefined({
    provider: CLOUD_PROVIDER,
    model: active.model,
    modelSelectionMode: active.modelSelectionMode,
    baseUrl: '',
    ...sampling({ ...stored, ...active }),
    aiProfiles,
    activeAiProfileId: active.id,
    imageProvider: hasImageLine ? CLOUD_IMAGE_PROVIDER : '',
    imageModel: hasImageLine ? trimmedText(stored.imageModel) || CLOUD_IMAGE_MODEL : '',
    imageBaseUrl: '',
    ...commonFields(stored),
    darkMode: stored.darkMode === true,
    aiTimeoutSeconds: storedTimeout(stored) ?? DEFAULT_AI_TIMEOUT_SECONDS,
  })
}
