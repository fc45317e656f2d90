// A conversation keeps its model, whatever the application's own choice becomes.
import type { AiSettingsInput } from '@shared/ai/types'
import type { CloudModelEntry, WritingProtocol } from '@shared/cloud/types'
import { trimmedText } from '@shared/values'

/** Until the host has looked the line up. */
const ASSUMED_ABILITIES = { supportsTools: true, supportsStreaming: true, supportsImageInput: false, isDefault: false }

export function buildAssistantModelOptions(models: readonly CloudModelEntry[], currentModel: string) {
  const options = models
    .filter(({ value }) => trimmedText(value))
    .map(({ label, value, writing }) => ({ label: `${label || value}${writing?.isDefault ? ' · 默认' : ''}`, value }))
  const current = currentModel.trim()
  const isListed = !current || options.some(({ value }) => value === current)
  return isListed ? options : [{ label: `${current} · 当前会话`, value: current }, ...options]
}

export function resolvePinnedAssistantModel(sessionModel?: string, fallback?: string): string {
  return trimmedText(sessionModel) || trimmedText(fallback)
}

export function createAssistantSettingsSnapshot(settings: AiSettingsInput, model: string): AiSettingsInput {
  const { writingRuntime: _, ...rest } = settings
  return { ...rest, model, modelSelectionMode: 'manual' }
}

export function createChapterAssistantSettingsSnapshot(
  settings: AiSettingsInput,
  modelKey?: string,
  protocol?: WritingProtocol,
): AiSettingsInput {
  const { writingRuntime: _, ...rest } = settings
  if (!modelKey?.trim()) return rest
  return {
    ...createAssistantSettingsSnapshot(rest, modelKey),
    ...(protocol && { writingRuntime: { ...ASSUMED_ABILITIES, modelKey, protocol } }),
  }
}
