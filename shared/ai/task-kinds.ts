// Every kind of AI task, whether or not a handler serves it yet, and the groups that rules refer to.
import { isOneOf } from '@shared/values'

/** Write a whole chapter or episode. */
export const DRAFT_TASKS = ['chapter-first-draft', 'short-drama-episode-draft'] as const

export const NOVEL_OPENING_TASKS = ['story-opening', 'story-opening-stage', 'story-opening-finalize'] as const

export const OPENING_TASKS = [
  ...NOVEL_OPENING_TASKS,
  'short-drama-opening',
  'short-drama-opening-stage',
  'short-drama-opening-finalize',
  'spiral-seed',
  'spiral-expand',
  'spiral-validate',
] as const

/** The author reads along, and can be asked. */
export const CONVERSATION_TASKS = ['global-assistant', 'chapter-assistant'] as const

/** Do their work with tools, and hand back the documents that the agent saved. */
export const ONE_SHOT_AGENT_TASKS = [
  'reference-deep-analyze',
  'reference-deconstruct',
  'reference-screenplay-deep-analyze',
  'style-fingerprint-extract',
] as const

export const ADAPTATION_TASK_NAMES = [
  'adaptation-lead-identify',
  'adaptation-stage-map',
  'adaptation-plot-cards',
  'adaptation-character-bible',
  'adaptation-tone-profile',
] as const

/** The specialties of a range review and the warm-up of the prompt prefix that they share. */
export const RANGE_REVIEW_CACHE_TASKS = [
  'short-drama-review-cache-warmup',
  'short-drama-review-story-contract',
  'short-drama-review-character-motivation',
  'short-drama-review-continuity-ledger',
  'short-drama-review-pattern-emotion-hook',
  'short-drama-review-filmability-global',
] as const

export const RANGE_REVIEW_TASKS = ['short-drama-review-global', ...RANGE_REVIEW_CACHE_TASKS] as const

/** Get the review standards in full length. */
export const FULL_REVIEW_SKILL_TASKS = [
  'short-drama-review',
  'short-drama-review-story',
  'short-drama-review-language',
  'short-drama-review-filmability',
  'short-drama-review-diagnostic-conversion',
  'short-drama-review-creative-proposal',
  ...RANGE_REVIEW_TASKS,
] as const

/** Reviews that run with a reasoning effort, and are tried again when only reasoning comes back. */
const STRUCTURED_REVIEW_TASKS = [...FULL_REVIEW_SKILL_TASKS, 'short-drama-review-card-inspiration'] as const

const SCREENPLAY_TASKS = ['screenplay-create', 'screenplay-review', 'screenplay-repair'] as const

export const ASSET_EXTRACTION_TASKS = [
  'fulltext-character-extract',
  'fulltext-scene-extract',
  'fulltext-prop-extract',
  'character-appearance',
  'scene-visual-description',
] as const

export const SCRIPT_SPLIT_TASKS = ['short-drama-script-split', 'short-drama-director-script'] as const

export const AI_TASK_KINDS = [
  // Story material
  'worldview-entry',
  'worldview-enhance',
  'character-card',
  'character-enhance',
  'relation-enhance',
  'inspiration-pack',
  'plot-thread-detect',
  'workflow-documents',
  'story-deep-audit',
  // Outlines
  'outline-item',
  'outline-batch',
  'outline-chain',
  'outline-enhance',
  'plan-update',
  // Openings
  'project-bootstrap',
  ...OPENING_TASKS,
  // Chapters
  ...DRAFT_TASKS,
  'chapter-analysis',
  'chapter-summarize',
  'chapter-scene-plan',
  'chapter-memo',
  'chapter-audit',
  'chapter-repair',
  'chapter-session-note',
  // Assistants
  'chapter-assistant',
  'assistant-intent',
  'assistant-action-proposal',
  'global-assistant',
  'global-assistant-proposal',
  // Reference works
  ...ONE_SHOT_AGENT_TASKS,
  ...ADAPTATION_TASK_NAMES,
  'reference-style-chunk',
  'reference-style-analysis',
  'reference-plot-deconstruct',
  'market-chapter-deconstruct',
  'market-novel-deconstruct',
  // Reviews
  'short-drama-audit',
  'short-drama-repair',
  ...STRUCTURED_REVIEW_TASKS,
  ...SCREENPLAY_TASKS,
  // Production
  ...ASSET_EXTRACTION_TASKS,
  ...SCRIPT_SPLIT_TASKS,
  'short-drama-storyboard-emotion',
  'short-drama-fusion-episode',
  'short-drama-fusion-reverse',
  'short-drama-fusion-outline-batch',
  'short-drama-fusion-script',
] as const

export type AiTaskKind = (typeof AI_TASK_KINDS)[number]

export const isAiTaskKind = (task: unknown): task is AiTaskKind => isOneOf(task, AI_TASK_KINDS)
export const isDraftTask = (task: string): boolean => isOneOf(task, DRAFT_TASKS)
export const isScriptSplitTask = (task: string): boolean => isOneOf(task, SCRIPT_SPLIT_TASKS)
export const isRangeReviewCacheTask = (task: string): boolean => isOneOf(task, RANGE_REVIEW_CACHE_TASKS)
export const isStructuredReviewTask = (task: string): boolean => isOneOf(task, STRUCTURED_REVIEW_TASKS)
