export const DEFAULT_MAX_TOKENS = 32_000

export interface UpstreamOptions {
  /** An OpenAI-compatible endpoint: its origin, its base (`…/v1`), or the whole address of its chat completions. */
  url: string
  key?: string
  /** Serves every line. Without it, a line's own model name is sent. */
  model?: string
  /** The writing model's window and its output limit, in tokens. */
  contextWindow?: number
  maxTokens?: number
  /** Whether plain http may be spoken with a server in the home network. */
  trustsHomeNetwork?: boolean
  /** Where it was named; by default as the writing model is. */
  settings?: SettingNames
}

/** The lines of the settings file that name the model. */
export interface SettingNames {
  url: string
  key: string
  model: string
}

export const WRITING_SETTINGS: SettingNames = {
  url: 'PLOTVANE_MODEL_URL',
  key: 'PLOTVANE_MODEL_KEY',
  model: 'PLOTVANE_MODEL',
}
