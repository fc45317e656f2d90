export type ModelSelectionMode = 'cloud-default' | 'manual'

/** One writing line that the user can switch to. */
export interface AiProfile {
  id: string
  name: string
  provider: string
  baseUrl: string
  /** Always empty: keys are never stored. */
  apiKey: string
  model: string
  modelSelectionMode: ModelSelectionMode
  temperature?: number
  topP?: number
}

export interface AppSettings {
  provider: string
  model: string
  /** Set in pages, from the active profile; the host does not keep it. */
  modelSelectionMode?: ModelSelectionMode
  /** Always empty: keys are never stored. */
  apiKey: string
  baseUrl: string
  temperature?: number
  topP?: number
  aiProfiles: AiProfile[]
  activeAiProfileId: string
  imageProvider: string
  imageModel: string
  /** Always empty: keys are never stored. */
  imageApiKey: string
  imageBaseUrl: string
  videoProvider: string
  videoModel: string
  /** "1m", "3m", "5m" or "10m". */
  autoSaveInterval: string
  uiScale: number
  darkMode: boolean
  darkModeStyle: string
  /** Always set in pages; on the host only once it was saved. */
  aiTimeoutSeconds?: number
}

/** The settings as pages hold them. */
export interface PageSettings extends AppSettings {
  modelSelectionMode: ModelSelectionMode
  aiTimeoutSeconds: number
}
