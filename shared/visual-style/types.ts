export const SCENE_ART_RICHNESS_LEVELS = ['restrained', 'refined', 'opulent'] as const
export type SceneArtRichness = (typeof SCENE_ART_RICHNESS_LEVELS)[number]

export const SCENE_FACILITY_COMPLEXITIES = ['existing-only', 'minimal', 'standard', 'complex'] as const
export type SceneFacilityComplexity = (typeof SCENE_FACILITY_COMPLEXITIES)[number]

export const FACILITY_USES = [
  'kitchen',
  'bedroom',
  'reception',
  'court',
  'office',
  'industrial',
  'shelter',
  'passage',
  'outdoor',
] as const
export type SceneFacilityUse = (typeof FACILITY_USES)[number]

export type SceneArtPresetId =
  | 'ancient'
  | 'apocalypse'
  | 'apocalypse-road'
  | 'celestial'
  | 'cyberpunk'
  | 'everyday'
  | 'folk'
  | 'future'
  | 'gentry'
  | 'industrial'
  | 'luxury'
  | 'republic'
  | 'retro'
  | 'royal'
  | 'urban'
  | 'wuxia'

/** Beside the presets: the user's own design text, a match per scene, or no design completion at all. */
export const SCENE_ART_MODES = ['custom', 'auto', 'facts'] as const
type SceneArtMode = (typeof SCENE_ART_MODES)[number]

export interface SceneArtPreset {
  id: SceneArtPresetId
  name: string
  /** One line for the preset's card. */
  summary: string
  /** The design description sent in prompts. */
  detail: string
  richness: SceneArtRichness
}

/** The manner in which a place is built and decorated. It never decides the medium. */
export interface SceneArtDirection {
  presetId: SceneArtPresetId | SceneArtMode
  richness: SceneArtRichness
  customPrompt: string
  /** With "auto": a richness that the user fixed for every scene. */
  richnessOverride?: SceneArtRichness
  facilityComplexity?: SceneFacilityComplexity
  facilityUse?: SceneFacilityUse
  /** Found by the program: no choice of the author's. */
  isMatched?: true
}

export const VISUAL_STYLE_RENDER_MODES = ['stylized-3d', 'live-action'] as const
export type VisualStyleRenderMode = (typeof VISUAL_STYLE_RENDER_MODES)[number]

export const VISUAL_STYLE_REFERENCE_ROLES = ['shared', 'character', 'scene', 'prop'] as const
export type VisualStyleReferenceRole = (typeof VISUAL_STYLE_REFERENCE_ROLES)[number]

/** The kind of asset that a prompt or a panel is about. */
export type VisualStyleScope = Exclude<VisualStyleReferenceRole, 'shared'>

/** In whole pixels of the source image. */
export interface VisualStyleReferenceCrop {
  x: number
  y: number
  width: number
  height: number
}

export interface VisualStyleReference {
  /** Also the name of the reference's folder. */
  id: string
  sourcePath: string
  /** The cropped copy; the source itself when none was stored. */
  cleanPath: string
  role: VisualStyleReferenceRole
  enabled: boolean
  crop: VisualStyleReferenceCrop
}

export interface VisualStyleSceneRules {
  artDirection?: SceneArtDirection
  prompt: string
  lighting: string
  palette: string
  atmosphere: string
  camera: string
  surfaceAging: 'controlled'
}

export interface VisualStyleCharacterRules {
  prompt: string
  adultHeadRatio: number
  childHeadRatio: number
  skin: string
  hair: string
  costume: string
  assetSheetPrompt: string
}

export interface CharacterCanvasStyle {
  id: string
  category: string
  name: string
  description: string
  prompt: string
  preview: string
  renderMode: VisualStyleRenderMode
}

/** A plan, and the picture that was drawn from it. */
export interface VisualStylePaletteCard {
  prompt: string
  imagePath: string
}

export interface VisualStyleProjectPalette {
  prompt: string
  /** Empty until a palette image was generated. */
  imagePath: string
  enabled: boolean
  sourceReferenceCount: number
  updatedAt: string
  /** Those that it has replaced, the newest first. */
  earlierCards?: VisualStylePaletteCard[]
}

export const MATERIAL_WORKFLOWS = ['live-action-production', 'gltf-metallic-roughness'] as const
export const COLOR_MANAGEMENTS = ['rec709-log-compatible', 'filmic-agx-aces-compatible'] as const

export interface VisualStyleDownstream {
  materialWorkflow: (typeof MATERIAL_WORKFLOWS)[number]
  colorManagement: (typeof COLOR_MANAGEMENTS)[number]
}

export const CUSTOM_VISUAL_STYLE_PRESET_ID = 'custom'

/** The project's "视觉圣经": medium, finish, light, colour and camera of all its asset images. */
export interface VisualStyleProfile {
  schemaVersion: 1
  /** "custom" or the id of a built-in preset. */
  presetId: string
  /** The preset that a custom one was made from: the people are still its own. */
  madeFrom?: string
  name: string
  renderMode: VisualStyleRenderMode
  styleConstraint: string
  sharedPrompt: string
  negativePrompt: string
  scene: VisualStyleSceneRules
  character: VisualStyleCharacterRules
  characterCanvasStyle?: CharacterCanvasStyle
  propPrompt: string
  /** Those of the texts that the author has written himself. An analysis asks before it replaces them. */
  ownTexts?: string[]
  projectPalette?: VisualStyleProjectPalette
  /** Those that it has had before, by the time at which each ended. */
  formerStyles?: Record<string, string>
  references: VisualStyleReference[]
  downstream: VisualStyleDownstream
}

/** What a vision model read from the reference images. Every text is filled. */
export interface VisualStyleAnalysis
  extends Pick<VisualStyleProfile, 'name' | 'renderMode' | 'sharedPrompt' | 'negativePrompt' | 'propPrompt'> {
  scene: Omit<VisualStyleSceneRules, 'artDirection' | 'surfaceAging'>
  character: Pick<VisualStyleCharacterRules, 'prompt' | 'skin' | 'hair' | 'costume'>
  palettePrompt: string
}
