import type { CharacterContinuityCostume, CharacterIdentityAnchors } from '@shared/characters/types'
import type { EvidenceSnippet } from '@shared/scenes/types'
import type { ProjectContext, StoryContext, Task } from './common'
import type { CharacterCardDraft } from './story'

interface CharacterAppearanceContext extends ProjectContext, Pick<StoryContext, 'knowledgeDocuments'> {
  projectEraContext?: string
  characterId?: string
  characterName: string
  characterFirstSeenTitle?: string
  assetKind?: 'individual' | 'crowd'
  /** As any text of the card states it. */
  characterSex?: '男' | '女' | ''
  characterRole?: string
  characterDescription?: string
  characterAgeDescription?: string
  characterAgeBasis?: string
  characterAgeLifeStage?: string
  characterSourceEvidence?: readonly EvidenceSnippet[]
  characterTags?: readonly string[]
  characterIdentityAnchors?: Partial<CharacterIdentityAnchors>
  characterContinuityCostume?: Partial<CharacterContinuityCostume>
  currentAppearanceDescription?: string
  characterUnifiedPrefix?: string
  characterVisualStyleContext?: string
  userAppearanceRequirement?: string
}

interface CharacterEnhanceContext extends ProjectContext, StoryContext {
  currentForm: Partial<CharacterCardDraft>
  /** With any, the model only arranges what the text says. */
  characterSourceEvidence?: readonly EvidenceSnippet[]
  characterFirstSeenTitle?: string
}

export interface CharacterTasks {
  'character-enhance': Task<CharacterEnhanceContext, CharacterCardDraft>
  'character-appearance': Task<CharacterAppearanceContext, { appearanceDescription: string }>
}
