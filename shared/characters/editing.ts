// How a character is made, changed and removed.
import { updatePropCharacterLinks } from '@shared/images/associations'
import { trimmedList, uniqueId, uniqueTrimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { normalizeCharacterAgeProfile } from './age-profile'
import { normalizeCharacterAssetKind } from './asset-kind'
import { normalizeCharacterOrder } from './normalize'
import { normalizeCharacterProfileEvidence } from './profile-grounds'
import type { CharacterAppearanceVariant, CharacterRecord } from './types'
import { normalizeCharacterVoiceProfile } from './voice-profile'

export type CharacterFields = Partial<CharacterRecord>

const MAX_SOURCE_EVIDENCE = 40
const NEW_CHARACTER_AVATAR = 'linear-gradient(135deg, #9be15d 0%, #00e3ae 100%)'
const NEW_CHARACTER_DESCRIPTION = '这是一名新加入项目的角色草稿。你可以继续补充身份、背景、动机与冲突。'

/** Stands before all others without renumbering them. */
export function characterSortOrderAtFront(characters: readonly { sortOrder: number }[]): number {
  return characters[0] ? characters[0].sortOrder - 1 : 0
}

/** Puts several in front, in their order. */
export function prependCharacters(
  existing: CharacterRecord[],
  incoming: readonly CharacterRecord[],
): CharacterRecord[] {
  const first = characterSortOrderAtFront(existing) - incoming.length + 1
  return normalizeCharacterOrder([...incoming.map((one, index) => ({ ...one, sortOrder: first + index })), ...existing])
}

function copyVariant(variant: CharacterAppearanceVariant): CharacterAppearanceVariant {
  return {
    ...variant,
    images: [...variant.images],
    evidence: variant.evidence.map((entry) => ({ ...entry })),
    sourceChapterIds: [...variant.sourceChapterIds],
    sourceSceneRefs: [...variant.sourceSceneRefs],
  }
}

export function newCharacter(fields: CharacterFields, others: readonly CharacterRecord[]): CharacterRecord {
  const number = others.length + 1
  return {
    id: fields.id?.trim() || uniqueId('char'),
    assetCode: fields.assetCode?.trim() || `CHAR-${String(number).padStart(2, '0')}`,
    englishName: fields.englishName?.trim() ?? '',
    firstSeenScene: fields.firstSeenScene?.trim() ?? '',
    firstSeenTitle: fields.firstSeenTitle?.trim() ?? '',
    currentAppearanceCode: fields.currentAppearanceCode?.trim() ?? '',
    appearanceDescription: fields.appearanceDescription?.trim() ?? '',
    baseAppearanceId: fields.baseAppearanceId?.trim() ?? '',
    assetEligible: fields.assetEligible !== false,
    identityAnchors: fields.identityAnchors ?? { face: '', hair: '', body: '', temperament: '' },
    continuityCostume: fields.continuityCostume ?? { clothing: '', shoes: '', accessories: '' },
    sourceEvidence: normalizeCharacterProfileEvidence(fields.sourceEvidence, MAX_SOURCE_EVIDENCE),
    chapterTitles: trimmedList(fields.chapterTitles),
    sortOrder: characterSortOrderAtFront(others),
    name: fields.name?.trim() || `新角色 ${number}`,
    assetKind: normalizeCharacterAssetKind(fields.assetKind),
    role: fields.role?.trim() || '待设定',
    ...(fields.importance && { importance: fields.importance }),
    avatar: fields.avatar || NEW_CHARACTER_AVATAR,
    description: fields.description?.trim() || NEW_CHARACTER_DESCRIPTION,
    characterImages: trimmedList(fields.characterImages),
    assetCompliance: fields.assetCompliance ?? {},
    appearanceVariants: fields.appearanceVariants?.map(copyVariant) ?? [],
    ageProfile: normalizeCharacterAgeProfile(fields.ageProfile),
    defaultVoiceProfile: normalizeCharacterVoiceProfile(fields.defaultVoiceProfile),
    voiceReference: fields.voiceReference ?? null,
    voiceReferenceHistory: fields.voiceReferenceHistory ?? [],
    tags: fields.tags?.length ? fields.tags : [{ label: '待完善', tone: 'warning' }],
  }
}

/** A blank name or description keeps the old one; any other blank text clears its field. */
export function updatedCharacter(old: CharacterRecord, fields: CharacterFields): CharacterRecord {
  return {
    ...old,
    name: fields.name?.trim() || old.name,
    description: fields.description?.trim() || old.description,
    role: fields.role?.trim() ?? old.role,
    assetCode: fields.assetCode?.trim() ?? old.assetCode,
    englishName: fields.englishName?.trim() ?? old.englishName,
    firstSeenScene: fields.firstSeenScene?.trim() ?? old.firstSeenScene,
    firstSeenTitle: fields.firstSeenTitle?.trim() ?? old.firstSeenTitle,
    currentAppearanceCode: fields.currentAppearanceCode?.trim() ?? old.currentAppearanceCode,
    appearanceDescription: fields.appearanceDescription?.trim() ?? old.appearanceDescription,
    baseAppearanceId: fields.baseAppearanceId?.trim() ?? old.baseAppearanceId,
    ...(fields.importance && { importance: fields.importance }),
    assetEligible: fields.assetEligible ?? old.assetEligible,
    identityAnchors: fields.identityAnchors ?? old.identityAnchors,
    continuityCostume: fields.continuityCostume ?? old.continuityCostume,
    assetKind: normalizeCharacterAssetKind(fields.assetKind ?? old.assetKind),
    avatar: fields.avatar || old.avatar,
    sourceEvidence: normalizeCharacterProfileEvidence(fields.sourceEvidence ?? old.sourceEvidence, MAX_SOURCE_EVIDENCE),
    chapterTitles: fields.chapterTitles ? uniqueTrimmedList(fields.chapterTitles) : old.chapterTitles,
    characterImages: fields.characterImages ? trimmedList(fields.characterImages) : old.characterImages,
    assetCompliance: fields.assetCompliance ?? old.assetCompliance,
    appearanceVariants: fields.appearanceVariants ?? old.appearanceVariants,
    voiceReferenceHistory: fields.voiceReferenceHistory ?? old.voiceReferenceHistory,
    ageProfile: normalizeCharacterAgeProfile(fields.ageProfile ?? old.ageProfile),
    defaultVoiceProfile: normalizeCharacterVoiceProfile(fields.defaultVoiceProfile ?? old.defaultVoiceProfile),
    voiceReference: fields.voiceReference === undefined ? old.voiceReference : fields.voiceReference,
    tags: fields.tags?.length ? fields.tags : old.tags,
  }
}

/** Their relationships, their memberships and the links of props go with them. */
export function withoutCharacters(workspace: ProjectWorkspace, ids: ReadonlySet<string>): ProjectWorkspace {
  const stays = (id: string) => !ids.has(id)
  return {
    ...workspace,
    characters: workspace.characters.filter(({ id }) => stays(id)),
    characterRelationships: workspace.characterRelationships.filter(
      ({ fromCharacterId, toCharacterId }) => stays(fromCharacterId) && stays(toCharacterId),
    ),
    organizationMemberships: workspace.organizationMemberships.filter(({ characterId }) => stays(characterId)),
    propItems: workspace.propItems.map((prop) =>
      prop.characterIds.every(stays) ? prop : updatePropCharacterLinks(prop, prop.characterIds.filter(stays)),
    ),
  }
}
