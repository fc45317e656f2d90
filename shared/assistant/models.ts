// A conversation keeps its model, whatever the application's own choice becomes.
import type { AiTaskSettings } from '@shared/ai/types'
import type { CloudModelEntry } from '@shared/cloud/types'
import { trimmedText } from '@shared/values'

type WritingProtocol = NonNullable<AiTaskSettings['writingRuntime']>['protocol']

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

export function createAssistantSettingsSnapshot(settings: AiTaskSettings, model: string): AiTaskSettings {
  const { writingRuntime: _, ...rest } = settings
  return { ...rest, model, modelSelectionMode: 'manual' }
}

export function createChapterAssistantSettingsSnapshot(
  settings: AiTaskSettings,
  modelKey?: string,
  protocol?: WritingProtocol,
): AiTaskSettings {
  const { writingRuntime: _, ...rest } = settings
  if (!modelKey?.trim()) return rest
  return {
    ...createAssistantSettingsSnapshot(rest, modelKey),
    ...(protocol && { writingRuntime: { modelKey, protocol } }),
  }
}
