import type { ProjectedCatalog, ProjectedMode, ProjectedModel } from '@shared/canvas/catalog/projected'
import { isJimengLocalModelId } from '@shared/cloud/supported-lines'
import { clamp } from '@shared/values'
import type { CanvasCard, CardReference } from './card'
import { CARD_KINDS, type CardKind } from './kinds'

/** A card's settings with the model's own in place of those that the author left open. */
export interface CardChoices {
  /** Absent when the catalog does not have the card's model (any more). */
  model?: ProjectedModel
  modelValue: string
  mode: string
  ratio: string
  resolution: string
  duration?: number
  /** What the duration can be; absent when there is no choice. */
  durations?: Durations
  params: CanvasCard['params']
}

type Models = Pick<ProjectedCatalog, 'modelsByType'>

/** In seconds. */
interface Durations {
  min?: number
  max?: number
  step?: number
  default?: number
  /** Where nothing between them can be made. */
  allowed?: number[]
}

const MODES = { image: 'imageModes', video: 'videoModes', audio: 'audioModes' } as const
/** The modes in which a picture is a frame of the video, with what each frame is called. */
const FRAME_MODES: Record<string, readonly string[]> = {
  'first-frame': ['首帧'],
  'i2v-first-last-frame': ['首帧', '尾帧'],
}

export const modesOf = (kind: CardKind, model?: ProjectedModel): ProjectedMode[] => model?.[MODES[kind]] ?? []

/** These have a place of their own on the card, which is the one that counts. */
const CARD_SETTINGS: unknown[] = ['aspectRatio', 'resolution', 'duration']

/** The parameters that the model adds. */
export const paramsOf = (model?: ProjectedModel): ProjectedMode[] =>
  (model?.advancedParams ?? []).filter(({ key }) => !CARD_SETTINGS.includes(key))

const SHEET = /^(?:角色|道具) · /

const countOf = (references: readonly CardReference[], kind: CardKind) =>
  references.filter((reference) => reference.kind === kind).length

export const frameNamesOf = (mode: unknown): readonly string[] => FRAME_MODES[String(mode)] ?? []

/**
 * The pictures that go with the order, by address. Of more than the mode has frames for it takes those that the author
 * has chosen: there can be too few of them.
 */
export function picturesSent({ references, frames = [] }: CanvasCard, mode: string): string[] {
  const pictures = references.filter(({ kind }) => kind === 'image').map(({ url }) => url)
  const room = frameNamesOf(mode).length
  return room && pictures.length > room ? frames.filter((url) => pictures.includes(url)).slice(0, room) : pictures
}

/** Which frames the author has yet to choose. */
export function openFrames(card: CanvasCard, mode: string): readonly string[] {
  const isCrowded = countOf(card.references, 'image') > frameNamesOf(mode).length
  return isCrowded ? frameNamesOf(mode).slice(picturesSent(card, mode).length) : []
}

/** Makes the picture a frame, or no longer one. The last one makes room for another. */
export function withFrame(card: CanvasCard, mode: string, url: string): CanvasCard {
  const chosen = picturesSent(card, mode)
  const others = chosen.filter((frame) => frame !== url)
  const isNew = others.length === chosen.length
  return { ...card, frames: isNew ? [...others.slice(0, frameNamesOf(mode).length - 1), url] : others }
}

/** Whether the mode takes all of the references, and has what it cannot do without. */
function fits({ value, allowedInputs = {} }: ProjectedMode, { references, segment }: CanvasCard): boolean {
  const images = countOf(references, 'image')
  const frames = frameNamesOf(value).length
  if (frames && images !== frames) return false
  // The storyboard brings people and places, and no video begins with a character sheet unless the author says so.
  const brought = segment?.brought?.references ?? []
  const isSheet = ({ url, label }: CardReference) => SHEET.test(label) || brought.some((other) => other.url === url)
  if (frames && references.some(isSheet)) return false
  if (value === 'image-to-image' && !images) return false
  return CARD_KINDS.every((kind) => countOf(references, kind) <= (allowedInputs[kind] ?? 0))
}

/** Of how many references it makes use. Which picture is a frame only the author says. */
function roomIn({ value, allowedInputs }: ProjectedMode, { references }: CanvasCard): number {
  if (frameNamesOf(value).length) return 0
  if (!allowedInputs) return references.length
  return CARD_KINDS.reduce((sum, kind) => sum + Math.min(countOf(references, kind), allowedInputs[kind] ?? 0), 0)
}

/** Where a card has too much for each mode, the one that leaves least behind. */
function closestMode(modes: readonly ProjectedMode[], card: CanvasCard): ProjectedMode | undefined {
  const most = Math.max(...modes.map((mode) => roomIn(mode, card)))
  return modes.find((mode) => fits(mode, card)) ?? modes.find((mode) => roomIn(mode, card) === most)
}

/** Never one of the author's own account: a card uses that only when the author says so. */
function defaultModel(kind: CardKind, catalog?: Models): ProjectedModel | undefined {
  const models = (catalog?.modelsByType[kind] ?? []).filter(({ value }) => !isJimengLocalModelId(value))
  return models.find((model) => model[kind]?.isDefault) ?? models[0]
}

/** A mode can have durations of its own. */
function durationsOf(model: ProjectedModel | undefined, mode: ProjectedMode | undefined): Durations | undefined {
  if (mode?.max === undefined) {
    const allowed = model?.allowedDurations?.toSorted((a, b) => a - b)
    return model?.durationRange && { ...model.durationRange, ...(allowed && { allowed }) }
  }
  const { min = 1, max, step = 1, default: byDefault = min } = mode
  return { min: Number(min), max: Number(max), step: Number(step), default: Number(byDefault) }
}

/** A segment of a storyboard can be longer than any model's video. Between two steps it gets the longer one. */
function durationWith({ duration }: CanvasCard, durations: Durations = {}): number | undefined {
  const { min = 0, max = Number.POSITIVE_INFINITY, step = 1, allowed } = durations
  const wanted = duration ?? durations.default ?? durations.min
  if (wanted && allowed?.length) return allowed.find((seconds) => seconds >= wanted) ?? allowed.at(-1)
  return wanted && clamp(min + Math.ceil((Math.round(wanted) - min) / step) * step, min, max)
}

/** A storyboard, or the model's earlier self, can ask for what the model does not make. */
function offeredOr(wanted: string, offered: readonly string[] = [], standard = offered[0] ?? ''): string {
  return wanted && (!offered.length || offered.includes(wanted)) ? wanted : standard
}

export function chooseFor(card: CanvasCard, catalog?: Models): CardChoices {
  const model = card.model
    ? catalog?.modelsByType[card.kind].find(({ value }) => value === card.model)
    : defaultModel(card.kind, catalog)
  const modes = modesOf(card.kind, model)
  // The card may still name one that its model offers no longer.
  const isOffered = !modes.length || modes.some(({ value }) => value === card.mode)
  const mode = (isOffered && card.mode) || String(closestMode(modes, card)?.value ?? '')
  const durations = durationsOf(
    model,
    modes.find(({ value }) => value === mode),
  )
  const isFixed = model?.fixedDuration !== undefined || durations?.min === durations?.max
  const defaults = paramsOf(model).flatMap(({ key, default: value }) =>
    key === undefined || value === undefined ? [] : [[String(key), value]],
  )
  return {
    model,
    modelValue: card.model || (model?.value ?? ''),
    mode,
    ratio: offeredOr(card.ratio, model?.aspectRatios),
    resolution: offeredOr(card.resolution, model?.resolutions, model?.defaultResolution),
    duration: model?.fixedDuration ?? durationWith(card, durations),
    durations: isFixed ? undefined : durations,
    params: { ...Object.fromEntries(defaults), ...card.params },
  }
}

/**
 * The card with another model, without the settings that this model does not offer. Ratio and length stay as they were
 * asked for: each model comes as near to them as it can.
 */
export function withModel(card: CanvasCard, model: ProjectedModel): CanvasCard {
  const kept = (value: string, offered: readonly unknown[] = []) => (offered.includes(value) ? value : '')
  const keys = paramsOf(model).map(({ key }) => key)
  return {
    ...card,
    model: model.value,
    mode: kept(
      card.mode,
      modesOf(card.kind, model).map(({ value }) => value),
    ),
    resolution: kept(card.resolution, model.resolutions),
    params: Object.fromEntries(Object.entries(card.params).filter(([key]) => keys.includes(key))),
  }
}
