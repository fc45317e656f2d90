import type { TextResult } from '../writing-results'
import type { ChapterFields, ProjectContext, StoryContext, Task } from './common'

export interface WorldviewDraft {
  type: string
  title: string
  content: string
}

export interface CharacterCardDraft {
  name: string
  role: string
  description: string
  tags: string[]
}

/** A text that the model left out or blank is absent: the caller knows what should stand there. */
export interface InspirationDraft {
  type?: string
  title?: string
  content?: string
  tags: string[]
}

export type RelationMode = 'organization' | 'relationship' | 'membership'

/** The fields of all three forms. A reply has only those that the model gave. */
export interface RelationDraft {
  name?: string
  type?: string
  description?: string
  motto?: string
  role?: string
  notes?: string
  /** From 0 to 100, and not rounded. */
  intensity?: number
}

export interface ChapterAnalysis {
  overview: string
  pacing: string
  tension: string
  continuity: string
  highlights: string[]
  risks: string[]
  revisionActions: string[]
}

interface MaterialContext extends ProjectContext, StoryContext {}

interface AuditContext extends ProjectContext, Omit<StoryContext, 'characters'> {
  currentChapterIndex: number
  chapterTitles?: readonly string[]
  characters?: readonly object[]
}

export interface RelationContext extends MaterialContext {
  mode: RelationMode
  currentForm: RelationDraft
  fromCharacterName?: string
  fromCharacterDescription?: string
  toCharacterName?: string
  toCharacterDescription?: string
  characterName?: string
  characterDescription?: string
  organizationName?: string
  organizationDescription?: string
}

export interface InspirationContext extends MaterialContext, ChapterFields {
  focusType?: string
  existingInspirationTitles?: readonly string[]
}

export interface StoryTasks {
  'worldview-entry': Task<MaterialContext, Partial<WorldviewDraft>>
  'worldview-enhance': Task<MaterialContext & { currentForm: WorldviewDraft }, Partial<WorldviewDraft>>
  'character-card': Task<MaterialContext, CharacterCardDraft>
  'relation-enhance': Task<RelationContext, RelationDraft>
  'inspiration-pack': Task<InspirationContext, { entries: InspirationDraft[] }>
  'chapter-analysis': Task<MaterialContext & ChapterFields & { chapterWordCount?: number }, ChapterAnalysis>
  'story-deep-audit': Task<AuditContext, TextResult>
}
