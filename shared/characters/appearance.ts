import { normalizeAssetImageValues } from '@shared/images/references'
import { toSimplified } from '@shared/text/script'
import {
  asList,
  asRecord,
  clampedNumber,
  EPOCH_ISO,
  isOneOf,
  isRecord,
  nowIso,
  recordList,
  trimmedList,
  trimmedText,
  type UnknownRecord,
  uniqueBy,
  uniqueTrimmedList,
  withUnknownMembers,
} from '@shared/values'
import {
  APPEARANCE_KINDS,
  type CharacterAppearanceEvidence,
  type CharacterAppearanceKind,
  type CharacterAppearanceState,
  type CharacterAppearanceVariant,
  type CharacterRecord,
} from './types'

const BASE_NAME = '基础形象'

const KIND_WORDS: readonly [RegExp, CharacterAppearanceKind][] = [
  [/年龄|少年|童年|成年|老年/, 'age'],
  [/换装|服装|服饰|礼服|校服|职业装/, 'costume'],
  [/受伤|战损|包扎|伤病/, 'injury'],
  [/伪装|易容|假扮/, 'disguise'],
  [/变身|形态|异化/, 'form'],
  [/基础|日常|默认/, 'base'],
]

/** Takes a kind, or the Chinese words that models write for one. */
export function normalizeAppearanceKind(
  value: unknown,
  fallback: CharacterAppearanceKind = 'other',
): CharacterAppearanceKind {
  const text = trimmedText(value).toLowerCase()
  if (isOneOf(text, APPEARANCE_KINDS)) return text
  return KIND_WORDS.find(([words]) => words.test(toSimplified(text)))?.[1] ?? fallback
}

function readEvidence(value: unknown): CharacterAppearanceEvidence[] {
  return recordList(value)
    .map((entry) => ({
      chapterId: trimmedText(entry.chapterId, 256),
      chapterTitle: trimmedText(entry.chapterTitle, 1024),
      sceneRef: trimmedText(entry.sceneRef, 256),
      snippet: trimmedText(entry.snippet, 500),
    }))
    .filter((entry) => entry.chapterId && entry.snippet)
    .slice(0, 100)
}

function readVariant(stored: UnknownRecord, position: number): CharacterAppearanceVariant {
  const createdAt = trimmedText(stored.createdAt, 64) || EPOCH_ISO
  return withUnknownMembers(stored, {
    id: trimmedText(stored.id, 256),
    name: trimmedText(stored.name, 256) || (position === 0 ? BASE_NAME : `形象 ${position + 1}`),
    kind: normalizeAppearanceKind(stored.kind, position === 0 ? 'base' : 'other'),
    isBase: stored.isBase === true,
    stableTraits: trimmedText(stored.stableTraits, 4000),
    deltaDescription: trimmedText(stored.deltaDescription, 4000),
    generationPrompt: trimmedText(stored.generationPrompt, 20_000),
    sourceChapterIds: uniqueTrimmedList(stored.sourceChapterIds, { maxItems: 1000 }),
    sourceSceneRefs: uniqueTrimmedList(stored.sourceSceneRefs, { maxItems: 2000 }),
    evidence: readEvidence(stored.evidence),
    confidence: clampedNumber(stored.confidence, 0, 1, 0),
    reviewStatus: 'confirmed',
    images: normalizeAssetImageValues(stored.images, 100),
    createdAt,
    updatedAt: trimmedText(stored.updatedAt, 64) || createdAt,
  })
}

export function normalizeCharacterAppearanceVariants(value: unknown): CharacterAppearanceVariant[] {
  const variants = asList(value)
    .flatMap((entry, position) => (isRecord(entry) ? readVariant(entry, position) : []))
    .filter((variant) => variant.id)
  return uniqueBy(variants, (variant) => variant.id)
}

export function resolveCharacterBaseAppearanceId(
  requestedId: unknown,
  variants: readonly CharacterAppearanceVariant[],
): string {
  const id = trimmedText(requestedId, 256)
  const base =
    variants.find((variant) => variant.id === id) ??
    variants.find((variant) => variant.isBase) ??
    variants.find((variant) => variant.kind === 'base' || variant.name === BASE_NAME) ??
    variants[0]
  return base?.id ?? ''
}

/** Afterwards exactly one variant is the base, unless there are none. */
export function normalizeCharacterAppearanceState(character: unknown): CharacterAppearanceState {
  const stored = asRecord(character)
  const appearanceVariants = normalizeCharacterAppearanceVariants(stored.appearanceVariants)
  const baseAppearanceId = resolveCharacterBaseAppearanceId(stored.baseAppearanceId, appearanceVariants)
  for (const variant of appearanceVariants) variant.isBase = variant.id === baseAppearanceId
  return { baseAppearanceId, appearanceVariants }
}

interface LegacyAppearance {
  characterId?: string
  appearanceDescription?: string
  characterImages?: readonly string[]
  now?: string
}

/** The base variant of a character that so far has only its flat appearance fields. */
export function buildLegacyBaseAppearance(input: LegacyAppearance): CharacterAppearanceVariant {
  const base = {
    id: `${trimmedText(input.characterId, 200) || 'character'}-appearance-base`,
    isBase: true,
    stableTraits: input.appearanceDescription,
    generationPrompt: input.appearanceDescription,
    confidence: 1,
    images: input.characterImages,
    createdAt: trimmedText(input.now) || nowIso(),
  }
  return readVariant(base, 0)
}

/** A look is drawn anew for its new picture, and nothing lets an author reorder them: the new one leads. */
export const withLeadingImages = (images: readonly string[], added: readonly string[]) => [
  ...new Set([...added, ...images]),
]

function withoutVisualDescriptions(character: CharacterRecord, now: string): CharacterRecord {
  return {
    ...character,
    appearanceDescription: '',
    identityAnchors: { face: '', hair: '', body: '', temperament: '' },
    continuityCostume: { clothing: '', shoes: '', accessories: '' },
    appearanceVariants: character.appearanceVariants.map((variant) => ({
      ...variant,
      stableTraits: '',
      deltaDescription: '',
      generationPrompt: '',
      updatedAt: now,
    })),
  }
}

/** Gives the very same list back when no id names a character. */
export function clearCharacterVisualDescriptions(
  characters: CharacterRecord[],
  characterIds: readonly string[],
  now = nowIso(),
): { characters: CharacterRecord[]; clearedCount: number } {
  const ids = new Set(trimmedList(characterIds))
  const clearedCount = characters.filter((character) => ids.has(character.id)).length
  if (clearedCount === 0) return { characters, clearedCount }
  return {
    characters: characters.map((entry) => (ids.has(entry.id) ? withoutVisualDescriptions(entry, now) : entry)),
    clearedCount,
  }
}

/** The look that a picture shows; nothing for the usual one. */
export const lookNameOf = (looks: CharacterRecord['appearanceVariants'], image: string): string | undefined =>
  looks.find(({ images, isBase }) => !isBase && images.includes(image))?.name
