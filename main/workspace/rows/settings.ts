import type { AppSettingsRecord } from '@shared/channels/workspace'
import { normalizeStoredAppSettings } from '@shared/settings/normalize'
import type { AppSettings } from '@shared/settings/types'
import { DEFAULT_THEME } from '@shared/workspace/envelope'
import { type Codec, cellText, defineCodec, flag, list, number, optionalNumber, text } from './codec'

const settingsColumns = defineCodec<AppSettings>({
  provider: text,
  model: text,
  modelSelectionMode: null,
  apiKey: text,
  baseUrl: text,
  temperature: optionalNumber,
  topP: optionalNumber,
  aiProfiles: list,
  activeAiProfileId: text,
  imageProvider: text,
  imageModel: text,
  imageApiKey: text,
  imageBaseUrl: text,
  videoProvider: text,
  videoModel: text,
  autoSaveInterval: text,
  uiScale: number,
  darkMode: flag,
  darkModeStyle: text,
  aiTimeoutSeconds: optionalNumber,
})

/** The one row of `app_settings`; a row without an id stands for none. The normalizer empties every API key. */
export const appSettingsCodec: Codec<AppSettingsRecord> = {
  toRow: ({ theme, selectedProjectId, appSettings }) => ({
    id: 1,
    theme: cellText(theme, DEFAULT_THEME),
    selected_project_id: cellText(selectedProjectId),
    ...settingsColumns.toRow(normalizeStoredAppSettings(appSettings)),
    feishu_json: '{}',
  }),
  fromRow: (row) => ({
    theme: cellText(row.theme, DEFAULT_THEME),
    selectedProjectId: cellText(row.selected_project_id),
    appSettings: normalizeStoredAppSettings(row.id ? settingsColumns.fromRow(row) : {}),
  }),
}
