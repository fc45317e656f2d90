/*
 * Turns a character's card and the project's visual style into the text that its picture is
 * generated from. The canvas style is resolved in a step of its own, and the caller hands the
 * result to the prompt builder, which does not fill in a missing one. former-style.ts compares the
 * resolved style's name to find pictures of an earlier style, so another default here also changes
 * which people's pictures count as such.
 */
import { compileCharacterAssetPrompt, compileCrowdAssetPrompt } from '@shared/visual-style/asset-prompts/character'
import {
  CANVAS_STYLE_IDS_OF_PRESETS,
  type CanvasImageStyle,
  DEFAULT_CHARACTER_CANVAS_STYLE_IDS,
  drawnStyleId,
  findCanvasImageStyle,
} from '@shared/visual-style/canvas-styles'
import { inferVisualStyleRenderMode } from '@shared/visual-style/custom-profile'
import { inOwnWords } from '@shared/visual-style/style-prompts'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import { type CharacterFormInput, inferCharacterVisualForm } from './form'
import { type TraitsSubject, traitsMissingInLook } from './stated-traits'
import type { CharacterRecord } from './types'

/** What a character's pictures are drawn from. */
export type CharacterSubject = Pick<
  CharacterRecord,
  'name' | 'role' | 'description' | 'appearanceDescription' | 'tags' | 'assetKind'
> &
  Partial<Pick<CharacterRecord, 'ageProfile' | 'defaultVoiceProfile'>>

/**
 * `assetKind` and the age profile are left out, so neither can sway the form that is inferred.
 */
export function formInputOf({
  name,
  role,
  description,
  appearanceDescription,
  tags,
}: CharacterSubject): CharacterFormInput {
  return { name, role, description, appearanceDescription, characterTags: tags }
}

export const traitsSubjectOf = (subject: CharacterSubject): TraitsSubject => ({
  ...formInputOf(subject),
  ageProfile: subject.ageProfile,
  defaultVoiceProfile: subject.defaultVoiceProfile,
})

export const visualFormOf = (subject: CharacterSubject) => inferCharacterVisualForm(formInputOf(subject))

/**
 * A style that the catalogue still has is used with its prompt of today; any other as it was stored. Without a profile
 * nobody has chosen the medium, and the project's prefix may name it.
 */
export function characterCanvasStyleForPrompt(
  profile: VisualStyleProfile | null | undefined,
  override?: CanvasImageStyle,
  unifiedPrefix = '',
): CanvasImageStyle | undefined {
  const chosen = override ?? profile?.characterCanvasStyle ?? undefined
  // The first source that yields an id counts: the preset, then the profile's own wording, then
  // the render mode. A profile with `madeFrom` goes by that preset, not by its `presetId`.
  // `unifiedPrefix` is read only where no profile gives a render mode.
  const defaultId =
    CANVAS_STYLE_IDS_OF_PRESETS[profile?.madeFrom ?? profile?.presetId ?? ''] ??
    drawnStyleId(profile ? inOwnWords(profile, '') : '') ??
    DEFAULT_CHARACTER_CANVAS_STYLE_IDS[profile?.renderMode ?? inferVisualStyleRenderMode(unifiedPrefix)]
  return findCanvasImageStyle(chosen?.id ?? defaultId) ?? chosen
}

export function buildCharacterImagePrompt(
  subject: CharacterSubject,
  profile: VisualStyleProfile | null | undefined,
  characterCanvasStyle: CanvasImageStyle | undefined,
  referenceCount = 0,
): string {
  // A crowd is described by this alone. For an individual, the traits that it fails to mention are
  // put in front of it.
  const look = subject.appearanceDescription.trim()
  const input = { characterCanvasStyle, visualForm: visualFormOf(subject), referenceCount }
  if (subject.assetKind === 'crowd') return compileCrowdAssetPrompt({ ...input, assetDescription: look })
  const traits = traitsMissingInLook(traitsSubjectOf(subject))
  const outputPrompt = profile?.character.assetSheetPrompt
  return compileCharacterAssetPrompt({ ...input, assetDescription: [traits, look], outputPrompt })
}
