// What an extraction has found, for the tests of its review.
import { createEmptyCharacterAgeProfile } from '@shared/characters/age-profile'
import { createEmptyCharacterVoiceProfile } from '@shared/characters/voice-profile'
import {
  type AssetExtractionPayload,
  type ExtractedAppearance,
  type ExtractedCharacter,
  type ExtractedScene,
  emptyExtractionPayload,
} from '@shared/extraction/candidates'
import { buildAssetExtractionRecord } from '@shared/extraction/state'
import type { AssetExtractionType } from '@shared/extraction/types'
import type { AssetExtractionView } from '@shared/extraction/view'
import type { ExtractedProp } from '@shared/props/types'
import { defaultAssetState } from '@shared/scenes/asset-state'
import type { ExtractedSceneAssetState } from '@shared/scenes/types'

/**
 * The evidence and the record of processed chapters both use this chapter, so their titles agree.
 */
const CHAPTER = { id: 'c1', title: '第1章：开篇' }

/**
 * The members that the kinds of finds share. Each call makes new lists, so a test that changes one
 * record doesn't touch another.
 */
const foundIn = (name: string) => ({
  name,
  description: `正文里写到了${name}。`,
  firstSeenTitle: CHAPTER.title,
  chapterTitles: [CHAPTER.title],
  tags: [],
  evidence: [{ chapterTitle: CHAPTER.title, snippet: `雾里隐约是${name}。` }],
  confidence: 0.9,
  importance: 'minor' as const,
})

/**
 * The members come last and replace whole values: a given evidence list takes the place of the
 * default one.
 */
export function aFoundCharacter(name: string, members: Partial<ExtractedCharacter> = {}): ExtractedCharacter {
  const profiles = { ageProfile: createEmptyCharacterAgeProfile(), voiceProfile: createEmptyCharacterVoiceProfile() }
  return {
    ...foundIn(name),
    ...profiles,
    assetKind: 'individual',
    aliases: [],
    role: '待确认角色',
    appearanceCount: 1,
    ...members,
  }
}

export function aFoundAppearance(
  characterName: string,
  name: string,
  members: Partial<ExtractedAppearance> = {},
): ExtractedAppearance {
  // An appearance takes just these two from the shared members; its texts come from its own name,
  // so 红裙 gives “换上红裙”.
  const { evidence, confidence } = foundIn(name)
  const texts = { stableTraits: '身形清瘦', deltaDescription: `换上${name}`, generationPrompt: `清瘦，身着${name}` }
  return { characterName, name, kind: 'costume', ...texts, evidence, confidence, ...members }
}

/**
 * The last parameter changes the asset state alone, over the defaults and two empty scene names.
 * Other members of the scene can't be set from here.
 */
export function aFoundScene(
  name: string,
  familyName: string,
  state: Partial<ExtractedSceneAssetState> = {},
): ExtractedScene {
  const assetState = { ...defaultAssetState(), baseSceneName: '', inheritedFromSceneName: '', ...state }
  const texts = { assetCode: '', type: '院落', visualDescription: '', familyRole: '' }
  return { ...foundIn(name), ...texts, familyName, assetState, generateAssetImage: true, sourceRefs: [] }
}

/**
 * The descriptive texts start empty, so a test that needs one has to name it.
 */
export function aFoundProp(name: string, members: Partial<ExtractedProp> = {}): ExtractedProp {
  const texts = { type: '道具', visualDescription: '', storyFunction: '', currentState: '' }
  return { ...foundIn(name), ...texts, aliases: [], appearances: [], ...members }
}

/** A run of project `p1` that has read its one chapter. */
export function aReviewableView(
  assetType: AssetExtractionType,
  found: Partial<AssetExtractionPayload>,
  members: Partial<AssetExtractionView> = {},
): AssetExtractionView {
  // The counts describe one chapter read with success, in line with the single processed record.
  // Kinds of assets that aren't in `found` keep their empty lists, and the raw prop count follows
  // the props given there. A payload passed through `members` replaces the whole payload but
  // leaves that count as it was, so a test that does this must set both.
  return {
    id: 'run-1',
    projectId: 'p1',
    assetType,
    mode: 'full',
    status: 'completed',
    revision: 1,
    ...{ success: 1, failed: 0, pending: 0, total: 1 },
    description: '',
    payload: { ...emptyExtractionPayload(), ...found },
    rawPropCount: found.props?.length ?? 0,
    reviewPending: true,
    processedChapters: [buildAssetExtractionRecord(CHAPTER)],
    ...members,
  }
}
