import { normalizeCharacterAgeProfile } from '@shared/characters/age-profile'
import type {
  CharacterAppearanceKind,
  CharacterAssetKind,
  CharacterEntityForm,
  CharacterLifeStage,
} from '@shared/characters/types'

export const ASSET_KIND_LABELS: Record<CharacterAssetKind, string> = { individual: '单个角色', crowd: '人群群像' }

/** What the pictures show. Unless the author says it, the texts of the card are asked. */
export const FORM_LABELS: Record<CharacterEntityForm, string> = {
  unknown: '按资料判断',
  human: '人',
  animal: '动物',
  nonhuman: '其他（精怪、机器、物件）',
}

export const LIFE_STAGE_LABELS: Record<CharacterLifeStage, string> = {
  unknown: '未确定',
  child: '儿童',
  teen: '少年',
  'young-adult': '青年',
  adult: '成年',
  'middle-aged': '中年',
  elderly: '老年',
}

export const APPEARANCE_KIND_LABELS: Record<CharacterAppearanceKind, string> = {
  base: '基础',
  age: '年龄',
  costume: '换装',
  injury: '伤势',
  disguise: '伪装',
  form: '形态',
  other: '其他',
}

/** What a picture of the character is called, before its number. */
export const pictureNoun = (kind: CharacterAssetKind) => (kind === 'crowd' ? '人群群像资产' : '三视图人物资产')

/** For a writer, whose chapter may be an earlier one: 二十四岁（写到《第120章：归航》时）. */
export function datedCharacterAge(character: { ageProfile?: unknown }): string {
  const chapter = normalizeCharacterAgeProfile(character.ageProfile).evidence.at(-1)?.chapterTitle
  const age = characterAgeProfileLabel(character)
  return age && chapter ? `${age}（写到《${chapter}》时）` : age
}

export function characterAgeProfileLabel({ ageProfile }: { ageProfile?: unknown }): string {
  const { ageDescription, lifeStage } = normalizeCharacterAgeProfile(ageProfile)
  return ageDescription || (lifeStage === 'unknown' ? '' : LIFE_STAGE_LABELS[lifeStage])
}
