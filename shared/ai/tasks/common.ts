// What the contexts of several subjects share.
import type { PlaceInPlan } from '@shared/knowledge/lent-documents'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import type { OutlineItem, ToldDocument } from '@shared/outline/types'
import type { ProjectRecord } from '@shared/projects/types'
import type { SkillContextEntry } from '@shared/skills/types'
import type { ProjectWorkspace } from '@shared/workspace/types'

/** One row of the table. */
export interface Task<Context extends ProjectContext, Result extends object> {
  context: Context
  result: Result
}

/** Records with only those fields that the prompt needs. */
export type Excerpts<Entry> = readonly Partial<Entry>[]

export type WorkspaceExcerpts<List extends keyof ProjectWorkspace> = {
  [Name in List]?: ProjectWorkspace[Name] extends readonly (infer Entry)[] ? Excerpts<Entry> : never
}

export interface SelectedReferenceWork extends Omit<ReferenceWork, 'metadata'> {
  /** Of an adaptation, the book that it retells is the original, whatever its place. */
  referenceRole: 'main-style' | 'beat-pool' | 'original'
  adaptationRunId?: string
  sourceForm: unknown
  workKind: unknown
  contractStatus: unknown
  deconstructionMode: unknown
}

/** Whom or what a request is about: the host tells it where the texts speak of them. */
export interface PassagesAsked {
  names?: readonly string[]
  /** What a chapter is to tell, in the author's words. Whatever they speak of may have been told long ago. */
  plan?: string
  /** The chapter that it tells, if that is written: its text goes along. */
  chapterId?: string
  /** The last chapter that may be told, where something stands at a place in the story. Else the whole book is. */
  until?: string
  /** For how somebody looks: not as he does later, wounded or in other clothes. */
  firstOnly?: boolean
}

/** Any task may carry these: the runner, the choice of skills and the retrieval read them. */
export interface ProjectContext {
  projectId?: string
  projectTitle?: string
  projectGenre?: string
  projectKind?: ProjectRecord['projectKind']
  projectNovelLength?: ProjectRecord['novelLength']
  projectPlatform?: string
  dramaMode?: string
  dramaLanguage?: string
  writingStyleLabel?: string
  writingStylePrompt?: string
  /** The author's own, where `writingStylePrompt` holds the preset alone. */
  writingWishes?: string
  chapterId?: string
  /** From 1. */
  chapterIndex?: number
  userPrompt?: string
  /** The scene that a draft is about. */
  sceneFocus?: string
  projectSkills?: Excerpts<SkillContextEntry & { enabled: boolean }>
  forcedSkillIds?: readonly string[]
  selectedReferenceWorks?: readonly SelectedReferenceWork[]
  passagesAbout?: PassagesAsked
  /** Of the plots of other books, what lies at the same place serves. */
  placeInPlan?: PlaceInPlan
  referenceStyleContext?: string
  referenceBeatPoolContext?: string
}

export type CastContext = WorkspaceExcerpts<
  'characters' | 'organizations' | 'characterRelationships' | 'organizationMemberships'
>

export interface StoryContext
  extends CastContext,
    WorkspaceExcerpts<'worldviewEntries' | 'plotThreads' | 'inspirationEntries'> {
  worldviewTitles?: readonly string[]
  characterNames?: readonly string[]
  outlineTitles?: readonly string[]
  outlineItems?: Excerpts<OutlineItem & { isCurrent: boolean; volumeTitle: string }>
  workflowDocuments?: Excerpts<ToldDocument>
  knowledgeDocuments?: Excerpts<KnowledgeDocument>
}

export interface ChapterFields {
  /** 短篇, 长篇 or 微短剧: the outline of a short work alone is told to its end. */
  workForm?: string
  chapterTitle?: string
  chapterSummary?: string
  chapterStatus?: string
  chapterWordTarget?: string
  /** Plain text. */
  chapterContent?: string
  chapterVolumeTitle?: string
  chapterVolumeSummary?: string
  chapterVolumeWordTarget?: string
  currentOutlineItem?: Partial<OutlineItem> | null
  currentOutlineConflict?: string
  currentOutlineSummary?: string
}

export interface VolumeFields {
  volumeId?: string
  volumeTitle?: string
  volumeSummary?: string
  volumeWordTarget?: string
}

/** No page sends these: the host adds them before the prompt is built. */
export type HostField = 'storyStateBlock' | 'semanticSegmentsBlock' | 'passagesBlock'
