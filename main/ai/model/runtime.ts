import { isLegacyGpt56SolModelKey } from '@shared/ai/model-families'
import { isStructuredReviewTask } from '@shared/ai/task-kinds'
import type { AiSettingsInput, AiTaskPayload } from '@shared/ai/types'
import type {
  CloudModelEntry,
  ReplacedWritingLine,
  ResolvedWritingModel,
  WritingModelChoice,
} from '@shared/cloud/types'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import { isStoryboardSoftCheckTask } from '@shared/storyboard/soft-check-report'

export interface WritingModels {
  resolveDuskmereWritingModelRuntime(choice: WritingModelChoice): Promise<ResolvedWritingModel>
  fetchDuskmereWritingModels(): Promise<CloudModelEntry[]>
}

export const usesCloudLine = ({ provider }: AiSettingsInput): boolean => !provider || provider === CLOUD_PROVIDER

/** The same model on the chat protocol. */
export function selectGpt56ReviewChatModel(models: CloudModelEntry[], requested?: string): CloudModelEntry | undefined {
  if (!isLegacyGpt56SolModelKey(requested)) return undefined
  const twins = models.filter(
    ({ value, writing }) => isLegacyGpt56SolModelKey(value) && writing?.protocol === 'chat-completions',
  )
  return (
    twins.find(({ value }) => value.startsWith('openai-compatible:cloud-default::')) ??
    twins.find(({ writing }) => writing?.isDefault) ??
    twins[0]
  )
}

/** `tellReplaced` hears of it before the other line is asked, and paid. */
export function createRuntimePreparation(cloud: WritingModels, tellReplaced: (line: ReplacedWritingLine) => void) {
  /** Whatever provider the settings name, they then name a model of the account and how to speak to it. */
  async function moveToCloudLine(settings: AiSettingsInput, choice: WritingModelChoice = settings): Promise<void> {
    const { model, modelSelectionMode, runtime } = await cloud.resolveDuskmereWritingModelRuntime(choice)
    if (choice.model && choice.modelSelectionMode === 'manual' && modelSelectionMode !== 'manual')
      tellReplaced({ model: choice.model, usedInstead: runtime.modelName ?? model })
    Object.assign(settings, { provider: CLOUD_PROVIDER, model, modelSelectionMode, writingRuntime: runtime })
  }

  async function hydrateCloudWritingModelSettings(settings: AiSettingsInput): Promise<void> {
    if (usesCloudLine(settings)) await moveToCloudLine(settings)
  }

  /** Every task runs on the cloud line, also one whose settings still name another provider. */
  async function prepareAiTaskModelRuntime(request: AiTaskPayload): Promise<void> {
    const { settings } = request
    await moveToCloudLine(settings)
    const isReview = isStructuredReviewTask(request.task) || isStoryboardSoftCheckTask(request)
    if (!isReview || !isLegacyGpt56SolModelKey(settings.model) || settings.writingRuntime?.protocol !== 'responses')
      return

    // Without the list, as without a twin, the task keeps its line.
    const models = await cloud.fetchDuskmereWritingModels().catch(() => [])
    const twin = selectGpt56ReviewChatModel(models, settings.model)
    if (twin) await moveToCloudLine(settings, { model: twin.value, modelSelectionMode: 'manual' })
  }

  return { moveToCloudLine, hydrateCloudWritingModelSettings, prepareAiTaskModelRuntime }
}
