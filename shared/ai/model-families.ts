/** Model ids come bare or as the last segment of a cloud model key, behind "::". */
type ModelId = string | undefined

export const DEEPSEEK_V4_MODEL_PATTERN = /(?:^|::)(deepseek-v4-(?:flash|pro))$/i

export function resolveDeepSeekV4ModelSlug(model: ModelId): string | undefined {
  return DEEPSEEK_V4_MODEL_PATTERN.exec(model?.trim() ?? '')?.[1]?.toLowerCase()
}

export function isDeepSeekV4Model(model: ModelId): boolean {
  return resolveDeepSeekV4ModelSlug(model) !== undefined
}

/** The GPT-5.6 sol line itself, on whichever protocol it is served. */
export function isLegacyGpt56SolModelKey(model: ModelId): boolean {
  return /(?:^|::)gpt-5\.6-sol$/i.test(model?.trim() ?? '')
}

/** The GPT-5.6 sol line and its dated or suffixed variants. */
export function isGpt56SolModel(model: ModelId): boolean {
  return /(?:^|::)gpt-5\.6-sol(?:-[\w.-]+)?$/i.test(model?.trim() ?? '')
}

export function isGpt6SolModel(model: ModelId): boolean {
  return /(?:^|::)gpt-6-sol(?:-[\w.-]+)?$/i.test(model?.trim() ?? '')
}

/** Takes a model key or a display name. */
export function isGptModel(name: ModelId): boolean {
  return /\bgpt[- ]?\d/i.test(name ?? '')
}

export function isGptSolModel(model: ModelId): boolean {
  return isGpt56SolModel(model) || isGpt6SolModel(model)
}
