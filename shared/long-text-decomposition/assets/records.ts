// What the cards say of one entity, as the record of an extraction. Sightings come in the order of the book.
import { laterCharacterAge, normalizeCharacterAgeProfile } from '../../characters/age-profile'
import { formTag } from '../../characters/form'
import { CHARACTER_IMPORTANCES } from '../../characters/types'
import { normalizeCharacterVoiceProfile } from '../../characters/voice-profile'
import type { ExtractedCharacter, ExtractedScene, ExtractedSceneFamily } from '../../extraction/candidates'
import { tellsLaterState } from '../../props/merge'
import type { ExtractedProp } from '../../props/types'
import { ASSET_IMPORTANCES, type EvidenceSnippet } from '../../scenes/types'
import { uniqueBy } from '../../values'
import { distinct } from '../lists'
import type { NarrativeLayer, ReadingCard } from '../reading/card'
import { legacyEvidence, snippetOf } from '../reading/quotes'
import type { Sighting } from '../registry/lookup'
import type { MentionKind, RegistryEntity } from '../registry/types'
import { citedEvidence } from './observations'

/**
 * A list keeps up to 15 passages from its start and 15 from its end, at most 30.
 */
const KEPT_AT_EACH_END = 15
const MAX_SOURCE_REFS = 3

/**
 * An empty label means that nothing needs saying: what is told as present and explicit is shown
 * without a mark.
 */
const LAYER_LABELS: Record<NarrativeLayer, string> = {
  present: '',
  past: '回忆',
  dream: '梦境',
  vision: '异象／濒死视角',
  hypothetical: '假设／愿望',
  claimed: '人物声称',
  unknown: '叙事层待核',
}
const BASIS_LABELS = { explicit: '', inferred: '推断', unspecified: '原文未明确' }

/**
 * The sightings are expected in the order of the book, because first and last values are picked by
 * position. The cards serve to look up the passages behind evidence ids.
 */
export interface SeenEntity<Kind extends MentionKind> {
  entity: RegistryEntity
  sightings: Sighting<Kind>[]
  cards: readonly ReadingCard[]
}

export const joinTexts = (texts: readonly string[]) => distinct(texts.filter(Boolean)).join('；')

/** A dream or a guess must not read as a fact. */
export function contextualDescription(item: {
  description: string
  layer: NarrativeLayer
  basis?: keyof typeof BASIS_LABELS
}): string {
  // A dream that is also inferred gives 【梦境；推断】 before the text. A missing basis counts as
  // explicit and adds no label, and an empty description stays empty instead of becoming a bare
  // label.
  const labels = joinTexts([LAYER_LABELS[item.layer], BASIS_LABELS[item.basis ?? 'explicit']])
  return item.description && labels ? `【${labels}】${item.description}` : item.description
}

/**
 * The same words quoted from two chapters both stay. Encoding the pair as JSON keeps title and
 * snippet apart, which plain joining would not ensure.
 */
export const distinctSnippets = (snippets: readonly EvidenceSnippet[]) =>
  uniqueBy(snippets, ({ chapterTitle, snippet }) => JSON.stringify([chapterTitle, snippet]))

/** A result is stored as one record of limited size, and a hero is quoted thousands of times. */
function firstAndLast<T>(passages: T[]): T[] {
  // A list of 30 is returned as it is. Of 100 passages the middle 70 go, and toSpliced leaves the
  // given array unchanged.
  return passages.length > 2 * KEPT_AT_EACH_END
    ? passages.toSpliced(KEPT_AT_EACH_END, passages.length - 2 * KEPT_AT_EACH_END)
    : passages
}

const firstText = (texts: readonly string[]) => texts.find(Boolean) ?? ''
const lastText = (texts: readonly string[]) => texts.findLast(Boolean) ?? ''

function highest<Rank extends string>(ranks: readonly Rank[], items: readonly { importance: Rank }[]) {
  // Returns the first rank that some item has, so the ranks must be listed from the highest down.
  // One main sighting is enough to make the whole entity main.
  return ranks.find((rank) => items.some(({ importance }) => importance === rank)) ?? 'minor'
}

function commonFields({ entity, sightings, cards }: SeenEntity<MentionKind>) {
  // Titles keep the order of the sightings, so the first one that is not blank is where the entity
  // first appears.
  const chapterTitles = distinct(sightings.map(({ card }) => card.chapterTitle))
  // Evidence comes from the entity and not from its sightings, so passages that entityOfAsset
  // added as context appear here too. Repeats are removed before the cut, otherwise they would use
  // up the places kept at each end.
  return {
    name: entity.name,
    description: joinTexts(sightings.map(({ item }) => contextualDescription(item))),
    firstSeenTitle: firstText(chapterTitles),
    chapterTitles,
    evidence: firstAndLast(distinctSnippets(legacyEvidence(entity.evidenceIds, cards))),
    confidence: sightings.reduce((best, { item }) => Math.max(best, item.confidence), 0),
  }
}

const sourceRefsOf = (evidence: readonly EvidenceSnippet[]) =>
  evidence.slice(0, MAX_SOURCE_REFS).map((it) => ({ ...it, reason: '' }))

export function characterRecord(seen: SeenEntity<'character'>): ExtractedCharacter {
  const items = seen.sightings.map(({ item }) => item)
  function bestKnown<Profile extends { basis: string; evidenceIds: string[] }>(profiles: Profile[]) {
    // The first explicit profile wins over an inferred one, even if the inferred one comes earlier
    // in the book. With neither, the result is undefined and the normaliser receives that.
    const best = profiles.find(({ basis }) => basis === 'explicit') ?? profiles.find((it) => it.basis === 'inferred')
    return best && { ...best, evidence: legacyEvidence(best.evidenceIds, seen.cards) }
  }
  // Ages are handled differently from voices: each is normalised with its own evidence, and
  // laterCharacterAge then decides between them pair by pair.
  const ages = items.map(({ age }) =>
    normalizeCharacterAgeProfile({
      ...{ ...age, ageDescription: age.description },
      evidence: legacyEvidence(age.evidenceIds, seen.cards),
    }),
  )
  // The first sighting with a known form decides. The tag made from it is what withForm later
  // finds or replaces.
  const form = items.find((item) => item.form !== 'unknown')?.form
  const common = commonFields(seen)
  // At least one sighting is required, because reducing the ages has no starting value and throws
  // on an empty list.
  return {
    ...common,
    assetKind: items[0]?.assetKind ?? 'individual',
    aliases: seen.entity.aliases,
    role: firstText(items.map(({ role }) => role)),
    tags: distinct([...items.flatMap(({ tags }) => tags), ...(form ? [formTag(form)] : [])]),
    ageProfile: ages.reduce(laterCharacterAge),
    voiceProfile: normalizeCharacterVoiceProfile(bestKnown(items.map((item) => item.voice))),
    appearanceCount: seen.sightings.length,
    importance: highest(CHARACTER_IMPORTANCES, items),
  }
}

export function sceneFamilyRecord(seen: SeenEntity<'scene-family'>): ExtractedSceneFamily {
  const { name, description, evidence } = commonFields(seen)
  return {
    name,
    description,
    sharedVisualRules: joinTexts(seen.sightings.map(({ item }) => item.sharedVisualRules)),
    spatialBlueprint: { layoutPrompt: '', spatialRules: '', materialContinuityRules: '', spaces: [] },
    baseSceneName: '',
    sourceRefs: sourceRefsOf(evidence),
  }
}

/** Without a family a scene is its own. */
export function sceneRecord(seen: SeenEntity<'scene'>, familyName = seen.entity.name): ExtractedScene {
  const items = seen.sightings.map(({ item }) => item)
  const common = commonFields(seen)
  // Tags stay empty at this stage, and describedThing later adds those of the model's row. The
  // source references are the first three of the evidence that survived the cut.
  return {
    ...common,
    assetCode: '',
    generateAssetImage: true,
    type: firstText(items.map(({ type }) => type)),
    visualDescription: '',
    familyName,
    familyRole: firstText(items.map(({ familyRole }) => familyRole)),
    tags: [],
    sourceRefs: sourceRefsOf(common.evidence),
    importance: highest(ASSET_IMPORTANCES, items),
  }
}

export function propRecord(seen: SeenEntity<'prop'>): ExtractedProp {
  const items = seen.sightings.map(({ item }) => item)
  const looks = items.map(({ visualDescription }) => visualDescription)
  // Each sighting gives at most one appearance, built on its first cited passage. A sighting that
  // cites nothing gives none, so its scene and holder do not count towards the last known ones
  // either.
  const appearances = seen.sightings.flatMap((sighting) => {
    const { card, item } = sighting
    // Scene and holder ids are looked up on the sighting's own card. An absent or unmatched id
    // gives an empty name, which lastText passes over.
    const sceneName = card.scenes.find(({ id }) => id === item.sceneId)?.name ?? ''
    const holderName = card.characters.find(({ id }) => id === item.holderId)?.name ?? ''
    const circumstances = { sceneName, holderName, state: item.state, function: item.storyFunction }
    return citedEvidence(sighting)
      .slice(0, 1)
      .map((evidence) => ({ ...snippetOf(evidence), ...circumstances }))
  })
  // Type comes from the first sighting that names one, while state, scene and holder come from the
  // last, as they change over the story. A look that tells a later state than the first look is
  // kept out of visualDescription. The names are taken from the full list of appearances, before
  // its middle is cut.
  return {
    ...commonFields(seen),
    aliases: seen.entity.aliases,
    type: firstText(items.map(({ type }) => type)),
    visualDescription: joinTexts(looks.filter((look) => !tellsLaterState(look, firstText(looks)))),
    storyFunction: joinTexts(items.map(({ storyFunction }) => storyFunction)),
    currentState: lastText(items.map(({ state }) => state)),
    sceneName: lastText(appearances.map(({ sceneName }) => sceneName)),
    holderName: lastText(appearances.map(({ holderName }) => holderName)),
    tags: [],
    appearances: firstAndLast(appearances),
    importance: highest(ASSET_IMPORTANCES, items),
  }
}
