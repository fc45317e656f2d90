import type { WithRemovals } from '@shared/assets/removed-labels'
import type { WithTitledChapters } from '@shared/chapters/types'
import type { EvidenceSnippet } from '@shared/scenes/types'

export const CHARACTER_IMPORTANCES = ['main', 'supporting', 'minor'] as const
export type CharacterImportance = (typeof CHARACTER_IMPORTANCES)[number]

export type CharacterAssetKind = 'individual' | 'crowd'
export type CharacterVisualForm = 'human' | 'non-human'
export const CHARACTER_FORMS = ['human', 'animal', 'nonhuman'] as const
export type CharacterEntityForm = (typeof CHARACTER_FORMS)[number] | 'unknown'

export const CHARACTER_TAG_TONES = ['default', 'success', 'warning', 'danger'] as const
type CharacterTagTone = (typeof CHARACTER_TAG_TONES)[number]

export interface CharacterTag {
  label: string
  tone?: CharacterTagTone
}

export interface CharacterIdentityAnchors {
  face: string
  hair: string
  body: string
  temperament: string
}

export interface CharacterContinuityCostume {
  clothing: string
  shoes: string
  accessories: string
}

/** `explicit` always comes with evidence; `unspecified` marks the empty profile. */
export type CharacterProfileBasis = 'explicit' | 'inferred' | 'unspecified'

export interface CharacterProfileGrounds {
  basis: CharacterProfileBasis
  evidence: EvidenceSnippet[]
  confidence: number
}

export const LIFE_STAGES = ['child', 'teen', 'young-adult', 'adult', 'middle-aged', 'elderly', 'unknown'] as const
export type CharacterLifeStage = (typeof LIFE_STAGES)[number]

export interface CharacterAgeProfile extends CharacterProfileGrounds {
  lifeStage: CharacterLifeStage
  ageDescription: string
  /** The author has typed it, so no later chapter changes it. */
  isAuthors?: true
  /** An earlier chapter told of a child, and a look of that time may still stand on the card. */
  hasGrownUp?: true
}

export interface CharacterVoiceProfile extends CharacterProfileGrounds {
  description: string
  voiceAge: string
  language: string
  accent: string
  pitch: string
  timbre: string
  pace: string
  articulation: string
  resonance: string
  baselineTone: string
  speechHabits: string[]
  /** The short line spoken in voice samples. */
  sampleText: string
}

export const APPEARANCE_KINDS = ['base', 'age', 'costume', 'injury', 'disguise', 'form', 'other'] as const
export type CharacterAppearanceKind = (typeof APPEARANCE_KINDS)[number]

export interface CharacterAppearanceEvidence {
  chapterId: string
  chapterTitle: string
  sceneRef: string
  snippet: string
}

export interface CharacterAppearanceVariant {
  id: string
  name: string
  kind: CharacterAppearanceKind
  isBase: boolean
  stableTraits: string
  /** What this look changes against the base. */
  deltaDescription: string
  generationPrompt: string
  sourceChapterIds: string[]
  sourceSceneRefs: string[]
  evidence: CharacterAppearanceEvidence[]
  confidence: number
  reviewStatus: 'confirmed'
  images: string[]
  /** The base picture that its own was drawn from last. Unknown where nobody has drawn it here. */
  drawnFrom?: string
  createdAt: string
  updatedAt: string
}

export interface CharacterAppearanceState {
  baseAppearanceId: string
  appearanceVariants: CharacterAppearanceVariant[]
}

export type VoiceGenerationParams = Record<string, string | number | boolean | null>

export interface CharacterVoiceReference {
  id: string
  source: 'generated' | 'uploaded'
  audioPath: string
  fileName: string
  mimeType: string
  sha256: string
  durationSec?: number
  sampleText: string
  voiceDescription: string
  modelId: string
  modelLabel?: string
  provider: string
  generationParams: VoiceGenerationParams
  createdAt: string
  updatedAt: string
}

export const COMPLIANCE_STATUSES = ['pending', 'processing', 'active', 'failed'] as const
type CharacterAssetComplianceStatus = (typeof COMPLIANCE_STATUSES)[number]

export interface CharacterAssetComplianceEntry {
  status: CharacterAssetComplianceStatus
  assetId?: string
  checkedAt?: string
  errorMessage?: string
}

/** Keyed by image reference. */
export type CharacterAssetCompliance = Record<string, CharacterAssetComplianceEntry>

export interface CharacterRecord extends CharacterAppearanceState, WithRemovals, WithTitledChapters {
  id: string
  name: string
  role: string
  importance?: CharacterImportance
  /** What the author has renamed. Texts still say it, and no new one may. */
  formerNames?: string[]
  /** The dossier of five sections. */
  description: string
  /** When its author has last changed the plot in it. */
  rewrittenAt?: string
  /** The style of the card's avatar. */
  avatar: string
  tags: CharacterTag[]
  assetKind: CharacterAssetKind
  assetCode: string
  englishName: string
  assetEligible: boolean
  identityAnchors: CharacterIdentityAnchors
  continuityCostume: CharacterContinuityCostume
  firstSeenScene: string
  firstSeenTitle: string
  sourceEvidence: EvidenceSnippet[]
  chapterTitles: string[]
  currentAppearanceCode: string
  /** Rises strictly along the list; may be negative and may have gaps. */
  sortOrder: number
  appearanceDescription: string
  characterImages: string[]
  assetCompliance: CharacterAssetCompliance
  ageProfile: CharacterAgeProfile
  defaultVoiceProfile: CharacterVoiceProfile
  voiceReference: CharacterVoiceReference | null
  voiceReferenceHistory: CharacterVoiceReference[]
}
