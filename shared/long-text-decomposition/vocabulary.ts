export const LONG_TEXT_ENGINE_VERSION = 1
export const LONG_TEXT_DATABASE_NAME = 'long-text-decomposition-v1.sqlite'

export const LONG_TEXT_GOALS = ['full-book', 'adaptation', 'characters', 'scenes', 'props'] as const
export type LongTextGoal = (typeof LONG_TEXT_GOALS)[number]

export type LongTextJobStatus =
  'queued' | 'running' | 'pausing' | 'paused' | 'awaiting_review' | 'completed' | 'blocked' | 'failed' | 'cancelled'

export type LongTextPhase = 'reading' | 'registry' | 'integration' | 'coverage' | 'review' | 'done'

export const LONG_TEXT_UNIT_KINDS = [
  'coordinator',
  'reading',
  'registry',
  'integration',
  'coverage',
  'adaptation',
  'characters',
  'scenes',
  'props',
] as const
export type LongTextUnitKind = (typeof LONG_TEXT_UNIT_KINDS)[number]

export const LONG_TEXT_MODEL_ROLES = ['reading', 'integration'] as const
export type LongTextModelRole = (typeof LONG_TEXT_MODEL_ROLES)[number]

/** What an attempt reports of its model call. */
export const LONG_TEXT_ACTIVITIES = ['running', 'receiving', 'validating'] as const
export type LongTextActivity = (typeof LONG_TEXT_ACTIVITIES)[number]

/** An attempt holds the unit. */
export const ACTIVE_UNIT_STATUSES = [...LONG_TEXT_ACTIVITIES, 'saving'] as const

/** `submission_unknown`: the request was sent and may have been paid for, so only the user may repeat it. */
export type LongTextAttemptState =
  (typeof ACTIVE_UNIT_STATUSES)[number] | 'done' | 'failed' | 'interrupted' | 'submission_unknown' | 'cancelled'

export type LongTextUnitStatus = LongTextAttemptState | 'pending' | 'superseded'

export const DIAGNOSTIC_PHASES = ['parse', 'schema', 'content'] as const
export type LongTextDiagnosticPhase = (typeof DIAGNOSTIC_PHASES)[number]

export type LongTextEventKind =
  | `job.${'created' | 'session_rebound' | 'resumed' | 'pausing' | 'paused' | 'cancelled' | 'recovered'}`
  | `job.${'blocked' | 'finished'}`
  | `unit.${'reused' | 'claimed' | 'activity' | 'staged' | 'saved' | 'failed' | 'interrupted'}`
  | `unit.${'retry_queued' | 'read_apart' | 'skipped'}`
  | `unit.${'replanned_before_submission' | 'split_after_output_exhaustion' | 'output_batch_reduced'}`
  | 'units.added'
  | 'targeted.alias_search'
  | 'coordinator.prepared'
  | 'chapter.part_staged'
  | 'review.acknowledged'
  | 'result.published'

/** Why a job did not go on; its author may have it read on all the same. */
export const SOURCE_CHANGED = '来源正文已变化，旧成果保留；请为当前版本新建拆解任务'

/** The failure code of a unit that must be made smaller before it runs again. */
export const OUTPUT_BUDGET_EXHAUSTED = 'OUTPUT_BUDGET_EXHAUSTED'

/** The reading prompt of jobs that extract assets only. */
export const SIMPLE_ASSET_PROMPT_VERSION = 'asset-simple-1'

export const TANSY_ASSET_WORKFLOW = 'tansy-assets-1'

export function isTansyWorkflow(configuration: { workflowVersion?: unknown } | undefined): boolean {
  return configuration?.workflowVersion === TANSY_ASSET_WORKFLOW
}
