/*
 * Joins the cloud's media catalog, the account's own models and the older video line settings into
 * the one catalog the canvas works with. The raw catalog is read first and throws if it is
 * unusable; after that a model that does not fit is dropped without an error. Image models come
 * from two projections that divide the lines between them, and the separation tool is looked up on
 * its own among the audio models.
 */
import type { CanvasMediaTools, CanvasModelCatalog } from '@shared/canvas/catalog/types'
import type { CloudModelLists } from '@shared/cloud/types'
import { asRecord } from '@shared/values'
import { projectMediaAudioModel } from './audio-models'
import { projectGeneralImageModels } from './image-models'
import { IMAGE_968_PROVIDER, projectMediaImageModel } from './image968-models'
import { type MediaCatalog, type MediaModel, type MediaProvider, readMediaCatalog } from './source'
import { projectMediaVideoModel } from './video-models'

const AUDIO_SEPARATION_LINE = 'runninghubwf'
const AUDIO_SEPARATION_WORKFLOW = '2047408096384917505'
/**
 * Lets a caller leave out the account's models without special cases further down.
 */
const NO_MODELS: CloudModelLists = { llm: [], image: [], video: [], audio: [], lipsync: [] }

interface MediaCatalogSurroundings {
  accountModels?: CloudModelLists
  /** What the cloud says of its video lines in an older place. */
  runtimeConfig?: unknown
  /** Where the workflow service runs, its usual address first. No tool runs anywhere else. */
  workflowOrigins?: readonly string[]
}

/**
 * The first open separation model decides. If its address is not allowed the result is empty, and
 * later models are not tried.
 */
function projectMediaTools({ models, providers }: MediaCatalog, workflowOrigins: readonly string[]): CanvasMediaTools {
  for (const { type, provider: providerId, line, workflowId, name } of models) {
    const provider = providers.find(({ id }) => id === providerId)
    const isSeparation = type === 'audio' && line === AUDIO_SEPARATION_LINE && workflowId === AUDIO_SEPARATION_WORKFLOW
    if (!isSeparation || !provider?.isOpen || provider.isDeleted) continue
    // One trailing slash is cut so that the address can equal an origin in the list. A provider
    // without an address gets the first origin.
    const upstreamOrigin = provider.baseUrl.replace(/\/$/, '') || workflowOrigins[0]
    // With an empty list of origins this holds for every address, so there is no tool.
    if (!upstreamOrigin || !workflowOrigins.includes(upstreamOrigin)) return {}
    return { audioSeparation: { workflowId, label: name || '音频分离', upstreamOrigin } }
  }
  return {}
}

/** What the canvas may offer of the cloud's media catalog. A model that breaks a rule is left out. */
export function projectMediaCatalogModels(
  config: unknown,
  { accountModels = NO_MODELS, runtimeConfig, workflowOrigins = [] }: MediaCatalogSurroundings = {},
): CanvasModelCatalog {
  const catalog = readMediaCatalog(config)
  const { providers, defaults, revision, updatedAt } = catalog
  const seedanceLines = asRecord(asRecord(runtimeConfig).seedanceLines)

  // Finds the provider of each model of one type and lets the given function build the entry.
  // Models without an open, undeleted provider and those the function refuses become an empty
  // list, which flatMap removes.
  function entriesOf<Entry>(type: string, project: (model: MediaModel, provider: MediaProvider) => Entry | undefined) {
    return catalog.models.flatMap((model) => {
      const provider = providers.find(({ id }) => id === model.provider)
      const isEligible = model.type === type && provider?.isOpen && !provider.isDeleted
      return (isEligible && project(model, provider)) || []
    })
  }

  // llm and lipsync models pass through unchanged, while the audio models are handed to the audio
  // projection as the gateways a model may use.
  const { llm, lipsync, audio } = accountModels
  return {
    llm,
    lipsync,
    image: [
      ...projectGeneralImageModels(catalog).filter(({ provider }) => !provider.startsWith(IMAGE_968_PROVIDER)),
      ...entriesOf('image', (...found) => projectMediaImageModel(...found, defaults.image)),
    ],
    video: entriesOf('video', (...found) => projectMediaVideoModel(...found, seedanceLines, defaults.video)),
    audio: entriesOf('audio', (...found) => projectMediaAudioModel(...found, audio, defaults.audio)),
    revision,
    updatedAt,
    mediaTools: projectMediaTools(catalog, workflowOrigins),
  }
}
