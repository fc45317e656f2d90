import type {
  CharacterExtractionResult,
  ExtractedCharacter,
  ExtractedScene,
  ExtractedSceneFamily,
  PropExtractionResult,
  SceneExtractionResult,
} from '@shared/extraction/candidates'
import type { PropIdentityEntry } from '@shared/props/types'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { ProjectContext, StoryContext, Task } from './common'

export type AssetExtractionPass = 'roster' | 'profile' | 'coverage-audit' | 'primary'

/** What a run is told of the project when it starts. */
export interface AssetExtractionContext
  extends ProjectContext,
    Pick<StoryContext, 'worldviewTitles' | 'worldviewEntries'> {
  existingCharacterNames?: readonly string[]
  /** A line for each, with what else he is called and who he is. */
  existingCharacters?: readonly string[]
  /** Character, kind and appearance, joined by " / ". */
  existingAppearanceIdentities?: readonly string[]
  knownCandidateNames?: readonly string[]
  /** Who is meant by those of them that others may bear too: 掌柜（悦来客栈的老板）. */
  addressedCandidates?: readonly string[]
  /** The identity keys of the project's scenes. */
  sourceSceneKeys?: readonly string[]
  knownSceneNames?: readonly string[]
  knownSceneFamilyNames?: readonly string[]
  /** Family, scene and state, joined by " / ". */
  knownSceneAssets?: readonly string[]
  knownPropNames?: readonly string[]
  knownPropCatalog?: readonly PropIdentityEntry[]
  sceneGraphAutoModeEnabled?: boolean
  sceneGraphAutoMode?: boolean
  // Only the scene descriptions of runs from an earlier version read these.
  projectFacts?: string
  sourceSceneFamilies?: readonly SceneFamilyRecord[]
  sourceSceneLocations?: readonly SceneLocationRecord[]
  visualStyleProfile?: VisualStyleProfile | null
}

export interface AssetExtractionStepContext extends AssetExtractionContext {
  /** From 1. */
  chunkIndex: number
  chunkCount: number
  /** Each chapter's part stands under a heading line. */
  chunkText: string
  assetExtractionMode: 'standard' | 'gap-fill'
  assetExtractionPass: AssetExtractionPass
  assetExtractionRun?: boolean
  /** The entries that a profile pass is to complete. */
  rosterCharacters?: readonly ExtractedCharacter[]
  rosterScenes?: readonly ExtractedScene[]
  rosterSceneFamilies?: readonly ExtractedSceneFamily[]
  excludedCharacterNames: readonly string[]
  excludedAppearanceIdentities: readonly string[]
  excludedSceneFamilyNames: readonly string[]
  excludedSceneAssets: readonly string[]
  excludedPropIds: readonly string[]
  excludedPropNames: readonly string[]
  propExtractionRetryIssues?: string
}

export interface ExtractionTasks {
  'fulltext-character-extract': Task<AssetExtractionStepContext, CharacterExtractionResult>
  'fulltext-scene-extract': Task<AssetExtractionStepContext, SceneExtractionResult>
  'fulltext-prop-extract': Task<AssetExtractionStepContext, PropExtractionResult>
}
