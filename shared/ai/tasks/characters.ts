import type {
  CharacterContinuityCostume,
  CharacterIdentityAnchors,
  CharacterProfileEvidence,
} from '@shared/characters/types'
import type { ProjectContext, Task } from './common'

export interface CharacterAppearanceContext extends ProjectContext {
  projectEraContext?: string
  characterId?: string
  characterName: string
  characterFirstSeenTitle?: string
  assetKind?: 'individual' | 'crowd'
  characterRole?: string
  characterDescription?: string
  characterAgeDescription?: string
  characterAgeBasis?: string
  characterAgeLifeStage?: string
  characterSourceEvidence?: readonly CharacterProfileEvidence[]
  characterTags?: readonly string[]
  characterIdentityAnchors?: Partial<CharacterIdentityAnchors>
  characterContinuityCostume?: Partial<CharacterContinuityCostume>
  currentAppearanceDescription?: string
  characterUnifiedPrefix?: string
  userAppearanceRequirement?: string
}

export interface CharacterTasks {
  'character-appearance': Task<CharacterAppearanceContext, { appearanceDescription: string }>
}
