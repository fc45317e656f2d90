import type { WithRemovals } from '@shared/assets/removed-labels'
import type { WithTitledChapters } from '@shared/chapters/types'
import type { AssetImportance, EvidenceSnippet } from '@shared/scenes/types'

export interface PropAppearance extends EvidenceSnippet {
  sceneName: string
  holderName: string
  state: string
  function: string
}

/** What the text says of a prop. */
interface PropFacts {
  name: string
  aliases: string[]
  type: string
  description: string
  visualDescription: string
  storyFunction: string
  currentState: string
  firstSeenTitle: string
  chapterTitles: string[]
  tags: string[]
  appearances: PropAppearance[]
  evidence: EvidenceSnippet[]
  importance: AssetImportance
}

export interface PropItemRecord extends PropFacts, WithRemovals, WithTitledChapters {
  id: string
  sceneLocationId: string
  /** The first of `characterIds`, or empty. */
  characterId: string
  characterIds: string[]
  propImages: string[]
  sortOrder: number
  createdAt: string
  updatedAt: string
  projectId?: string
}

/** A prop as an extraction step reports it. */
export interface ExtractedProp extends PropFacts {
  /** The catalogue entry that the model claims this is; cleared once identities are given. */
  matchedPropId?: string
  identityEvidence?: string
  canonicalNameEvidence?: string
  sceneName?: string
  holderName?: string
  confidence: number
  identityId?: string
  /** The workspace prop that this object was proven to be. */
  existingPropId?: string
  /** The catalogue holds the same label, but the object was not proven to be that one. */
  independentProp?: boolean
}

/** One object of the catalogue of known props. */
export interface PropIdentityEntry {
  id: string
  existingPropId?: string
  name: string
  aliases: string[]
  type: string
  description: string
  importance?: AssetImportance
  currentState?: string
  holderName?: string
  chapterTitles?: string[]
  appearances?: PropAppearance[]
  evidence?: EvidenceSnippet[]
}
