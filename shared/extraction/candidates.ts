// What the steps of an extraction find, before anybody has reviewed it.
import type {
  CharacterAgeProfile,
  CharacterAppearanceKind,
  CharacterAssetKind,
  CharacterImportance,
  CharacterVoiceProfile,
} from '@shared/characters/types'
import type { ExtractedProp } from '@shared/props/types'
import type {
  AssetImportance,
  EvidenceSnippet,
  ExtractedSceneAssetState,
  SceneFamilySpatialBlueprint,
  SceneSourceRef,
} from '@shared/scenes/types'

/** The most entries that one answer keeps. An answer that reaches its limit may have left some out. */
export const EXTRACTION_LIMITS = {
  rosterCharacters: 60,
  characters: 20,
  appearances: 20,
  rosterScenes: 30,
  scenes: 6,
  sceneFamilies: 20,
  props: 20,
}

export interface ExtractedCharacter {
  name: string
  assetKind: CharacterAssetKind
  aliases: string[]
  role: string
  description: string
  tags: string[]
  ageProfile: CharacterAgeProfile
  voiceProfile: CharacterVoiceProfile
  evidence: EvidenceSnippet[]
  firstSeenTitle: string
  chapterTitles: string[]
  appearanceCount: number
  confidence: number
  importance: CharacterImportance
}

export interface ExtractedAppearance {
  characterName: string
  name: string
  kind: CharacterAppearanceKind
  stableTraits: string
  deltaDescription: string
  generationPrompt: string
  evidence: EvidenceSnippet[]
  confidence: number
}

export interface ExtractedSceneFamily {
  name: string
  description: string
  sharedVisualRules: string
  spatialBlueprint: Pick<
    SceneFamilySpatialBlueprint,
    'layoutPrompt' | 'spatialRules' | 'materialContinuityRules' | 'spaces'
  >
  baseSceneName: string
  sourceRefs: SceneSourceRef[]
}

export interface ExtractedScene {
  assetCode: string
  generateAssetImage: boolean
  name: string
  type: string
  description: string
  visualDescription: string
  familyName: string
  familyRole: string
  assetState?: ExtractedSceneAssetState
  firstSeenTitle: string
  chapterTitles: string[]
  tags: string[]
  sourceRefs: SceneSourceRef[]
  evidence: EvidenceSnippet[]
  importance: AssetImportance
  confidence: number
}

/** Characters and scenes are listed chunk by chunk, and the review merges them; props are merged by identity. */
export interface AssetExtractionPayload {
  characters: ExtractedCharacter[]
  appearances: ExtractedAppearance[]
  scenes: ExtractedScene[]
  sceneFamilies: ExtractedSceneFamily[]
  props: ExtractedProp[]
}

export function emptyExtractionPayload(): AssetExtractionPayload {
  return { characters: [], appearances: [], scenes: [], sceneFamilies: [], props: [] }
}

interface RosterResult {
  /** False when the model says that more is to be found, or its answer was cut. */
  complete: boolean
  truncated?: true
  rosterOnly?: true
}

export interface CharacterExtractionResult
  extends RosterResult,
    Pick<AssetExtractionPayload, 'characters' | 'appearances'> {
  /** The raw counts are those of the answer, before anything was dropped. */
  rawCharacterCount: number
  rawAppearanceCount: number
}

export interface SceneExtractionResult extends RosterResult, Pick<AssetExtractionPayload, 'scenes' | 'sceneFamilies'> {
  rawSceneCount: number
  rawFamilyCount: number
}

export interface PropExtractionResult {
  props: ExtractedProp[]
  /** The answer was plain text. */
  propText?: true
  /** Why candidates were dropped. */
  propExtractionIssues?: string[]
}
