import type { MediaKind } from '@main/canvas/media-fetch/media-kinds'
import type { CanvasVideoModel, ManagedVideoExecution } from '@shared/canvas/catalog/types'
import { WORKFLOW_LINE } from '@shared/canvas/video/lines'
import { asList, finiteNumber, type UnknownRecord } from '@shared/values'
import {
  MANAGED_SEEDANCE_GLOBALAI_CAPABILITIES,
  MANAGED_SEEDANCE_MEAICC_CAPABILITIES,
  MANAGED_SEEDANCE_MIAOWUAI_CAPABILITIES,
  type ModelCapabilities,
} from './model-tables'

const TABLES: Record<string, Readonly<Record<string, ModelCapabilities>>> = {
  globalai: MANAGED_SEEDANCE_GLOBALAI_CAPABILITIES,
  meaicc: MANAGED_SEEDANCE_MEAICC_CAPABILITIES,
  miaowuai: MANAGED_SEEDANCE_MIAOWUAI_CAPABILITIES,
  // The older workflow takes no pictures.
  [WORKFLOW_LINE]: { minimax_h3_lightx2v_no_pic: { maxImages: 0, maxVideos: 0 } },
}

/** What is known of a line's model without the catalog. */
export const knownVideoCapabilities = (line: string, modelId: string): ModelCapabilities =>
  TABLES[line]?.[modelId] ?? {}

const MIB = 1024 * 1024
const LINE_REFERENCE_BYTES: Record<string, number> = { aigen: 50 * MIB, mirelle: 50 * MIB }

const unlessEmpty = <T>(list: readonly T[]) => (list.length ? list : undefined)
const switchOf = (value: unknown) => (typeof value === 'boolean' ? value : undefined)
const durationsOf = ({ allowedDurations, durations }: UnknownRecord) =>
  [allowedDurations, durations]
    .map((list) => asList(list).filter((entry) => typeof entry === 'number'))
    .find(({ length }) => length)

/** In seconds. Nothing for a model that makes every length within its range. */
export const allowedDurationsOf = ({ line, modelId, capabilities }: ManagedVideoExecution) =>
  durationsOf(capabilities) ?? knownVideoCapabilities(line, modelId).allowedDurations

/** What the catalog says of the model, filled up with what is known of its line. */
export function videoCapabilitiesOf(model: CanvasVideoModel): ModelCapabilities {
  const { line, modelId, capabilities } = model.managedVideo
  const known = knownVideoCapabilities(line, modelId)
  const { durationRange } = model
  const offered = model.videoModes.find(({ value }) => value === 'multimodal')?.allowedInputs ?? {}
  const countOf = (field: 'maxImages' | 'maxVideos' | 'maxAudios', kind: MediaKind) =>
    finiteNumber(capabilities[field]) ?? known[field] ?? offered[kind]
  return {
    minDuration: durationRange?.min ?? known.minDuration,
    maxDuration: durationRange?.max ?? known.maxDuration,
    allowedDurations: allowedDurationsOf(model.managedVideo),
    defaultDuration: durationRange?.default,
    ratios: unlessEmpty(model.aspectRatios) ?? known.ratios,
    resolutions: unlessEmpty(model.resolutions) ?? known.resolutions,
    defaultResolution: model.defaultResolution ?? known.defaultResolution,
    maxImages: countOf('maxImages', 'image'),
    maxVideos: countOf('maxVideos', 'video'),
    maxAudios: countOf('maxAudios', 'audio'),
    maxReferenceBytes: known.maxReferenceBytes ?? LINE_REFERENCE_BYTES[line],
    supportsGenerateAudio: switchOf(capabilities.supportsGenerateAudio) ?? known.supportsGenerateAudio,
    supportsFrameMode: switchOf(capabilities.supportsFrameMode) ?? known.supportsFrameMode,
    frameExclusive: known.frameExclusive,
    audioVisual: known.audioVisual,
  }
}
