// Which line looks at pictures.
import { isGptModel } from '@shared/ai/model-families'
import type { AiSettingsInput } from '@shared/ai/types'
import type { CloudModelEntry } from '@shared/cloud/types'
import { resolveWritingModel, supportsWritingModelImageInput } from '@shared/cloud/writing-runtime'
import { CLOUD_PROVIDER } from '@shared/settings/cloud-lines'
import { trimmedList } from '@shared/values'
import { usesCloudLine, type WritingModels } from './runtime'

const DEFAULT_GPT_VISUAL_ANALYSIS_MODEL = 'gpt-5.4'

const GPT_FAMILY_POINTS: Array<[RegExp, number]> = [
  [/gpt[- ]?5\.6/, 560],
  [/gpt[- ]?5\.4/, 500],
  [/gpt[- ]?5/, 450],
  [/gpt[- ]?4\.1/, 400],
  [/gpt[- ]?4o/, 350],
]

interface VisualLine {
  model: string
  label: string
}

export interface ManagedCodexVisionRoute {
  id: string
  label: string
  modelKey: string
}

export const MANAGED_CODEX_RESPONSES_MODEL_ID = 'gpt-5.6-sol'
export const MANAGED_CODEX_MODEL_ROUTES: readonly ManagedCodexVisionRoute[] = [
  {
    id: MANAGED_CODEX_RESPONSES_MODEL_ID,
    label: 'GPT-5.6 sol',
    modelKey: 'openai-compatible:cloud-responses::gpt-5.6-sol',
  },
  { id: 'gpt-5.4', label: 'GPT-5.4', modelKey: 'openai-compatible:cloud-responses::gpt-5.4' },
]

function familyPoints(identity: string): number {
  const known = GPT_FAMILY_POINTS.find(([pattern]) => pattern.test(identity))
  if (known) return known[1]
  if (isGptModel(identity)) return 100
  if (/claude[- ]?[34]|sonnet|opus|haiku/.test(identity)) return 300
  return identity.includes('gemini') ? 250 : 0
}

export function gptVisualModelScore({ value, label, writing }: CloudModelEntry): number {
  const identity = `${value} ${label}`.toLowerCase()
  const tags = trimmedList(writing?.tags).map((tag) => tag.toLowerCase())
  let score = familyPoints(identity)
  if (tags.some((tag) => /vision|视觉|多模态|multimodal/.test(tag))) score += 1000
  if (writing?.protocol !== 'responses') return score
  if (tags.includes('responses')) score += 300
  if (writing.endpoint === '/v1/responses') score += 200
  if (writing.isDefault) score += 100
  if (identity.includes('cloud-responses')) score += 150
  return score
}

function seesImages(entry: CloudModelEntry): boolean {
  const { writing, capabilities } = entry
  return (
    writing !== undefined &&
    gptVisualModelScore(entry) > 0 &&
    supportsWritingModelImageInput({ ...writing, capabilities })
  )
}

export function selectManagedCodexVisionModels(models: CloudModelEntry[]): ManagedCodexVisionRoute[] {
  const byKey = new Map(models.map((entry) => [entry.value, entry]))
  return MANAGED_CODEX_MODEL_ROUTES.flatMap((route) => {
    const entry = byKey.get(route.modelKey)
    return entry?.writing?.protocol === 'responses' && seesImages(entry) ? { ...route } : []
  })
}

function switchToCloudVisualLine(settings: AiSettingsInput, models: CloudModelEntry[]): VisualLine {
  const [best] = models.filter(seesImages).sort((a, b) => gptVisualModelScore(b) - gptVisualModelScore(a))
  if (!best) throw new Error('当前云端账号没有可用的 GPT 视觉模型')
  const { model, runtime } = resolveWritingModel([best], {})
  const writingRuntime = { ...runtime, supportsTools: best.writing?.supportsTools === true }
  Object.assign(settings, { provider: CLOUD_PROVIDER, model, modelSelectionMode: 'manual', writingRuntime })
  return { model, label: best.label || model }
}

function switchToDirectVisualLine(settings: AiSettingsInput): VisualLine {
  const use = (model: string, changes: AiSettingsInput = {}, label = model) => {
    Object.assign(settings, changes, { model, writingRuntime: undefined })
    return { model, label }
  }
  if (settings.model && isGptModel(settings.model) && settings.provider !== 'anthropic') return use(settings.model)

  const profile = settings.aiProfiles?.find(
    ({ provider, model, name }) => provider !== 'anthropic' && (isGptModel(model) || isGptModel(name)),
  )
  if (profile) {
    const { provider, apiKey, baseUrl, temperature, topP, modelSelectionMode = 'manual' } = profile
    const model = isGptModel(profile.model) ? profile.model : DEFAULT_GPT_VISUAL_ANALYSIS_MODEL
    return use(model, { provider, apiKey, baseUrl, temperature, topP, modelSelectionMode }, profile.name || model)
  }
  if (settings.provider === 'openai') return use(DEFAULT_GPT_VISUAL_ANALYSIS_MODEL, { modelSelectionMode: 'manual' })
  throw new Error('未找到可用的 GPT 视觉线路；请先登录包含 GPT 模型的云端账号，或在设置中保存一条 GPT 线路')
}

export function createVisualLines(cloud: Pick<WritingModels, 'fetchDuskmereWritingModels'>) {
  const listManagedCodexVisionModels = async () =>
    selectManagedCodexVisionModels(await cloud.fetchDuskmereWritingModels())

  return {
    listManagedCodexVisionModels,

    /** Switches the settings in place. */
    async prepareGptVisualAnalysisModelSettings(settings: AiSettingsInput): Promise<VisualLine> {
      if (!usesCloudLine(settings)) return switchToDirectVisualLine(settings)
      return switchToCloudVisualLine(settings, await cloud.fetchDuskmereWritingModels())
    },

    async resolveManagedCodexVisionModel(id = MANAGED_CODEX_RESPONSES_MODEL_ID): Promise<ManagedCodexVisionRoute> {
      const routes = await listManagedCodexVisionModels()
      const withId = (wanted: string) => routes.find((route) => route.id === wanted)
      const route = withId(id) ?? withId(MANAGED_CODEX_RESPONSES_MODEL_ID) ?? routes[0]
      if (!route) throw new Error('当前云端账号没有可用于 Codex 图片输入的 GPT 线路')
      return route
    },
  }
}
