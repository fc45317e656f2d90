import type { WithRemovals } from '@shared/assets/removed-labels'
import type { WithTitledChapters } from '@shared/chapters/types'
import type { SceneArtDirection } from '@shared/visual-style/types'

export const ASSET_IMPORTANCES = ['core', 'recurring', 'minor'] as const
export type AssetImportance = (typeof ASSET_IMPORTANCES)[number]

export type ColorPaletteMode = 'inherit' | 'override'

/** A quoted passage that shows an asset. */
export interface EvidenceSnippet {
  chapterTitle: string
  snippet: string
}

export interface SceneSourceRef extends EvidenceSnippet {
  reason: string
}

export interface SceneAssetState {
  /** The registry entity that the scene came from; the identity key is then built from it instead of the names. */
  sourceEntityId?: string
  stateLabel: string
  isBaseState: boolean
  baseSceneId: string
  inheritedFromSceneId: string
  plotPhase: string
  timeState: string
  spatialArrangement: string
  livingStandard: string
  productionUse: string
  /** The three element lists are always stored empty; only extraction candidates fill them. */
  stableElements: string[]
  changedElements: string[]
  forbiddenFutureElements: string[]
}

/** An extraction answer names related states before they have ids. */
export interface ExtractedSceneAssetState extends SceneAssetState {
  baseSceneName: string
  inheritedFromSceneName: string
}

/** Any other stored value is a free text. */
export const INTERIOR_EXTERIOR_LABELS: Record<string, string> = { interior: '内景', exterior: '外景', mixed: '内外景' }

export interface SceneFacts {
  timeOfDay: string
  interiorExterior: string
  foreground: string
  midground: string
  background: string
  keyFixtures: string[]
  lighting: string
  colorAndMaterial: string
}

/** One drawable place in one state. */
export interface SceneLocationRecord extends WithRemovals, WithTitledChapters {
  id: string
  name: string
  /** What the author called it before, the latest last. */
  formerNames?: string[]
  /** The names of those in which the text has it, though the author has put it into another. */
  formerFamilies?: string[]
  type: string
  description: string
  visualDescription: string
  sceneImages: string[]
  colorPaletteImages: string[]
  colorPalettePrompt: string
  colorPaletteMode: ColorPaletteMode
  firstSeenTitle: string
  chapterTitles: string[]
  tags: string[]
  familyId: string
  familyRole: string
  assetState: SceneAssetState
  sourceRefs: SceneSourceRef[]
  evidence: EvidenceSnippet[]
  importance: AssetImportance
  sortOrder: number
  createdAt: string
  updatedAt: string
  // Filled by the host's reader or the scene editor; the normalizer passes them through.
  projectId?: string
  identityKey?: string
  assetCode?: string
  generateAssetImage?: boolean
  sceneFacts?: SceneFacts
}

export interface SceneBlueprintSpace {
  id: string
  name: string
  role: string
  position: string
  connectedTo: string[]
  entrances: string[]
  keyProps: string[]
  materialRules: string[]
}

export interface SceneFamilySpatialBlueprint {
  artDirection?: SceneArtDirection
  referenceStyleMode: 'standard' | 'reference-only'
  layoutPrompt: string
  spatialRules: string
  materialContinuityRules: string
  /** Blueprint images are retired: both lists are always empty. */
  blueprintImages: string[]
  cleanBlueprintImages: string[]
  spaces: SceneBlueprintSpace[]
}

/** One place of the story, with what all its states share. */
export interface SceneFamilyRecord extends WithTitledChapters {
  id: string
  name: string
  formerNames?: string[]
  description: string
  sharedVisualRules: string
  colorPaletteMode: ColorPaletteMode
  colorPaletteImages: string[]
  colorPalettePrompt: string
  spatialBlueprint: SceneFamilySpatialBlueprint
  baseSceneId: string
  sourceRefs: SceneSourceRef[]
  sortOrder: number
  createdAt: string
  updatedAt: string
  projectId?: string
}
