import type { GlobalAssistantSession } from '@shared/assistant/types'
import type { ChapterParallelDocument, ChapterRecord, ChapterVersionRecord } from '@shared/chapters/types'
import type { CharacterRecord } from '@shared/characters/types'
import type { AssetExtractionState } from '@shared/extraction/types'
import type { FusionWorkspaceState } from '@shared/fusion/types'
import type { AiRunRecord, KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import type { OutlineItem, OutlineVolume, WorkflowDocument } from '@shared/outline/types'
import type { CoverWorkbenchHistoryItem, ProjectRecord } from '@shared/projects/types'
import type { PropItemRecord } from '@shared/props/types'
import type { SceneFamilyRecord, SceneLocationRecord } from '@shared/scenes/types'
import type { AppSettings } from '@shared/settings/types'
import type { VisualStyleProfile } from '@shared/visual-style/types'

interface StoryRecord {
  id: string
  createdAt: string
  updatedAt: string
}

interface Renamed {
  /** What it was called before its author renamed it. Of a tie, its former types. */
  formerNames?: string[]
}

export interface WorldviewEntry extends StoryRecord, Renamed {
  /** The setting's category, such as 地理 or 法则. */
  type: string
  title: string
  content: string
  /** When its author has last changed the plot in it. */
  rewrittenAt?: string
  sortOrder: number
}

export interface OrganizationRecord extends StoryRecord, Renamed {
  name: string
  type: string
  description: string
  motto: string
  /** A style value for the card's background. */
  color: string
  sortOrder: number
}

export interface CharacterRelationship extends StoryRecord, Renamed {
  fromCharacterId: string
  toCharacterId: string
  type: string
  description: string
  /** 0 to 100. */
  intensity: number
}

export interface OrganizationMembership extends StoryRecord {
  characterId: string
  organizationId: string
  role: string
  notes: string
}

export interface InspirationEntry extends StoryRecord {
  type: string
  title: string
  content: string
  tags: string[]
  source: 'manual' | 'ai'
  sortOrder: number
}

export interface PlotThread extends StoryRecord, Renamed {
  title: string
  description: string
  openedInChapterId: string
  status: 'open' | 'resolved'
  /** Absent while open. */
  closedInChapterId?: string
  tags: string[]
}

/** Everything one project consists of, apart from its summary record and its knowledge documents. */
export interface ProjectWorkspace {
  characterUnifiedPrefix: string
  sceneUnifiedPrefix: string
  sceneGraphAutoModeEnabled: boolean
  propUnifiedPrefix: string
  visualStyleProfile: VisualStyleProfile | null
  worldviewEntries: WorldviewEntry[]
  characters: CharacterRecord[]
  organizations: OrganizationRecord[]
  characterRelationships: CharacterRelationship[]
  organizationMemberships: OrganizationMembership[]
  sceneFamilies: SceneFamilyRecord[]
  sceneLocations: SceneLocationRecord[]
  propItems: PropItemRecord[]
  inspirationEntries: InspirationEntry[]
  outlineVolumes: OutlineVolume[]
  outlineItems: OutlineItem[]
  chapters: ChapterRecord[]
  chapterVersions: ChapterVersionRecord[]
  chapterParallelDocuments: ChapterParallelDocument[]
  /** Mirrors the active assistant session. */
  messages: GlobalAssistantSession['messages']
  globalAssistantSessions: GlobalAssistantSession[]
  activeGlobalAssistantSessionId: string
  aiRuns: AiRunRecord[]
  workflowDocuments: WorkflowDocument[]
  plotThreads: PlotThread[]
  fusionWorkspace: FusionWorkspaceState | null
  assetExtractionState: AssetExtractionState
}

export type CloudEntityType =
  | 'assistant_session'
  | 'chapter'
  | 'chapter_parallel_document'
  | 'chapter_version'
  | 'character'
  | 'character_relationship'
  | 'inspiration_entry'
  | 'knowledge_document'
  | 'organization'
  | 'organization_membership'
  | 'outline_item'
  | 'outline_volume'
  | 'plot_thread'
  | 'prop_item'
  | 'reference_work'
  | 'scene_family'
  | 'scene_location'
  | 'visual_style_profile'
  | 'worldview_entry'

/** A deletion by the user that cloud sync must carry out even where its comparison would not see it. */
export interface ExplicitCloudDelete {
  projectId: string
  /** Pages send a `CloudEntityType`. */
  entityType: string
  entityId: string
}

/** What somebody else had written in a field that a page has filled otherwise before it heard of that. */
export interface OverwrittenText {
  projectId: string
  /** Of the record. */
  name: string
  text: string
}

/** The whole local workspace of one user-data directory. */
export interface WorkspacePayload {
  theme: string
  /** The cloud sync generation that the sender had seen. */
  __cloudSyncGeneration?: number
  /** The sender has taken the patches of the host up to this one. */
  __patchSerial?: number
  /** Names the payload of a page: patches tell by it that they came after its changes were written. */
  __receipt?: string
  /** Keys (see `chapterKey`) of the chapters whose body is not in this payload. */
  __coldChapterIds?: string[]
  /** The stored character count by chapter key. */
  __chapterWordCounts?: Record<string, number>
  selectedProjectId: string
  projects: ProjectRecord[]
  /** Of a listed project that has none here, the payload says nothing. */
  workspaces: Record<string, ProjectWorkspace>
  knowledgeDocuments: KnowledgeDocument[]
  referenceWorks: ReferenceWork[]
  appSettings: AppSettings
  coverWorkbenchHistory: CoverWorkbenchHistoryItem[]
  /** Only on a save request. */
  __explicitCloudDeletes?: ExplicitCloudDelete[]
  /** Only on a save request. */
  __overwrittenTexts?: OverwrittenText[]
  /** Only on a save request: the projects whose episodes the author had numbered in order before he heard of others. */
  __crossedNumbers?: string[]
  /** Only on a save request: by chapter key the fingerprint of the stored text from which a changed body was written. */
  __replacedBodies?: Record<string, string>
}

/** The works with their records, and nothing of the library or the settings. */
export type Works = Pick<WorkspacePayload, 'projects' | 'workspaces'>
