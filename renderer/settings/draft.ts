// The settings as the dialog edits them. The store hears of them only when the author saves.
import type { AppStore } from '@renderer/store'
import { applyChange } from '@shared/changes/apply-change'
import type { Change } from '@shared/changes/types'
import { isUnsupportedLocalRoute, supportedLines } from '@shared/cloud/supported-lines'
import type { CloudModelCatalog } from '@shared/cloud/types'
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER, CLOUD_PROFILE_NAME } from '@shared/settings/cloud-lines'
import { normalizeAiProfile } from '@shared/settings/normalize'
import type { AiProfile, PageSettings } from '@shared/settings/types'
import { uniqueId } from '@shared/values'

/** How each setting gets from the dialog into the store: with the active profile, with the image line, or by itself. */
const SAVED_WITH: Record<keyof PageSettings, 'profile' | 'image' | 'itself' | 'never'> = {
  provider: 'profile',
  model: 'profile',
  modelSelectionMode: 'profile',
  apiKey: 'profile',
  baseUrl: 'profile',
  temperature: 'profile',
  topP: 'profile',
  aiProfiles: 'profile',
  activeAiProfileId: 'profile',
  imageProvider: 'image',
  imageModel: 'image',
  imageApiKey: 'image',
  imageBaseUrl: 'image',
  // The dialog does not show them.
  videoProvider: 'never',
  videoModel: 'never',
  autoSaveInterval: 'itself',
  uiScale: 'itself',
  darkMode: 'itself',
  darkModeStyle: 'itself',
  aiTimeoutSeconds: 'itself',
}
const SETTINGS = Object.keys(SAVED_WITH) as (keyof PageSettings)[]

export function draftOf(settings: PageSettings): PageSettings {
  return { ...settings, aiProfiles: settings.aiProfiles.map((profile) => ({ ...profile })) }
}

export function activeProfileOf(draft: PageSettings): AiProfile | undefined {
  return draft.aiProfiles.find(({ id }) => id === draft.activeAiProfileId)
}

function generateUniqueName(name: string, profiles: AiProfile[]): string {
  const taken = new Set(profiles.map((profile) => profile.name.trim()))
  let candidate = name
  for (let number = 2; taken.has(candidate); number += 1) candidate = `${name} ${number}`
  return candidate
}

/** The new profile follows the cloud's default line and becomes the active one. */
export function addProfile(draft: PageSettings): void {
  const name = generateUniqueName(CLOUD_PROFILE_NAME, draft.aiProfiles)
  const profile = normalizeAiProfile({ id: uniqueId('profile'), name, modelSelectionMode: 'cloud-default' })
  draft.aiProfiles.push(profile)
  draft.activeAiProfileId = profile.id
}

/** The last profile stays. */
export function removeActiveProfile(draft: PageSettings): void {
  const others = draft.aiProfiles.filter(({ id }) => id !== draft.activeAiProfileId)
  if (!others[0]) return
  draft.aiProfiles = others
  draft.activeAiProfileId = others[0].id
}

function preferredImageModel(catalog: CloudModelCatalog | null): string {
  if (!catalog?.imageModels) return CLOUD_IMAGE_MODEL
  const lines = supportedLines(catalog.imageModels)
  const preferred =
    lines.find(({ value }) => value === catalog.preferredImageModel) ?? lines.find(({ image }) => image?.isDefault)
  return preferred?.value ?? CLOUD_IMAGE_MODEL
}

export function applyCloudImageModel(draft: PageSettings, catalog: CloudModelCatalog | null): void {
  const imageModel = preferredImageModel(catalog)
  Object.assign(draft, { imageProvider: CLOUD_IMAGE_PROVIDER, imageModel, imageApiKey: '', imageBaseUrl: '' })
}

export function hasUnsupportedImageRoute({ imageProvider, imageModel }: PageSettings): boolean {
  return isUnsupportedLocalRoute(imageProvider) || isUnsupportedLocalRoute(imageModel)
}

/** A cloud image model that the account no longer has gives way to the preferred one. An unread list says nothing. */
export function reconcileImageModel(draft: PageSettings, catalog: CloudModelCatalog): void {
  if (!catalog.imageModels || draft.imageProvider !== CLOUD_IMAGE_PROVIDER || hasUnsupportedImageRoute(draft)) return
  const isOffered = supportedLines(catalog.imageModels).some(({ value }) => value === draft.imageModel)
  if (!isOffered) draft.imageModel = preferredImageModel(catalog)
}

/** What the author has left alone stays as the store has it now: a change of the team brings other lines. */
export function writeDraftToStore(change: Change<PageSettings>, store: AppStore): void {
  const { value: draft } = applyChange(draftOf(store.appSettings), change, { late: 'stands' })
  store.updateAppSetting('aiProfiles', draft.aiProfiles.map(normalizeAiProfile))
  // This also copies the profile's line, mode and sampling to the top level, where AI requests read them.
  store.switchAiProfile(draft.activeAiProfileId)
  const written = hasUnsupportedImageRoute(draft) ? ['itself'] : ['image', 'itself']
  for (const key of SETTINGS) if (written.includes(SAVED_WITH[key])) store.updateAppSetting(key, draft[key])
}
