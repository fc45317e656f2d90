import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import type { SkillScope } from '@shared/skills/types'
import type { StoryboardOptions, StoryboardSegmentPlan, StoryboardSoftCheckReport } from '@shared/storyboard/types'
import type { SourceMark } from './source-mark'

export const CHAPTER_STATUSES = ['draft', 'review', 'polish', 'final'] as const
export type ChapterStatus = (typeof CHAPTER_STATUSES)[number]

/** A card names chapters by title. */
export interface WithTitledChapters {
  /** Which chapters its titles mean, though another one may bear them later. Older cards have none. */
  titledChapters?: { title: string; chapterId: string }[]
}

/** A chapter of a novel or an episode of a short drama. */
export interface ChapterRecord {
  id: string
  volumeId: string
  /** Empty when the chapter is bound to no outline item. */
  outlineItemId: string
  title: string
  summary: string
  /** The text that the summary was written from, or itself: a plot that was changed while somebody wrote the text. */
  summarySource?: SourceMark
  /** A `ChapterStatus`; other stored values are kept. */
  status: string
  wordTarget: string
  /** Editor HTML. Empty in a page also while the body is not loaded. */
  content: string
  humanizedContent: string
  /**
   * The body that the de-AI version was made from, where there is another one by now, or the mark of that body. Only a copy or an
   * export has it.
   */
  humanizedFrom?: string
  assetAssociationOverrides: ChapterAssetAssociationOverrides
}

export interface ChapterVersionRecord extends Pick<ChapterRecord, 'summarySource'> {
  id: string
  chapterId: string
  title: string
  summary: string
  status: string
  wordTarget: string
  content: string
  createdAt: string
  /** It holds the de-AI text. Older versions lack the field. */
  isHumanized?: boolean
  /** Of the manuscript that a de-AI text was made from. Older versions lack it. */
  sourceMark?: SourceMark
}

/** Which formal chapter text a storyboard continued from. */
export interface StoryboardContinuitySource {
  chapterId: string
  title: string
  sourceHash: string
}

export interface StoryboardContinuityInput extends StoryboardContinuitySource {
  kind: 'formal-source'
  sourceText: string
}

export interface StoryboardDocumentContext {
  storyboardOptions?: StoryboardOptions
  storyboardSegmentPlans?: StoryboardSegmentPlan[]
  storyboardContinuitySource?: StoryboardContinuitySource
  storyboardSoftCheck?: StoryboardSoftCheckReport
  storyboardUserPrompt?: string
  /** How its project looked when it was made, as far as it was told. */
  visualStyle?: string
  /** The author has written in it since it was made. */
  isEdited?: boolean
  /** What it said of its style before he did. Unknown where he had written in it before this was kept. */
  madeStyle?: string
  /** Of the text that it was made from, or last found right against. */
  sourceMark?: SourceMark
  sourceText?: string
}

/** A script split or storyboard that a skill made from a chapter. */
export interface ChapterParallelDocument extends StoryboardDocumentContext {
  id: string
  chapterId: string
  kind: 'script-split'
  title: string
  content: string
  skillId: string
  skillName: string
  /** Seconds per video segment. */
  storyboardDuration?: '15' | '20' | '30' | '45'
  skillVersion?: string
  skillScope: SkillScope
  modelKey: string
  modelProtocol?: 'responses' | 'chat-completions'
  /** `fingerprintBesideMark` of its source. */
  sourceChapterContentHash: string
  sourceChapterCharacterCount: number
  aiRunId?: string
  createdAt: string
  generatedAt: string
  updatedAt: string
}
