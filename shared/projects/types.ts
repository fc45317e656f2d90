import type { NovelWorkflowStage, NovelWorkflowStageId } from '@shared/outline/types'
import type { SkillCategory, SkillScope } from '@shared/skills/types'
import type { StoryboardCreativeConfig } from '@shared/storyboard/types'

export type ProjectKind = 'novel' | 'short-drama'
export type NovelLength = 'long' | 'short'
export type DramaMode = 'domestic' | 'overseas'

/** One generated cover with the prompt that made it. */
export interface CoverWorkbenchHistoryItem {
  id: string
  createdAt: string
  cover: string
  promptTitle: string
  prompt: string
  summary: string
  keywords: string[]
  genre: string
  targetPlatform: string
  authorName: string
  extraNotes: string
}

export const SKILL_COMPATIBILITIES = ['native', 'partial', 'external-only'] as const
type SkillCompatibility = (typeof SKILL_COMPATIBILITIES)[number]

/** The scan entry of a skill package with the project's choices. */
export interface ProjectSkill {
  id: string
  name: string
  version: string
  path: string
  scope: SkillScope
  description: string
  category: SkillCategory
  compatibility: SkillCompatibility
  compatibilityNote: string
  source: string
  referencesCount: number
  enabled: boolean
  required: boolean
  stageIds: NovelWorkflowStageId[]
  cloudVersion?: string
  wuxiIntegrationVersion?: string
  cloudChannel?: 'canary' | 'stable'
  cloudInstallStatus?: string
  cloudError?: string
  family?: string
  invocationMode?: string
}

/** A quick action of the chapter assistant; one with a built-in's id overrides that built-in. */
export interface ChapterAssistantTemplate {
  id: string
  label: string
  prompt: string
  group?: string
  mode?: string
  length?: string
  task?: string
  requiresSelection: boolean
}

export interface ProjectRecord {
  id: string
  title: string
  /** The genre's label, or the author's own text. */
  genre: string
  projectKind: ProjectKind
  novelLength: NovelLength
  /** Display form, such as "12,345 字". */
  wordCount: string
  lastEdited: string
  /** An image reference or a background style value. */
  cover: string
  targetPlatform: string
  dramaMode: DramaMode
  dramaLanguage: string
  coverHistory: CoverWorkbenchHistoryItem[]
  writingStylePresetId: string
  writingStylePrompt: string
  novelWorkflowStages: NovelWorkflowStage[]
  projectSkills: ProjectSkill[]
  chapterAssistantTemplates: ChapterAssistantTemplate[]
  selectedReferenceWorkIds: string[]
  storyboardCreative?: StoryboardCreativeConfig
  /** Under which the archives had it that it has come through. */
  formerIds?: string[]
}
