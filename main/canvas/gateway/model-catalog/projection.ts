import { projectMediaModelPricing } from '@shared/canvas/catalog/pricing'
import type { ProjectedCatalog, ProjectedModel, SafeScalar } from '@shared/canvas/catalog/projected'
import type { CanvasModelCatalog, ModelKind } from '@shared/canvas/catalog/types'
import { asList, asRecord, finiteNumber, isRecord, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { isCloudModelEnabled } from './enabled'

const MAX_SCALAR_LENGTH = 500
const MAX_INPUTS = 1000
const MAX_COST_KEY_LENGTH = 120

const MEDIA_KINDS = ['image', 'video', 'audio'] as const
const CAPABILITY_RECORDS = ['writing', ...MEDIA_KINDS]
const CAPABILITIES = [
  'tags',
  'contextWindow',
  'maxTokens',
  'supportsStreaming',
  'supportsTools',
  'supportsImageInput',
  'supportsVision',
  'supportedReferenceTypes',
  'protocol',
  'systemRole',
  'isDefault',
  'formats',
  'sampleRates',
  'supportsSpeaker',
  'supportsReferenceAudio',
  'supportsReferenceImage',
  'maxPromptChars',
  'maxDurationSeconds',
]
const SAFE_MODEL_METADATA_SCALARS = ['defaultResolution', 'timeEstimate', 'maxInputs', 'fixedDuration', 'audioVisual']
const SAFE_MODEL_METADATA_ARRAYS = ['aspectRatios', 'resolutions', 'supportedReferenceTypes', 'supportedAudioFormats']
const SAFE_MODEL_METADATA_MODES = ['imageModes', 'videoModes', 'audioModes', 'advancedParams']
const MODE_SCALARS = ['key', 'label', 'value', 'type', 'default', 'min', 'max', 'step']

/** The fields for which `read` gives something. */
function pick<Value>(fields: readonly string[], read: (field: string) => Value | undefined): Record<string, Value> {
  const picked: Record<string, Value> = {}
  for (const field of fields) {
    const value = read(field)
    if (value !== undefined) picked[field] = value
  }
  return picked
}

const unlessEmpty = <Value extends object>(value: Value) => (Object.keys(value).length ? value : undefined)

function safeModelScalar(value: unknown): SafeScalar | undefined {
  if (typeof value === 'boolean') return value
  if (typeof value === 'number') return finiteNumber(value)
  const text = trimmedText(value)
  return text && text.length <= MAX_SCALAR_LENGTH ? text : undefined
}

const safeScalars = (source: UnknownRecord, fields: readonly string[]) =>
  pick(fields, (field) => safeModelScalar(source[field]))

function safeModelModes(value: unknown): UnknownRecord[] {
  return recordList(value)
    .map((mode) => {
      const inputs = asRecord(mode.allowedInputs)
      const allowedInputs = pick(Object.keys(inputs), (kind) => {
        const count = Number(inputs[kind])
        return count >= 0 && count <= MAX_INPUTS ? count : undefined
      })
      const options = recordList(mode.options)
        .map((option) => safeScalars(option, ['label', 'value']))
        .filter(unlessEmpty)
      return {
        ...safeScalars(mode, MODE_SCALARS),
        ...(unlessEmpty(allowedInputs) && { allowedInputs }),
        ...(options.length && { options }),
      }
    })
    .filter(unlessEmpty)
}

function safeModelCostMap(value: unknown): number | Record<string, string | number> | undefined {
  const isCost = (cost: unknown): cost is number => typeof cost === 'number' && Number.isFinite(cost) && cost >= 0
  if (isCost(value)) return value
  const costs: Record<string, string | number> = {}
  for (const [mode, entry] of Object.entries(asRecord(value))) {
    const cost = safeModelScalar(entry)
    if (typeof cost === 'string' || isCost(cost)) costs[mode.slice(0, MAX_COST_KEY_LENGTH)] = cost
  }
  return unlessEmpty(costs)
}

/** The fields that the canvas may know, from the entry itself or from its record for this kind. */
function projectSafeModelMetadata(entry: UnknownRecord, kind: ModelKind): UnknownRecord {
  const capabilities = asRecord(kind === 'llm' ? (entry.llm ?? entry.writing) : entry[kind])
  const read = (field: string) => entry[field] ?? capabilities[field]
  const costByMode = safeModelCostMap(read('costByMode'))
  const range = asRecord(read('durationRange'))
  const allowedDurations = asList(read('allowedDurations')).flatMap((seconds) => finiteNumber(seconds) ?? [])
  const durationRange = unlessEmpty(pick(['default', 'min', 'max'], (field) => finiteNumber(range[field])))
  return {
    ...(kind !== 'llm' && { pricing: projectMediaModelPricing(read('pricing')) }),
    ...pick(SAFE_MODEL_METADATA_SCALARS, (field) => safeModelScalar(read(field))),
    ...pick(SAFE_MODEL_METADATA_ARRAYS, (field) => {
      const texts = asList(read(field)).map(safeModelScalar)
      return unlessEmpty(texts.filter((text) => typeof text === 'string'))
    }),
    ...pick(SAFE_MODEL_METADATA_MODES, (field) => unlessEmpty(safeModelModes(read(field)))),
    ...(costByMode !== undefined && { costByMode }),
    ...(durationRange && { durationRange }),
    ...(allowedDurations.length && { allowedDurations }),
  }
}

function projectModel(entry: UnknownRecord): ProjectedModel | undefined {
  const value = trimmedText(entry.value)
  const label = trimmedText(entry.label ?? value)
  if (!value || !label) return undefined
  const kind = isRecord(entry.writing) ? 'llm' : (MEDIA_KINDS.find((media) => entry[media]) ?? 'llm')
  return {
    value,
    label,
    ...pick(['provider', 'providerName'], (field) => trimmedText(entry[field]) || undefined),
    ...pick(CAPABILITY_RECORDS, (name) => {
      const record = asRecord(entry[name])
      return unlessEmpty(pick(CAPABILITIES, (field) => record[field] ?? undefined))
    }),
    ...projectSafeModelMetadata(entry, kind),
  }
}

/** The default model first, then the recommended ones. */
function writingRank({ writing }: UnknownRecord): number {
  const { isDefault, tags } = asRecord(writing)
  const isRecommended = asList(tags).some((tag) => String(tag).toLowerCase() === 'recommended')
  return (isDefault === true ? 0 : 2) + (isRecommended ? 0 : 1)
}

/** What the canvas may know of the catalog: the models that are switched on, with the named fields alone. */
export function projectManagedModelCatalog(catalog: CanvasModelCatalog): ProjectedCatalog {
  const usable = (list: unknown, kind: ModelKind) =>
    recordList(list).filter((entry) => isCloudModelEnabled(entry, kind))
  const project = (entries: UnknownRecord[]) => entries.flatMap((entry) => projectModel(entry) ?? [])
  const writers = usable(catalog.llm, 'llm').filter(({ writing }) => isRecord(writing))
  const { audioSeparation } = catalog.mediaTools ?? {}
  return {
    success: true,
    ...(Number.isFinite(catalog.revision) && { revision: catalog.revision }),
    updatedAt: catalog.updatedAt ?? null,
    mediaTools: audioSeparation ? { audioSeparation } : {},
    modelsByType: {
      agent: project(writers.sort((a, b) => writingRank(a) - writingRank(b))),
      text: [],
      image: project(usable(catalog.image, 'image')),
      video: project(usable(catalog.video, 'video')),
      audio: project(usable(catalog.audio, 'audio')),
      lipsync: project(usable(catalog.lipsync, 'audio')),
    },
  }
}
