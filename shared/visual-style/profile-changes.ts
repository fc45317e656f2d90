// How a project's style moves between a preset and a custom profile. Each change gives a whole new profile.
import { isSameValue, nowIso, trimmedText } from '@shared/values'
import { BUILT_IN_VISUAL_STYLE_PRESETS, createBuiltInVisualStyleProfile } from './built-in-presets'
import { customVisualStyleName, originOf } from './custom-profile'
import { firstWords } from './style-prompts'
import {
  CUSTOM_VISUAL_STYLE_PRESET_ID,
  type VisualStylePaletteCard,
  type VisualStyleProfile,
  type VisualStyleProjectPalette,
} from './types'

export const MAX_STYLE_CONSTRAINT_LENGTH = 500

const PROFILE_TEXTS = ['sharedPrompt', 'negativePrompt', 'propPrompt'] as const
const SCENE_TEXTS = ['prompt', 'lighting', 'palette', 'atmosphere', 'camera'] as const
const CHARACTER_TEXTS = ['prompt', 'skin', 'hair', 'costume'] as const

type Edits<Fields extends readonly string[]> = Partial<Record<Fields[number], string>>

export interface VisualStyleTextEdits extends Edits<typeof PROFILE_TEXTS> {
  scene?: Edits<typeof SCENE_TEXTS>
  character?: Edits<typeof CHARACTER_TEXTS>
}

const textsOf = ({ sharedPrompt, negativePrompt, propPrompt, scene, character }: VisualStyleProfile) => [
  ...[sharedPrompt, negativePrompt, propPrompt],
  ...SCENE_TEXTS.map((field) => scene[field]),
  ...CHARACTER_TEXTS.map((field) => character[field]),
]

/** Texts that no preset can bring back: the author wrote them, or an analysis did. */
export function hasOwnStyleTexts(profile: VisualStyleProfile): boolean {
  if (profile.presetId !== CUSTOM_VISUAL_STYLE_PRESET_ID) return false
  const isPreset = BUILT_IN_VISUAL_STYLE_PRESETS.some(({ create }) => isSameValue(textsOf(create()), textsOf(profile)))
  return !isPreset || profile.styleConstraint !== ''
}

/**
 * The environment design and the style of the character pictures are choices of their own, which outlive the preset. So
 * do the references and the palette, but switched off: they show the old style.
 */
export function applyVisualStylePreset(current: VisualStyleProfile | null, presetId: string): VisualStyleProfile {
  if (current?.presetId === presetId) return current
  const preset = createBuiltInVisualStyleProfile(presetId)
  const artDirection = current?.scene.artDirection
  const { characterCanvasStyle, projectPalette } = current ?? {}
  return {
    ...preset,
    ...(characterCanvasStyle && { characterCanvasStyle }),
    ...(projectPalette && { projectPalette: { ...projectPalette, enabled: false } }),
    scene: { ...(artDirection && { artDirection: { ...artDirection } }), ...preset.scene },
    references: (current?.references ?? []).map((reference) => ({ ...reference, enabled: false })),
  }
}

/** A blank text is no edit: the next load would fill the gap from a preset that the user never chose. */
function filledEdits<Field extends string>(fields: readonly Field[], edits?: Edits<Field[]>): Edits<Field[]> {
  const filled: Edits<Field[]> = {}
  for (const field of fields) {
    const text = trimmedText(edits?.[field])
    if (text) filled[field] = text
  }
  return filled
}

export function editVisualStyleTexts(current: VisualStyleProfile, edits: VisualStyleTextEdits): VisualStyleProfile {
  const texts = filledEdits(PROFILE_TEXTS, edits)
  const scene = filledEdits(SCENE_TEXTS, edits.scene)
  const character = filledEdits(CHARACTER_TEXTS, edits.character)
  const edited: VisualStyleProfile = {
    ...current,
    ...texts,
    ...originOf(current),
    presetId: CUSTOM_VISUAL_STYLE_PRESET_ID,
    name: customVisualStyleName(current.name),
    scene: { ...current.scene, ...scene },
    character: { ...current.character, ...character },
  }
  const written = [...(current.ownTexts ?? []), ...[texts, scene, character].flatMap((some) => Object.values(some))]
  const ownTexts = textsOf(edited).filter((text) => written.includes(text))
  return { ...edited, ...(ownTexts.length > 0 && { ownTexts }) }
}

/** What comes in the place of a palette leads back to it. Of a plan, that is the picture drawn from it. */
function withEarlierCards(
  palette: Omit<VisualStyleProjectPalette, 'earlierCards'>,
  replaced: VisualStyleProjectPalette | undefined,
): VisualStyleProjectPalette {
  if (!replaced) return palette
  const { prompt, imagePath, earlierCards = [] } = replaced
  const cards = [{ prompt, imagePath }, ...earlierCards].filter(
    (card) => card.imagePath !== palette.imagePath && (card.imagePath || card.prompt !== palette.prompt),
  )
  return { ...palette, ...(cards.length > 0 && { earlierCards: cards }) }
}

/** The author goes on working until an analysis is saved. What it does not write is taken as it is by then. */
export function adoptAnalyzedVisualStyle(
  analyzed: VisualStyleProfile,
  latest: VisualStyleProfile | null,
): VisualStyleProfile {
  const { scene, characterCanvasStyle, references, projectPalette } = latest ?? analyzed
  return {
    ...analyzed,
    projectPalette: analyzed.projectPalette
      ? withEarlierCards(analyzed.projectPalette, projectPalette)
      : projectPalette,
    styleConstraint: trimmedText(analyzed.styleConstraint, MAX_STYLE_CONSTRAINT_LENGTH),
    scene: { ...analyzed.scene, artDirection: scene.artDirection },
    characterCanvasStyle,
    references,
  }
}

/** A palette that was drawn from the plan `prompt`. The author switches it on once he has seen it. */
export function withPalettePicture(profile: VisualStyleProfile, prompt: string, imagePath: string): VisualStyleProfile {
  if (profile.projectPalette?.imagePath === imagePath) return profile
  const projectPalette = {
    // A plan that was made anew meanwhile stays.
    prompt: profile.projectPalette?.prompt || prompt,
    imagePath,
    enabled: false,
    sourceReferenceCount: profile.references.filter(({ enabled }) => enabled).length,
    updatedAt: nowIso(),
  }
  return { ...profile, projectPalette: withEarlierCards(projectPalette, profile.projectPalette) }
}

/** An earlier card changes places with the present one. */
export function withEarlierCard(profile: VisualStyleProfile, card: VisualStylePaletteCard): VisualStyleProfile {
  if (!profile.projectPalette) return profile
  const { earlierCards: _earlierCards, ...present } = profile.projectPalette
  const projectPalette = { ...present, ...card, enabled: present.enabled && card.imagePath !== '', updatedAt: nowIso() }
  return { ...profile, projectPalette: withEarlierCards(projectPalette, profile.projectPalette) }
}

type Profile = VisualStyleProfile | null

/** Whatever it is called. */
const lookOf = (profile: Profile) => (profile ? `${profile.renderMode} ${firstWords(profile)}` : '')

/** Pictures stay as they were drawn. How old they are tells in which style, so the next one knows when each has ended. */
export function replaceStyle(held: Profile, next: Profile): Profile {
  const formerStyles =
    lookOf(held) === lookOf(next) ? held?.formerStyles : { ...held?.formerStyles, [nowIso()]: lookOf(held) }
  return next && { ...next, formerStyles }
}

/** False also where nobody knows when it was drawn. */
export function isOfFormerStyle(drawnAt: string | undefined, profile: Profile): boolean {
  const ends = Object.entries(profile?.formerStyles ?? {}).toSorted()
  const [, style] = ends.find(([end]) => drawnAt && drawnAt < end) ?? []
  return style !== undefined && style !== lookOf(profile)
}
