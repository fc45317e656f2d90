import type { UnknownRecord } from '@shared/values'

export const SKILL_SCOPES = ['builtin', 'cloud', 'project'] as const
export type SkillScope = (typeof SKILL_SCOPES)[number]

export const SKILL_CATEGORIES = ['market', 'analysis', 'writing', 'polish', 'cover', 'tool'] as const
export type SkillCategory = (typeof SKILL_CATEGORIES)[number]
type SkillFamily = 'novel' | 'short-drama' | 'screenplay'
type SkillInvocationMode = 'auto' | 'explicit-only'

export interface SkillLoadCondition {
  task?: string
  stageId?: string
  chapterIndexMax?: number
}

export interface SkillReferenceRule {
  file: string
  loadWhen?: SkillLoadCondition
}

export interface SkillManifest {
  category: SkillCategory
  tasks: string[]
  stages: string[]
  triggers: string[]
  /** 0 to 10. */
  priority: number
  references: SkillReferenceRule[]
  required: boolean
  family?: SkillFamily
  invocationMode: SkillInvocationMode
  /** No other task gets the skill, whatever stage or trigger it meets. */
  onlyFor?: string[]
}

/** A loaded skill package. File paths are relative to `rootDir`, with "/". */
export interface SkillDefinition {
  wuxiIntegrationVersion?: string
  id: string
  name: string
  version: string
  path: string
  scope: SkillScope
  rootDir: string
  description: string
  source: string
  manifest: SkillManifest
  /** "native", "partial" or "external-only"; a package may write anything. */
  compatibility: string
  compatibilityNote: string
  enabled: boolean
  referencesCount: number
  referenceFiles: string[]
  linkedReferenceFiles: string[]
  legacyReferenceFiles: string[]
  /** The whole `SKILL.md`. */
  content: string
  cloud?: { version: string; channel: string; installStatus: string }
}

/** A skill of the cloud as this machine last installed it, or failed to. */
export interface CloudSkillStateItem {
  skillId: string
  name: string
  summary: string
  channel: string
  /** Of the release; it names the archive and the folder. */
  version: string
  checksum: string
  status: 'ready' | 'error' | 'unauthorized' | 'disabled'
  compatibility: 'compatible' | 'incompatible'
  updatedAt: string
  error?: string
  /** What the package itself declares: the version that is shown and compared. */
  contentVersion?: string
  materializedDir?: string
  referencesCount?: number
}

/** For pages, `version` is the content version. */
export type CloudSkillScanEntry = Omit<CloudSkillStateItem, 'version'> & { version?: string }

/** A skill as it is listed to pages. */
export interface SkillScanEntry
  extends Pick<
    SkillDefinition,
    | 'wuxiIntegrationVersion'
    | 'id'
    | 'name'
    | 'version'
    | 'path'
    | 'scope'
    | 'description'
    | 'compatibility'
    | 'compatibilityNote'
    | 'referencesCount'
    | 'enabled'
  > {
  category: SkillCategory
  source: ''
  required: boolean
  family?: SkillFamily
  invocationMode: SkillInvocationMode
  /** The kinds of AI tasks that it names. */
  tasks: string[]
  stageIds: string[]
  cloudVersion?: string
  cloudChannel?: string
  cloudInstallStatus?: string
}

export type SkillContextEntry = Pick<SkillDefinition, 'id' | 'name' | 'description' | 'content'>

/** The policy as a page writes it. Leaving it out still allows cloud skills; a written "disabled" does not. */
export interface SkillExecutionPolicyInput {
  mode: 'auto' | 'required' | 'disabled'
  requiredSkillIds?: string[]
  allowedSkillIds?: string[]
}

/** What the skills read of a task's request. */
export interface SkillTask {
  task: string
  context: UnknownRecord
  skillExecutionPolicy?: SkillExecutionPolicyInput
}

export type SkillExecutionPolicy =
  { mode: 'disabled' } | { mode: 'auto'; allowedSkillIds?: string[] } | { mode: 'required'; requiredSkillIds: string[] }

export interface SkillScoreBreakdown {
  total: number
  task: number
  stage: number
  trigger: number
  narrative: number
  length: number
  priority: number
}

export interface SkillReferenceContent {
  file: string
  content: string
}

/** A skill that is mounted for one task. */
export interface PickedSkill {
  id: string
  name: string
  content: string
  /** The reference files routed to this task. */
  referenceContents: SkillReferenceContent[]
  availableReferenceCount: number
  linkedReferenceCount: number
  score: number
  scoreBreakdown: SkillScoreBreakdown
}

/** A feature of the studio that the preamble of a prompt can name. */
export type PromptCapabilityId =
  | 'workflow'
  | 'worldview'
  | 'characters'
  | 'relations'
  | 'inspiration'
  | 'outline'
  | 'chapters'
  | 'analysis'
  | 'writing-style'
  | 'project-skills'
  | 'versioning'
  | 'import-export'
  | 'settings'

/** What a model wants to run on the author's machine. */
export interface SkillScriptRequest {
  skillId: string
  /** From the skill's folder. */
  script: string
  args: string[]
}
