// Makes a sound card of whatever a model has written.
import { inferCharacterAssetKind } from '../characters/asset-kind'
import { normalizeCharacterDossier } from '../characters/dossier'
import { inferCharacterEntityForm } from '../characters/form'
import { stableId } from '../long-text-decomposition/stable-id'
import { UNDESCRIBED_PROP, UNDESCRIBED_SCENE } from '../stand-ins/texts'
import { asList, asRecord, asText, isOneOf, trimmedText, type UnknownRecord } from '../values'
import type { AssetCard, AssetRegistryEntry, AssetTopic, CardEvidence } from './types'

const MAX_EVIDENCE = 200
const MAX_QUOTE_LENGTH = 4000

type Classification = Pick<AssetRegistryEntry, 'form' | 'assetKind'>

/**
 * The trimmed form only decides whether an entry stays; the entry itself is kept through `asText`.
 */
const nonBlankTexts = (list: unknown) => asList(list).flatMap((entry) => (trimmedText(entry) ? [asText(entry)] : []))
/**
 * Turns an empty text into `undefined`, so that a missing value and a blank one look the same on
 * the card.
 */
const optional = (value: unknown) => asText(value) || undefined

/**
 * A missing value becomes the word "undefined", matches no list and ends as `minor`. The lists
 * differ from those for scenes and props: "major" is `supporting` here but `core` there.
 */
function characterImportance(value: unknown) {
  const word = String(value).toLowerCase()
  if (isOneOf(word, ['main', 'primary', 'protagonist', 'lead', '核心', '主角'])) return 'main'
  const supporting = ['supporting', 'major', 'secondary', 'major_supporting', 'minor_supporting', '配角']
  return supporting.includes(word) ? 'supporting' : 'minor'
}

/**
 * Serves scenes and props. Case doesn't matter, so "High" gives `core`; "supporting" gives
 * `recurring`, and any unlisted word gives `minor`.
 */
function assetImportance(value: unknown) {
  const word = String(value).toLowerCase()
  if (isOneOf(word, ['core', 'high', 'major', 'primary', 'important', '核心', '主要'])) return 'core'
  return isOneOf(word, ['recurring', 'medium', 'supporting', 'secondary', '重复', '次要']) ? 'recurring' : 'minor'
}

/**
 * Always yields a full record, even from something that is no object. An order that is missing,
 * zero or not a number becomes 1, and a longer quote is cut at 4000.
 */
function normalizeEvidence(value: unknown): CardEvidence {
  const item = asRecord(value)
  return {
    chapterId: asText(item.chapterId, 'unknown'),
    chapterTitle: asText(item.chapterTitle),
    chapterOrder: Number(item.chapterOrder) || 1,
    quote: asText(item.quote).slice(0, MAX_QUOTE_LENGTH),
  }
}

function characterFields(raw: UnknownRecord, name: string, defaults: Classification) {
  const description = trimmedText(raw.description)
  const role = asText(raw.role)
  const tags = nonBlankTexts(raw.tags)
  const traits = {
    appearance: asText(raw.appearance),
    personality: asText(raw.personality),
    ability: asText(raw.ability),
    speech: asText(raw.speech),
  }
  // A form outside these three counts as missing, so the registry's form takes its place. Either
  // is only one input to the inference below, next to name, role, description and tags.
  const characterForm = isOneOf(raw.form, ['human', 'animal', 'nonhuman']) ? raw.form : defaults.form
  // The card's description is the dossier built from description, role and traits, while the form
  // is inferred from the bare description.
  return {
    description: normalizeCharacterDossier({ description, role, ...traits }),
    role,
    ...traits,
    age: optional(raw.age),
    lifeStage: optional(raw.lifeStage),
    form: inferCharacterEntityForm({ name, role, description, characterTags: tags, characterForm }),
    assetKind: defaults.assetKind ?? inferCharacterAssetKind({ name, role, tags, assetKind: raw.assetKind }),
    tags,
    importance: characterImportance(raw.importance),
  } as const
}

/** True of a card that only bears the description which stands in for none. */
export const isUndescribed = ({ topic, description }: AssetCard): boolean =>
  description === normalizeAssetCard(topic, {}).description

/** `defaults` are those of a character's registry entry: its kind wins, its form fills a gap. */
export function normalizeAssetCard(topic: AssetTopic, raw: UnknownRecord, defaults: Classification = {}): AssetCard {
  // The name must be settled before the id, because a card without an id gets one made from its
  // topic and name. That way the same card gets the same id when it is normalized again.
  const name = trimmedText(raw.name) || '未命名'
  const common = {
    id: trimmedText(raw.id) || stableId('card', topic, name),
    name,
    registryEntryId: optional(trimmedText(raw.registryEntryId)),
    aliases: nonBlankTexts(raw.aliases),
    evidence: asList(raw.evidence).slice(0, MAX_EVIDENCE).map(normalizeEvidence),
  }
  if (topic === 'characters') return { topic, ...common, ...characterFields(raw, name, defaults) }

  // Only scenes and props come this far; characters have returned above with their own scale of
  // importance.
  const importance = assetImportance(raw.importance)
  if (topic === 'scenes') {
    const description = trimmedText(raw.description) || UNDESCRIBED_SCENE
    const place = { type: asText(raw.type, '场景'), family: optional(raw.family), space: asText(raw.space) }
    return { topic, ...common, description, ...place, visualDescription: '', importance }
  }
  return {
    topic,
    ...common,
    description: trimmedText(raw.physicalIdentity) || trimmedText(raw.description) || UNDESCRIBED_PROP,
    type: asText(raw.type, '道具'),
    holder: optional(raw.holder),
    scene: optional(raw.scene),
    physicalIdentity: '',
    storyFunction: '',
    currentState: '',
    importance,
  }
}
