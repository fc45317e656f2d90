import type { ChapterRecord, WithTitledChapters } from '@shared/chapters/types'
import type { AssetEntityType } from '@shared/images/types'
import type { SceneAssetState } from '@shared/scenes/types'
import type { SceneHeading } from '../screenplay/scene-heading'

export type AssetKind = AssetEntityType

/** `visible` is said of characters and `present` of scenes and props; both mean on screen. */
export type ObservationRole = 'visible' | 'present' | 'voice' | 'mentioned' | 'uncertain'

export interface ScriptAssetReference {
  kind: AssetKind
  name: string
  role: 'visible' | 'present' | 'voice'
  evidence: string
  /** A voice read from a phrase about a telephone or loudspeaker, not from a label. */
  inferred?: boolean
}

export interface ScriptLineReading {
  /** Of a line that opens a scene. A field such as 场景：客厅 only names a place. */
  heading?: SceneHeading
  references: ScriptAssetReference[]
  /** What is left of the line to scan for names. */
  body: string
  role: 'visible' | 'mentioned' | 'uncertain'
}

export interface NamedLook {
  id: string
  name: string
}

export interface NamedAsset {
  id: string
  name: string
  aliases?: readonly string[]
  /** Those of a character: its name can tell one, as 林晚（婚纱） does. */
  looks?: readonly NamedLook[]
}

type Passages = readonly { chapterTitle: string }[]

/** A scene or prop, with the chapter titles that its extraction recorded. */
export interface TitledAsset extends NamedAsset, WithTitledChapters {
  firstSeenTitle?: string
  chapterTitles?: readonly string[]
  sourceRefs?: Passages
  appearances?: Passages
  evidence?: Passages
}

interface NamedScene extends TitledAsset {
  formerNames?: readonly string[]
  assetState?: Pick<SceneAssetState, 'isBaseState' | 'baseSceneId' | 'stateLabel'>
}

interface NamedCharacter extends NamedAsset {
  /** They hold the character's other names. */
  tags?: readonly { label: string }[]
  formerNames?: readonly string[]
  appearanceVariants?: readonly NamedLook[]
}

export interface EpisodeAssets {
  characters: readonly NamedCharacter[]
  scenes: readonly NamedScene[]
  props?: readonly TitledAsset[]
  /** Those that the book has now. */
  chapters?: readonly Pick<ChapterRecord, 'id' | 'title'>[]
}

export interface EpisodeTexts {
  chapterId?: string
  chapterTitle?: string
  chapterSummary?: string
  chapterPlainText?: string
  outlineTitle?: string
  outlineConflict?: string
  outlineSummary?: string
  /** The chapter's asset association overrides, normalized or not. */
  overrides?: unknown
}

export interface EpisodeAssetResolutionInput extends EpisodeAssets, EpisodeTexts {}

export interface EpisodeAssetObservation {
  kind: AssetKind
  id: string
  role: ObservationRole
  evidence: string
  source: 'text' | 'metadata'
}

export interface EffectiveAssetItem {
  id: string
  source: 'manual' | 'automatic'
}

interface EffectiveAssetLists {
  characters: EffectiveAssetItem[]
  scenes: EffectiveAssetItem[]
  props: EffectiveAssetItem[]
}

export interface EpisodeAssetAssociations extends EffectiveAssetLists {
  automaticCharacterIds: string[]
  automaticSceneLocationIds: string[]
  automaticPropItemIds: string[]
  observations: EpisodeAssetObservation[]
  /** Only what is on screen, and what was included by hand. */
  visualReferences: EffectiveAssetLists
}
