import type { CanvasImageModel, CanvasModelCatalog } from '@shared/canvas/catalog/types'
import type { CloudModelEntry } from '@shared/cloud/types'
import { isCloudModelEnabled } from '../model-catalog/enabled'

/** A request that names the family on the left gets a model whose names tell of the one on the right. */
type Families = readonly (readonly [asked: RegExp, names: RegExp])[]

const WRITING_FAMILIES: Families = [
  [/deepseek/, /deepseek/],
  [/glm|zhipu/, /glm|zhipu/],
  [/kimi|moonshot/, /kimi|moonshot/],
  [/doubao|ark|seed/, /doubao|ark|豆包|火山/],
  [/relay|reed-heron/, /relay|tidewren/],
]
const IMAGE_FAMILIES: Families = [
  [/doubao|seedream|ark/, /doubao|seedream|ark|火山/],
  [/gpt/, /gpt/],
]

type Named = Pick<CloudModelEntry, 'value' | 'label' | 'provider' | 'providerName'>

const withValue = <Model extends Named>(models: readonly Model[], requested: string) =>
  models.find(({ value }) => value.trim() === requested.trim())

function ofFamily<Model extends Named>(models: readonly Model[], requested: string, families: Families) {
  const names = families.find(([asked]) => asked.test(requested.toLowerCase()))?.[1]
  return models.find(({ value, label, provider, providerName }) =>
    names?.test([value, label, provider, providerName].join(' ').toLowerCase()),
  )
}

export const writingModelsOf = ({ llm }: CanvasModelCatalog): CloudModelEntry[] =>
  llm.filter((entry) => entry.value.trim() && entry.writing && isCloudModelEnabled(entry, 'llm'))

/** The writing model that comes closest to the requested one; nothing when the account has none. */
export function resolveManagedAgentModel(requested: string, catalog: CanvasModelCatalog): CloudModelEntry | undefined {
  const candidates = writingModelsOf(catalog)
  const toolUsers = candidates.filter(({ writing }) => writing?.supportsTools === true)
  const pool = toolUsers.length ? toolUsers : candidates
  return (
    withValue(candidates, requested) ??
    ofFamily(pool, requested, WRITING_FAMILIES) ??
    pool.find(({ writing }) => writing?.isDefault === true) ??
    pool[0]
  )
}

export function resolveManagedAgentImageModel(
  requested: string,
  { image }: CanvasModelCatalog,
): CanvasImageModel | undefined {
  const candidates = image.filter((entry) => entry.value.trim() && isCloudModelEnabled(entry, 'image'))
  return (
    withValue(candidates, requested) ??
    ofFamily(candidates, requested, IMAGE_FAMILIES) ??
    candidates.find((entry) => entry.image.isDefault === true) ??
    candidates.find((entry) => entry.image.tags?.includes('recommended')) ??
    candidates[0]
  )
}
