import { redactCanvasText } from '@shared/canvas/errors/redact'
import { asList, type UnknownRecord } from '@shared/values'
import type { GenerationStage } from '../failure-details'
import { imageGenerationErrorFields } from './failure'

/** The first that fits names the kind. */
const REFERENCE_PREFIXES = {
  '/library/': 'library',
  '/output/': 'output',
  '/api/vq/assets/': 'managed-asset',
  'data:': 'data-url',
  'https://': 'https',
}
/** A longer head is none that this system writes. */
const MAX_DATA_URL_HEAD = 100

function kindOf(reference: unknown): string {
  const text = typeof reference === 'string' ? reference : ''
  return Object.entries(REFERENCE_PREFIXES).find(([prefix]) => text.startsWith(prefix))?.[1] ?? 'other'
}

/** Worked out from the length, because the text can be very long. */
function decodedSize(reference: unknown): number {
  if (typeof reference !== 'string' || !reference.startsWith('data:')) return 0
  const comma = reference.slice(0, MAX_DATA_URL_HEAD).indexOf(',')
  if (comma < 0 || !reference.slice(0, comma).endsWith(';base64')) return 0
  const padding = /={0,2}$/.exec(reference.slice(-2))![0].length
  return Math.max(0, Math.floor(((reference.length - comma - 1) * 3) / 4) - padding)
}

export function imageGenerationReferenceFields(value: unknown) {
  const references = asList(value)
  return {
    referenceCount: references.length,
    referenceKinds: [...new Set(references.map(kindOf))],
    referenceBytes: references.reduce<number>((sum, reference) => sum + decodedSize(reference), 0),
  }
}

function redacted(record: UnknownRecord): UnknownRecord {
  const entries = Object.entries(record).map(([name, value]) => [
    name,
    typeof value === 'string' ? redactCanvasText(value) : value,
  ])
  return Object.fromEntries(entries)
}

/** Tells the recorder how far one generation has come, and how long each stage took. */
export function createImageGenerationTrace(recorder: (record: UnknownRecord) => void, context: UnknownRecord = {}) {
  let imageStage: GenerationStage | 'bridge-request' = 'bridge-request'
  let startedAt = Date.now()

  function emit(outcome: 'started' | 'ok' | 'error', fields: UnknownRecord): void {
    const durationMs = Date.now() - startedAt
    const kind = { event: 'image-generation', routeGroup: 'generation', taskKind: 'image' }
    try {
      recorder(redacted({ ...context, ...kind, imageStage, durationMs, outcome, ...fields }))
    } catch {
      // A generation that has been paid for does not end because nobody can write it down.
    }
  }

  return {
    stage(name: GenerationStage, fields: UnknownRecord = {}): void {
      imageStage = name
      startedAt = Date.now()
      emit('started', fields)
    },
    finish: (fields: UnknownRecord = {}) => emit('ok', fields),
    fail: (error: unknown, fields: UnknownRecord = {}) =>
      emit('error', { ...imageGenerationErrorFields(error), ...fields }),
  }
}
