import type { CoverWorkbenchHistoryItem } from '@shared/projects/types'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import type { AiProfile, AppSettings, ModelSelectionMode } from '@shared/settings/types'
import type { StoreCore } from './core'

const CLOUD_LINE = { provider: CLOUD_PROVIDER, apiKey: '', baseUrl: '' }

/** Settings, theme and AI profiles. The top-level writing settings mirror the active profile. */
export function createSettings({ state, persistence }: StoreCore) {
  const { appSettings } = state

  function change(changes: Partial<AppSettings>): void {
    appSettings.value = { ...appSettings.value, ...changes }
    persistence.scheduleSettingsPersist()
  }

  const findProfile = (profileId: string) => appSettings.value.aiProfiles.find(({ id }) => id === profileId)

  function profilesWith(profileId: string, changes: Partial<AiProfile>): AiProfile[] {
    return appSettings.value.aiProfiles.map((entry) => (entry.id === profileId ? { ...entry, ...changes } : entry))
  }

  function updateAppSetting<Key extends keyof AppSettings>(key: Key, value: AppSettings[Key]): void {
    change({ [key]: value })
  }

  function setTheme(theme: string): void {
    state.theme.value = theme
    persistence.scheduleSettingsPersist()
  }

  function updateCoverWorkbenchHistory(history: CoverWorkbenchHistoryItem[]): void {
    state.coverWorkbenchHistory.value = history
    persistence.schedulePersist('fast')
  }

  function switchAiProfile(profileId: string): void {
    const profile = findProfile(profileId)
    if (profile?.provider !== CLOUD_PROVIDER) return
    const { model, modelSelectionMode = 'cloud-default', temperature, topP } = profile
    change({ ...CLOUD_LINE, activeAiProfileId: profileId, model, modelSelectionMode, temperature, topP })
  }

  function updateActiveAiProfileModel(model: string, modelSelectionMode: ModelSelectionMode = 'manual'): void {
    const choice = { ...CLOUD_LINE, model, modelSelectionMode }
    change({ ...choice, aiProfiles: profilesWith(appSettings.value.activeAiProfileId, choice) })
  }

  /** A sampling value that is named without a value is cleared; a model or mode named without one stays. */
  function updateAiProfile(profileId: string, updates: Partial<AiProfile>): void {
    const profile = findProfile(profileId)
    if (!profile) return
    const { model = profile.model, modelSelectionMode = profile.modelSelectionMode } = updates
    const aiProfiles = profilesWith(profileId, { ...updates, model, modelSelectionMode, ...CLOUD_LINE })
    const mirrored = {
      ...CLOUD_LINE,
      ...(updates.model !== undefined && { model }),
      ...(updates.modelSelectionMode !== undefined && { modelSelectionMode }),
      ...('temperature' in updates && { temperature: updates.temperature }),
      ...('topP' in updates && { topP: updates.topP }),
    }
    change(profileId === appSettings.value.activeAiProfileId ? { ...mirrored, aiProfiles } : { aiProfiles })
  }

  return {
    updateAppSetting,
    setTheme,
    updateCoverWorkbenchHistory,
    switchAiProfile,
    updateActiveAiProfileModel,
    updateAiProfile,
  }
}
