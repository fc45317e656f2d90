// The cloud's media catalog as it arrives, read once. Rules about what the canvas gets of it lie beside.
import { projectMediaModelPricing } from '@shared/canvas/catalog/pricing'
import type { CanvasPricing } from '@shared/canvas/catalog/types'
import { asList, asRecord, groupBy, recordList, trimmedText, type UnknownRecord } from '@shared/values'

export interface MediaProvider {
  id: string
  name: string
  /** The cloud can use it: it has a key, and nobody has switched it off. */
  isOpen: boolean
  /**
   * Kept apart from isOpen, so a deleted provider can still count as open and callers have to
   * check both.
   */
  isDeleted: boolean
  /** The line that its models take when they name none. */
  line: string
  baseUrl: string
}

export interface MediaModel {
  type: string
  provider: string
  id: string
  /** Provider and id, as requests name the model. */
  key: string
  /** Told apart from the provider's other models; empty when it has none. */
  name: string
  capabilities: UnknownRecord
  pricing: CanvasPricing | null
  /**
   * The provider key that the model's mediaLine names, empty when it names none.
   */
  line: string
  /**
   * Comes from mediaLine, whereas the protocol below stands on the model itself. The two may
   * differ.
   */
  lineProtocol: string
  protocol: string
  requestFormat: string
  workflowId: string
  isDefault: boolean
  topImage: boolean
  /**
   * Left as it arrived, so that the image projection can tell a missing limit from one it cannot
   * read.
   */
  maxReferenceImages: unknown
}

export interface MediaCatalog {
  models: MediaModel[]
  providers: MediaProvider[]
  /**
   * The model named as default for each kind, or an empty text when the catalog names none.
   */
  defaults: Record<'image' | 'video' | 'audio', string>
  revision?: number
  updatedAt?: string | number | null
}

/**
 * Joins the two with a double colon, as in 'desktop-line:local::a'. Projections compare stored
 * keys with this form.
 */
export const modelKeyOf = (provider: string, modelId: string) => `${provider}::${modelId}`

/**
 * hasApiKey must be exactly true, but a provider that says nothing about enabled or disabled
 * counts as switched on.
 */
const readProvider = (stored: UnknownRecord): MediaProvider => ({
  id: trimmedText(stored.id),
  name: trimmedText(stored.name),
  isOpen: stored.hasApiKey === true && stored.enabled !== false && stored.disabled !== true,
  isDeleted: Boolean(stored.deletedAt),
  line: trimmedText(asList(stored.canvasProviderKeys)[0]),
  baseUrl: trimmedText(stored.baseUrl),
})

function readModel(stored: UnknownRecord): MediaModel {
  // Models without a mediaLine are common, and their line fields simply become empty texts.
  const line = asRecord(stored.mediaLine)
  return {
    type: trimmedText(stored.type),
    provider: trimmedText(stored.provider),
    id: trimmedText(stored.modelId),
    key: trimmedText(stored.modelKey),
    name: trimmedText(stored.name),
    capabilities: asRecord(stored.capabilities),
    pricing: projectMediaModelPricing(stored.pricing),
    line: trimmedText(line.providerKey),
    lineProtocol: trimmedText(line.protocol),
    protocol: trimmedText(stored.protocol),
    requestFormat: trimmedText(stored.requestFormat),
    workflowId: trimmedText(asRecord(line.workflow).workflowId),
    isDefault: stored.isDefault === true,
    topImage: stored.topImage === true,
    maxReferenceImages: stored.maxReferenceImages,
  }
}

/**
 * Stricter than for providers: a model without enabled set to true is left out.
 */
const isUsable = ({ enabled, disabled, deletedAt }: UnknownRecord) =>
  enabled === true && disabled !== true && !deletedAt

export function readMediaCatalog(config: unknown): MediaCatalog {
  const { mediaCatalogVersion, models, providerPool, defaultModels, revision, updatedAt } = asRecord(config)
  // The version must be the number 1. Another version or a missing list rejects the whole catalog,
  // because an empty one would look as if there were no models.
  if (mediaCatalogVersion !== 1 || !Array.isArray(models) || !Array.isArray(providerPool)) {
    throw new Error('云端媒体线路目录暂不可用')
  }
  // Unusable models go before names are compared, so a disabled namesake does not force an id onto
  // the label of the one that remains.
  const usable = recordList(models).filter(isUsable).map(readModel)
  // Here the key is built from provider and name, just to group them; it is no model key. Two
  // models called 画师 on one provider become '画师 [a]' and '画师 [b]', while the same name on another
  // provider stays untouched.
  const namesakes = groupBy(usable, ({ provider, name }) => modelKeyOf(provider, name))
  // The lookup cannot miss, since it is asked only about models that were grouped by the same key.
  const isShared = ({ provider, name }: MediaModel) => namesakes.get(modelKeyOf(provider, name))!.length > 1
  // The default for images is stored under characterModel.
  const { characterModel, videoModel, audioModel } = asRecord(defaultModels)
  return {
    models: usable.map((model) =>
      model.name && isShared(model) ? { ...model, name: `${model.name} [${model.id}]` } : model,
    ),
    providers: recordList(providerPool).map(readProvider),
    defaults: { image: trimmedText(characterModel), video: trimmedText(videoModel), audio: trimmedText(audioModel) },
    ...(typeof revision === 'number' && { revision }),
    ...((typeof updatedAt === 'string' || typeof updatedAt === 'number') && { updatedAt }),
  }
}
