// What an import clears away: what an earlier one has made, unless the author has left a word, a picture or a link in it.
import type { CharacterAppearanceVariant, CharacterRecord } from '@shared/characters/types'
import { formatCharacterVoiceProfile } from '@shared/characters/voice-profile'
import type { FeishuRemovals } from '@shared/feishu/types'
import { listedImages } from '@shared/images/file-fields'
import type { AssetEntityType } from '@shared/images/types'
import type { PropItemRecord } from '@shared/props/types'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import type { UnknownRecord } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { isFeishuImage } from './images'
import { FEISHU_FAMILY_PREFIX, FEISHU_VARIANT_PREFIX } from './match'
import { hasFeishuSourceTag, type Tagged, tagLabelsOf } from './rows'

/**
 * What removeLeftovers goes by, looked up by id alone. importedIds is asked about records, looks
 * and scene families alike, so it must hold the ids of all three, or what a row has just filled
 * could be taken for a leftover.
 */
interface Judgement {
  /**
   * Kinds whose table had at least one row and no unmatched one. For a kind that is missing here
   * nothing is removed, since a row that found no record might belong to one that looks abandoned.
   */
  completeTables: ReadonlySet<AssetEntityType>
  knownIds: ReadonlySet<string>
  importedIds: ReadonlySet<string>
  /** The records whose rows a publish wrote. It writes no variants, so such a row cannot miss any. */
  publishedIds: ReadonlySet<string>
  /**
   * By id, the cells as they stood before this import. A look whose text still equals its earlier
   * cell has not been rewritten by the author.
   */
  lastCells: ReadonlyMap<string, UnknownRecord>
}

/**
 * Goes by length alone, so a single space counts as content and a null would throw. With no
 * arguments it is true, which hasNoState relies on when sceneFacts is missing.
 */
const isBlank = (...values: (string | readonly unknown[])[]) => values.every(({ length }) => length === 0)

/**
 * One filled field is enough to keep a character. The name is not asked about, so a card with only
 * a name and its tag is blank. A field missing from this list protects nothing.
 */
const isBlankCharacter = (character: CharacterRecord) =>
  isBlank(character.role, character.description, character.appearanceDescription) &&
  isBlank(listedImages('character', character), character.appearanceVariants, character.voiceReferenceHistory) &&
  isBlank(character.sourceEvidence, character.chapterTitles, character.ageProfile.ageDescription) &&
  isBlank(character.englishName, character.firstSeenScene, character.firstSeenTitle) &&
  isBlank(...Object.values(character.identityAnchors), ...Object.values(character.continuityCostume)) &&
  isBlank(formatCharacterVoiceProfile(character.defaultVoiceProfile), character.defaultVoiceProfile.sampleText) &&
  !character.voiceReference

/** A look that its row has left behind, with no word and no picture of the author's. */
const isLeftAsImported = (
  { id, deltaDescription, images }: CharacterAppearanceVariant,
  lastCells: Judgement['lastCells'],
) =>
  id.startsWith(FEISHU_VARIANT_PREFIX) &&
  (isBlank(deltaDescription) || deltaDescription === lastCells.get(id)?.deltaDescription) &&
  images.every(isFeishuImage)

const hasNoTexts = (record: SceneLocationRecord | PropItemRecord) =>
  isBlank(record.description, record.visualDescription, record.evidence, record.chapterTitles, record.firstSeenTitle)

const hasNoState = ({ assetState: state, sceneFacts }: SceneLocationRecord) =>
  isBlank(state.plotPhase, state.timeState, state.spatialArrangement, state.livingStandard, state.productionUse) &&
  isBlank(...Object.values(sceneFacts ?? {}))

const isBlankScene = (scene: SceneLocationRecord) =>
  hasNoTexts(scene) &&
  hasNoState(scene) &&
  isBlank(listedImages('scene_location', scene), scene.colorPalettePrompt, scene.sourceRefs)

const isBlankProp = (prop: PropItemRecord) =>
  hasNoTexts(prop) &&
  isBlank(listedImages('prop_item', prop), prop.aliases, prop.storyFunction, prop.currentState) &&
  isBlank(prop.appearances, prop.characterIds, prop.sceneLocationId)

/**
 * A family without the generated prefix is kept however empty it is; one with it goes only if
 * nothing in usedIds points to it and its texts, pictures and spaces are all blank.
 */
function isEmptyGeneratedSceneFamily(family: SceneFamilyRecord, usedIds: ReadonlySet<string>): boolean {
  const plan = family.spatialBlueprint
  return (
    family.id.startsWith(FEISHU_FAMILY_PREFIX) &&
    !usedIds.has(family.id) &&
    isBlank(family.description, family.sharedVisualRules, family.colorPalettePrompt, family.colorPaletteImages) &&
    isBlank(family.sourceRefs, plan.blueprintImages, plan.cleanBlueprintImages, plan.spaces) &&
    isBlank(plan.layoutPrompt, plan.spatialRules, plan.materialContinuityRules)
  )
}

/** Every text that a record holds besides its own id, so that no kind of link can be overlooked. */
function collectMentions(value: unknown, mentions: Set<string>, ownId?: unknown): Set<string> {
  if (typeof value === 'string' && value !== ownId) mentions.add(value)
  if (typeof value !== 'object' || value === null) return mentions
  // The first id met on the way down holds for all that lies beneath. Of the two ids in { id:
  // 'r1', characterId: 'c1' } only c1 counts as a mention, and a look that names its own character
  // does not keep that character alive.
  const id = ownId ?? ('id' in value ? value.id : undefined)
  // Keys count too, for maps that are keyed by id. Texts are compared whole, so an id inside a
  // longer string is no mention.
  for (const [key, member] of Object.entries(value)) collectMentions(member, mentions.add(key), id)
  return mentions
}

export function removeLeftovers(workspace: ProjectWorkspace, judgement: Judgement) {
  const { completeTables, knownIds, importedIds, publishedIds, lastCells } = judgement
  // Scene families are left out, so being listed in one does not keep a scene. The set is taken
  // once, before anything goes: a shell that only another shell mentions stays for this run.
  const mentions = collectMentions({ ...workspace, sceneFamilies: [] }, new Set())
  function withoutShells<T extends { id: string } & Tagged>(
    kind: AssetEntityType,
    records: T[],
    isShell: (record: T) => boolean,
  ) {
    const isUnwanted = ({ id }: T) => knownIds.has(id) && !importedIds.has(id) && !mentions.has(id)
    // A second tag of whatever origin keeps the record: the source tag has to be the only one.
    const isOfImport = (record: T) => hasFeishuSourceTag(record) && tagLabelsOf(record).length === 1
    return completeTables.has(kind)
      ? records.filter((record) => !(isUnwanted(record) && isOfImport(record) && isShell(record)))
      : records
  }

  let removedCharacterVariants = 0
  function pruneStaleFeishuCharacterVariants(character: CharacterRecord): CharacterRecord {
    const { appearanceVariants: held } = character
    const kept = held.filter((variant) => importedIds.has(variant.id) || !isLeftAsImported(variant, lastCells))
    if (!completeTables.has('character') || publishedIds.has(character.id) || kept.length === held.length)
      return character
    removedCharacterVariants += held.length - kept.length
    return { ...character, appearanceVariants: kept }
  }

  const characters = withoutShells('character', workspace.characters, isBlankCharacter).map(
    pruneStaleFeishuCharacterVariants,
  )
  const sceneLocations = withoutShells('scene', workspace.sceneLocations, isBlankScene)
  const propItems = withoutShells('prop', workspace.propItems, isBlankProp)
  // Built from the scenes that are left, so a family whose last scene has just gone can go in the
  // same run.
  const usedIds = new Set([...importedIds, ...sceneLocations.map(({ familyId }) => familyId)])
  const sceneFamilies = workspace.sceneFamilies.filter(
    (family) => !completeTables.has('scene') || !isEmptyGeneratedSceneFamily(family, usedIds),
  )
  const removals: FeishuRemovals = {
    removedCharacters: workspace.characters.length - characters.length,
    removedCharacterVariants,
    removedScenes: workspace.sceneLocations.length - sceneLocations.length,
    removedProps: workspace.propItems.length - propItems.length,
    removedEmptySceneFamilies: workspace.sceneFamilies.length - sceneFamilies.length,
    // A character with a link is never removed, and no family of the author's is.
    removedCharacterRelationships: 0,
    removedOrganizationMemberships: 0,
    removedSceneFamilies: 0,
  }
  return { workspace: { ...workspace, characters, sceneLocations, propItems, sceneFamilies }, removals }
}
