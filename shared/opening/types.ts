import type { CharacterCardDraft, WorldviewDraft } from '@shared/ai/tasks/story'
import type { WorkflowDocumentKey } from '@shared/outline/types'
import type { DramaMode, NovelLength, ProjectKind, ProjectRecord } from '@shared/projects/types'
import type { ProjectWorkspace } from '@shared/workspace/types'

/** What the author has told the wizard about a new work. */
export interface WizardValues {
  title: string
  genre: string
  projectKind: ProjectKind
  /** Always "short" for a short drama. */
  novelLength: NovelLength
  premise: string
  shouldGenerate: boolean
  dramaMode?: DramaMode
  dramaLanguage?: string
  dramaEpisodeCount?: string
  /** Of an episode that is not of the usual length. */
  dramaWordTarget?: string
  targetPlatform?: string
  /** The main-style work first. */
  selectedReferenceWorkIds?: string[]
}

/** The first content of a new project. The store completes and normalizes it. */
export interface ProjectWorkspaceSeed extends Partial<ProjectWorkspace> {
  project: Partial<ProjectRecord> & Pick<ProjectRecord, 'title' | 'genre'>
  /** Without it a seed without chapters gets a starter chapter. */
  allowEmptyChapters?: boolean
}

interface OpeningOrganization {
  name: string
  type: string
  description: string
  motto: string
}

export interface OpeningRelationship {
  fromName: string
  toName: string
  type: string
  description: string
  /** 0 to 100. */
  intensity: number
}

export interface OpeningVolume {
  title: string
  wordTarget: string
  summary: string
}

export interface OpeningOutlineItem {
  volumeTitle: string
  title: string
  wordTarget: string
  conflict: string
  summary: string
}

export interface OpeningChapter {
  outlineTitle: string
  title: string
  summary: string
  wordTarget: string
}

interface OpeningPlotThread {
  title: string
  description: string
  openedInChapterTitle: string
  tags: string[]
}

/** The content of an opening. Its records have no ids yet and refer to each other by name or title. */
export interface StoryOpeningResult {
  workflowDocuments: Partial<Record<WorkflowDocumentKey, string>>
  worldviewEntries: WorldviewDraft[]
  characters: CharacterCardDraft[]
  organizations: OpeningOrganization[]
  characterRelationships: OpeningRelationship[]
  outlineVolumes: OpeningVolume[]
  outlineItems: OpeningOutlineItem[]
  chapters: OpeningChapter[]
  plotThreads: OpeningPlotThread[]
  notes?: string[]
}

export interface ProjectBootstrap {
  outlineItems?: Partial<OpeningOutlineItem>[]
  worldviewEntries?: Partial<WorldviewDraft>[]
}
