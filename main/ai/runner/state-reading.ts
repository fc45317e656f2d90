import type { AiTaskSettings } from '@shared/ai/types'
import { addAiRunUsage } from '@shared/ai/usage'
import type { AiRunUsage } from '@shared/knowledge/types'
import { nowIso } from '@shared/values'
import { buildRunMeta, type RunFacts } from './run-meta'
import type { RunRelay } from './run-relay'

interface Reading {
  projectId: string
  chapterId?: string
  settings: AiTaskSettings
}

/** What it costs that a model reads chapters for the story's state, as one line of the run log. */
export function createStateReading({ recordRun }: Pick<RunRelay, 'recordRun'>, reading: Reading) {
  const startedAt = nowIso()
  let usage: AiRunUsage | undefined
  return {
    onUsage(ofChapter?: AiRunUsage): void {
      usage = addAiRunUsage(usage, ofChapter)
    },
    /** Whichever way it ends. */
    end(ending: Pick<RunFacts, 'status' | 'error'>): void {
      if (usage) recordRun(buildRunMeta({ task: 'state-backfill', ...reading, startedAt, usage, ...ending }))
    },
  }
}
