import { normalizeCharacterAssetKind, resolveCharacterAssetKind } from '@shared/characters/asset-kind'
import { normalizeCharacterAssetCompliance } from '@shared/characters/compliance'
import { normalizeCharacterTags } from '@shared/characters/tags'
import type { CharacterRecord } from '@shared/characters/types'
import { asRecord, asText, parseJson, trimmedList } from '@shared/values'
import { type Codec, defineOpenCodec, imageList, integer, json, list, objectOrNull, settled, text } from './codec'

/** The fields that are packed into `character_profile_json`, with their defaults. */
function profileOf(value: unknown) {
  const source = asRecord(value)
  return {
    sourceEvidence: source.sourceEvidence ?? [],
    ageProfile: source.ageProfile,
    defaultVoiceProfile: source.defaultVoiceProfile,
    assetCompliance: normalizeCharacterAssetCompliance(source.assetCompliance),
    assetCode: asText(source.assetCode),
    englishName: asText(source.englishName),
    assetEligible: source.assetEligible !== false,
    identityAnchors: source.identityAnchors ?? { face: '', hair: '', body: '', temperament: '' },
    continuityCostume: source.continuityCostume ?? { clothing: '', shoes: '', accessories: '' },
    firstSeenScene: asText(source.firstSeenScene),
    firstSeenTitle: asText(source.firstSeenTitle),
    chapterTitles: trimmedList(source.chapterTitles),
    currentAppearanceCode: asText(source.currentAppearanceCode),
    importance: source.importance,
    formerNames: source.formerNames,
  }
}

type Profile = ReturnType<typeof profileOf>
const PACKED = Object.fromEntries(Object.keys(profileOf({})).map((key) => [key, null])) as Record<keyof Profile, null>

const columns = defineOpenCodec<CharacterRecord>({
  ...PACKED,
  id: text,
  sortOrder: integer,
  name: text,
  role: text,
  description: text,
  avatar: text,
  appearanceDescription: text,
  characterImages: imageList,
  assetKind: settled(normalizeCharacterAssetKind),
  baseAppearanceId: text,
  appearanceVariants: list,
  voiceReference: objectOrNull,
  voiceReferenceHistory: list,
  tags: json([], normalizeCharacterTags),
})

export const characterCodec: Codec<CharacterRecord> = {
  toRow: (character) => ({ ...columns.toRow(character), character_profile_json: JSON.stringify(profileOf(character)) }),
  fromRow(row) {
    const character = columns.fromRow(row)
    return {
      ...character,
      ...(profileOf(parseJson(row.character_profile_json)) as Pick<CharacterRecord, keyof Profile>),
      assetKind: resolveCharacterAssetKind(character.name, character.assetKind),
    }
  },
}
