/*
 * Translates between a stored character and the flat form that the editor edits. characterFormOf
 * fills gaps with defaults and leaves out what the form must not overwrite, and
 * buildCharacterFormPayload turns the form back into a payload, fetching the images of variants
 * from the stored record. Age gets special care in both directions, because a correction by the
 * author must displace what was read from the text. The remaining helpers handle form tags and
 * answer questions about an open form.
 */
import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import { normalizeCharacterAppearanceState } from '@shared/characters/appearance'
import { tagsWithForm } from '@shared/characters/asked-form'
import { normalizeCharacterAssetKind } from '@shared/characters/asset-kind'
import { isFormTag, taggedForm } from '@shared/characters/form'
import { normalizeCharacterProfileEvidence } from '@shared/characters/profile-grounds'
import { characterTagLabels } from '@shared/characters/tags'
import type {
  CharacterAgeProfile,
  CharacterAppearanceVariant,
  CharacterEntityForm,
  CharacterLifeStage,
  CharacterRecord,
} from '@shared/characters/types'
import { normalizeCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { uniqueTrimmedList } from '@shared/values'
import { introductionLine, ownSampleLine, storedVoiceDescription, storedVoiceSample } from '../voices/voice-sample'

type CharacterForm = ReturnType<typeof characterFormOf>
export type CharacterPayload = ReturnType<typeof buildCharacterFormPayload>
export type VariantForm = Omit<CharacterAppearanceVariant, 'images' | 'drawnFrom'>

/**
 * Applies both when the form is filled and when it is saved, so a round trip does not cut the
 * evidence further.
 */
const MAX_EVIDENCE = 40

/** No word list knows every hedgehog and toothbrush, so the author can say what the pictures show. It stands in the tags. */
export const shownFormOf = (tags: readonly string[]): CharacterEntityForm =>
  taggedForm({ characterTags: tags }) ?? 'unknown'

/**
 * Old form tags are taken out before the chosen one is handed to tagsWithForm, so a former choice
 * does not stay beside the new one.
 */
export const tagsShowing = (tags: readonly string[], form: CharacterEntityForm): string[] =>
  tagsWithForm(
    tags.filter((tag) => !isFormTag(tag)),
    form,
  )

/**
 * Builds a new object without the two fields that buildCharacterFormPayload later takes from the
 * stored variant.
 */
export const variantFormOf = ({ images: _, drawnFrom: __, ...variant }: CharacterAppearanceVariant): VariantForm =>
  variant

/** Images, voices and verdicts are not in the form: they change in the store while it is open. */
export function characterFormOf(character?: CharacterRecord) {
  const { baseAppearanceId, appearanceVariants } = normalizeCharacterAppearanceState(character)
  const defaultVoiceProfile = normalizeCharacterVoiceProfile(character?.defaultVoiceProfile)
  // Fills in only an empty description; one that the profile already has is kept.
  if (character) defaultVoiceProfile.description ||= storedVoiceDescription(character)
  return {
    name: character?.name ?? '',
    description: character?.description ?? '',
    role: character?.role ?? '',
    assetKind: normalizeCharacterAssetKind(character?.assetKind),
    assetCode: character?.assetCode ?? '',
    englishName: character?.englishName ?? '',
    assetEligible: character?.assetEligible !== false,
    firstSeenScene: character?.firstSeenScene ?? '',
    firstSeenTitle: character?.firstSeenTitle ?? '',
    chapterTitles: [...(character?.chapterTitles ?? [])],
    currentAppearanceCode: character?.currentAppearanceCode ?? '',
    identityAnchors: { face: '', hair: '', body: '', temperament: '', ...character?.identityAnchors },
    continuityCostume: { clothing: '', shoes: '', accessories: '', ...character?.continuityCostume },
    appearanceDescription: character?.appearanceDescription ?? '',
    /** For one request; never saved. */
    appearanceGenerationRequirement: '',
    baseAppearanceId,
    appearanceVariants: appearanceVariants.map(variantFormOf),
    sourceEvidence: normalizeCharacterProfileEvidence(character?.sourceEvidence, MAX_EVIDENCE),
    ageProfile: normalizeCharacterAgeProfile(character?.ageProfile),
    defaultVoiceProfile,
    voiceSampleText: character ? storedVoiceSample(character) || introductionLine(character.name) : '',
    tags: characterTagLabels(character?.tags),
  }
}

/** Everybody asks the description first. One that was read goes with the stage that its author corrects. */
export function chooseLifeStage({ ageProfile: age }: CharacterForm, stage: CharacterLifeStage, held?: CharacterRecord) {
  // Compares with the stored record, because only that shows whether the description was read or
  // typed.
  const { ageDescription, isAuthors } = normalizeCharacterAgeProfile(held?.ageProfile)
  // The description is cleared only if a stage was known, the stored age is not the author's and
  // the text is untouched. If "about ten" was read with one stage and the author picks another,
  // the text goes. If the stage was unknown, it stays.
  if (age.lifeStage !== 'unknown' && !isAuthors && age.ageDescription === ageDescription) age.ageDescription = ''
  age.lifeStage = stage
}

/** What the author has typed is no longer what the old passage says. */
function typedAge({ ageProfile }: CharacterForm, stored?: CharacterRecord): CharacterAgeProfile {
  // Both sides are normalized first, so a difference that normalizing removes does not count as
  // typing.
  const typed = normalizeCharacterAgeProfile(ageProfile)
  const before = normalizeCharacterAgeProfile(stored?.ageProfile)
  const isSame = typed.ageDescription === before.ageDescription && typed.lifeStage === before.lifeStage
  // An untouched age returns the stored profile whole, with its evidence and its isAuthors mark. A
  // change in either field drops the evidence and marks the profile as the author's.
  return isSame ? before : normalizeCharacterAgeProfile({ ...typed, evidence: [], isAuthors: true })
}

/** Shares nothing with the form. A variant keeps the images that it has in `stored`. */
export function buildCharacterFormPayload(form: CharacterForm, stored?: CharacterRecord) {
  // The sample text is edited in a form field of its own, so it is joined with these four only
  // when the payload is built.
  const { description, basis, evidence, confidence } = form.defaultVoiceProfile
  const appearanceVariants = form.appearanceVariants.map((variant) => {
    // Matched by id, not by position, so variants can be reordered or removed in the form without
    // swapping images.
    const twin = stored?.appearanceVariants.find(({ id }) => id === variant.id)
    // The stored time wins, and the form's own is the fallback. A variant without a twin gets no
    // images here.
    const { images, drawnFrom, updatedAt = variant.updatedAt } = twin ?? {}
    // `drawnFrom` is added only when it has a value, so the key is absent otherwise.
    return { ...variant, images, ...(drawnFrom && { drawnFrom }), updatedAt }
  })
  return {
    name: form.name,
    role: form.role,
    description: form.description,
    appearanceDescription: form.appearanceDescription,
    assetKind: form.assetKind,
    assetCode: form.assetCode.trim(),
    englishName: form.englishName.trim(),
    assetEligible: form.assetEligible,
    firstSeenScene: form.firstSeenScene.trim(),
    firstSeenTitle: form.firstSeenTitle.trim(),
    chapterTitles: uniqueTrimmedList([form.firstSeenTitle, ...form.chapterTitles]),
    currentAppearanceCode: form.currentAppearanceCode.trim(),
    identityAnchors: { ...form.identityAnchors },
    continuityCostume: { ...form.continuityCostume },
    ...normalizeCharacterAppearanceState({ baseAppearanceId: form.baseAppearanceId, appearanceVariants }),
    sourceEvidence: normalizeCharacterProfileEvidence(form.sourceEvidence, MAX_EVIDENCE),
    ageProfile: typedAge(form, stored),
    defaultVoiceProfile: normalizeCharacterVoiceProfile({
      description,
      basis,
      evidence,
      confidence,
      sampleText: ownSampleLine(form.voiceSampleText.trim()),
    }),
    tags: form.tags.map((label) => ({ label })),
  }
}

/**
 * Text made only of spaces counts as missing.
 */
export const lacksBasics = ({ name, description }: CharacterForm) => !name.trim() || !description.trim()

/**
 * Whether the base picture was confirmed with another description. Its texts are copies of that one until somebody writes
 * into either.
 */
export function hasFormerDescription({ appearanceVariants, baseAppearanceId, appearanceDescription }: CharacterForm) {
  // Without a base variant both texts are undefined, and the answer is false.
  const { stableTraits, generationPrompt } = appearanceVariants.find(({ id }) => id === baseAppearanceId) ?? {}
  // If both copies say "red coat" and the description now says "blue coat", the answer is true.
  // Once one of the copies is edited they differ from each other, and the answer is false.
  return !!stableTraits && stableTraits === generationPrompt && stableTraits !== appearanceDescription.trim()
}
