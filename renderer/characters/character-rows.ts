import type { AssetLibraryRow } from '@renderer/assets/library/rows'
import { buildLegacyBaseAppearance } from '@shared/characters/appearance'
import { isFormTag } from '@shared/characters/form'
import { APPEARANCE_KIND_LABELS, ASSET_KIND_LABELS } from '@shared/characters/labels'
import { characterTagLabels } from '@shared/characters/tags'
import type { CharacterAppearanceVariant, CharacterRecord } from '@shared/characters/types'
import { formatCharacterVoiceProfile } from '@shared/characters/voice-profile'
import { uniqueTrimmedList } from '@shared/values'

export function characterSearchTexts(character: CharacterRecord): string[] {
  const { name, role, description, appearanceDescription, assetCode, englishName, firstSeenTitle } = character
  return [name, role, description, appearanceDescription, assetCode, englishName, firstSeenTitle].concat(
    character.chapterTitles,
    characterTagLabels(character.tags),
    character.ageProfile.ageDescription,
    formatCharacterVoiceProfile(character.defaultVoiceProfile),
    character.appearanceVariants.flatMap((variant) => [
      variant.name,
      variant.stableTraits,
      variant.deltaDescription,
      variant.generationPrompt,
      ...variant.evidence.flatMap(({ chapterTitle, snippet }) => [chapterTitle, snippet]),
    ]),
  )
}

const evidenceTitles = (variants: readonly CharacterAppearanceVariant[]) =>
  uniqueTrimmedList(variants.flatMap(({ evidence }) => evidence.map(({ chapterTitle }) => chapterTitle)))

/** Stands in the table for a character who has no variants yet. */
function impliedBase({ id, appearanceDescription }: CharacterRecord): CharacterAppearanceVariant {
  return {
    ...buildLegacyBaseAppearance({ appearanceDescription }),
    id: `${id}:base`,
    deltaDescription: appearanceDescription,
  }
}

/** The character's row, then one per appearance. The base borrows from the character what it lacks. */
export function characterListRows(character: CharacterRecord): AssetLibraryRow[] {
  const { id, name, chapterTitles, appearanceVariants } = character
  const episodes = chapterTitles.length > 0 ? chapterTitles : evidenceTitles(appearanceVariants)
  const type = ASSET_KIND_LABELS[character.assetKind]
  const own: AssetLibraryRow = {
    id: `character:${id}`,
    targetId: id,
    targetKind: 'asset',
    name,
    type,
    firstSeen: character.firstSeenTitle || (episodes[0] ?? ''),
    episodes: episodes.join('、'),
    description: character.description,
    summary: character.appearanceDescription,
    status: character.role || type,
    tags: characterTagLabels(character.tags).filter((label) => !isFormTag(label)),
  }

  function appearanceRow(variant: CharacterAppearanceVariant): AssetLibraryRow {
    const isBase = variant.isBase || variant.id === character.baseAppearanceId
    const titles = evidenceTitles([variant])
    return {
      id: `${own.id}:appearance:${variant.id}`,
      targetId: id,
      targetKind: 'asset',
      name: variant.name,
      hierarchy: `${name} · 形象版本`,
      depth: 1,
      type: APPEARANCE_KIND_LABELS[variant.kind],
      firstSeen: titles[0] ?? (isBase ? own.firstSeen : ''),
      episodes: titles.join('、') || (isBase ? own.episodes : ''),
      description: variant.deltaDescription,
      summary: variant.generationPrompt || variant.stableTraits,
      status: isBase ? '基础形象' : '已确认形象',
      images: isBase && variant.images.length === 0 ? character.characterImages : variant.images,
    }
  }

  return [own, ...(appearanceVariants.length > 0 ? appearanceVariants : [impliedBase(character)]).map(appearanceRow)]
}
