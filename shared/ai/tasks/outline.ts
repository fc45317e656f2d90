import type { CharacterRecord } from '@shared/characters/types'
import type { OutlineItem } from '@shared/outline/types'
import type { OutlineEnhanceResult, OutlineEntriesResult, OutlineNodeDraft } from '../writing-results'
import type { ChapterFields, Excerpts, ProjectContext, StoryContext, Task, VolumeFields } from './common'

export interface OutlineContext extends ProjectContext, StoryContext, ChapterFields {
  currentVolumeOutlineItems?: Excerpts<OutlineItem>
  /** How the story stands where the volume begins. */
  previousVolume?: { title: string; summary: string; lastOutlineItems: Excerpts<OutlineItem> }
  /** How the story goes on behind the volume. */
  nextVolume?: { title: string; summary: string; firstOutlineItems: Excerpts<OutlineItem> }
}

interface OutlineEnhanceContext extends OutlineContext, VolumeFields {
  mode: 'item' | 'volume'
  currentForm: OutlineEnhanceResult
  volumeTitles?: readonly string[]
}

interface PlanUpdateContext extends ProjectContext {
  /** What the author has changed. */
  rewritten: { title: string; before: string; now: string }
  planTexts: readonly { title: string; text: string }[]
  characters: readonly Pick<CharacterRecord, 'name' | 'formerNames'>[]
}

export interface OutlineTasks {
  'outline-item': Task<OutlineContext, OutlineNodeDraft>
  'outline-batch': Task<OutlineContext, OutlineEntriesResult>
  'outline-chain': Task<OutlineContext, OutlineEntriesResult>
  'outline-enhance': Task<OutlineEnhanceContext, OutlineEnhanceResult>
  'plan-update': Task<PlanUpdateContext, { changes: { old: string; now: string }[] }>
}
