/*
 * Sets how many steps an agent run may take, from two tables that share the entries of
 * BOTH_RUNNERS and differ in what an unlisted task gets.
 */
import type { AiTaskKind } from '@shared/ai/task-kinds'

const DEFAULT_STEPS = 8

type StepLimits = Partial<Record<AiTaskKind, number>>

const BOTH_RUNNERS: StepLimits = {
  'global-assistant': 12,
  'short-drama-script-split': 20,
  'short-drama-director-script': 20,
}

const STREAMING: StepLimits = {
  ...BOTH_RUNNERS,
  'chapter-first-draft': 4,
  'short-drama-episode-draft': 4,
  'chapter-assistant': 20,
}

const ONE_SHOT: StepLimits = {
  ...BOTH_RUNNERS,
  'reference-deep-analyze': 16,
  'reference-deconstruct': 16,
  'reference-screenplay-deep-analyze': 16,
  'outline-batch': 10,
}

/** Nothing: the loop's own default applies. */
export const resolveStreamingAgentMaxSteps = (task: AiTaskKind): number | undefined => STREAMING[task]

/**
 * So outline-batch gets 10 here, while chapter-assistant, which only the streaming table lists,
 * falls back to 8.
 */
export const resolveAgentMaxSteps = (task: AiTaskKind): number => ONE_SHOT[task] ?? DEFAULT_STEPS
