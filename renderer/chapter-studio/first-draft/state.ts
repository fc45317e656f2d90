import type { ChapterAuditResult } from '@shared/ai/audit'
import type { ChapterMemo } from '@shared/ai/writing-results'
import type { DraftConfig } from './config'
import { type DraftStage, planStages } from './stages'
import type { DraftTarget } from './target'

type DraftOutcome = 'running' | 'done' | 'stopped' | 'failed'

/** One chapter's run as the dialog shows it. It stays after the run, until the dialog is closed. */
export interface DraftRun extends DraftTarget {
  targetWordCount: number
  outcome: DraftOutcome
  stages: DraftStage[]
  stage: DraftStage
  /** The current step; afterwards the closing summary or the reason of the failure. */
  executionLabel: string
  reasoningContent: string
  /** What the current stage has streamed. An audit shows none. */
  previewContent: string
  /** The text that this run has put into the chapter. */
  writtenText: string
  /** Not written, since it seems to be no manuscript, was broken off, or has found the chapter changed. The author decides. */
  offer: { text: string; accept(): Promise<void> } | null
  /** Why the draft has no end, or another plot than its chapter; else empty. */
  cutOff: string
  memo: ChapterMemo | null
  /** What the model has found in `writtenText`. */
  findings: ChapterAuditResult | null
  auditResult: ChapterAuditResult | null
  /** The chapter holds the repaired text, and `auditResult` speaks of the one before. */
  isRepaired: boolean
}

export interface DraftBatch {
  total: number
  completed: number
  /** From 1; 0 before the first episode. */
  currentIndex: number
  currentTitle: string
  outcome: DraftOutcome
  /** Stands in place of the episode's progress: before the first one, during a pause, and at the end. */
  notice: string
  /** The names of the episodes that stay blank, since they have no outline. */
  unplannedNames: string
  /** The episodes that the author must check, by what has cut them, or changed their plots. */
  cutOffTitles: Record<string, string[]>
  /** The episodes that failed their check and were not repaired. */
  flawedTitles: string[]
  /** The episodes that somebody else has written while the AI did, and whose texts stay. */
  overtakenTitles: string[]
}

type PaidParts = Pick<DraftRun, 'writtenText' | 'cutOff' | 'findings'>
const NOTHING_YET: PaidParts = { writtenText: '', cutOff: '', findings: null }

/** With what an earlier run had brought `before` it failed, the next one goes on from there. */
export function createDraftRun(target: DraftTarget, config: DraftConfig, before = NOTHING_YET): DraftRun {
  const { writtenText, cutOff, findings } = before
  return {
    ...target,
    targetWordCount: config.targetWordCount,
    outcome: 'running',
    stages: planStages(target.isShortDrama, config.enableQualityCheck),
    stage: target.isShortDrama ? 'draft' : 'memo',
    executionLabel: '',
    reasoningContent: '',
    previewContent: '',
    writtenText,
    offer: null,
    cutOff,
    memo: null,
    findings,
    auditResult: null,
    isRepaired: false,
  }
}
