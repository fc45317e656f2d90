import type { ChapterEditor } from '@renderer/chapter-studio/editor/chapter-editor'
import type { ChapterReviewSession, ShortDramaReviewBatchReport } from '@shared/review/types'
import { reactive, ref, shallowRef } from 'vue'

export const CHAPTER_REVIEW_TASK_PREFIX = 'chapter-review:'

/** What the top strip is told of every piece of review work. None of it has a time limit. */
export const REVIEW_TASK = { kind: 'chapter-assistant', panel: 'chapters', timeoutMs: 0 }

export type ReviewState = ReturnType<typeof createReviewState>

export function createReviewState() {
  return {
    editor: shallowRef<ChapterEditor>(),
    /** The review of the episode that is open. */
    session: shallowRef<ChapterReviewSession | null>(null),
    batchReport: shallowRef<ShortDramaReviewBatchReport | null>(null),
    /** The deep report with diagnostics to decide, while another one is shown. */
    hiddenReport: shallowRef<{ batchId: string; chapterIds: string[]; openCount: number }>(),
    /** The report that the author has gone back to. It stays while the episodes that are opened are its own. */
    recalledBatchId: ref(''),
    /** What continuing the shown report would take over. */
    resumeStatus: shallowRef<{ canResume: boolean; text: string }>(),
    loading: ref(false),
    /** Of the last load, or of a save that nobody waited for. */
    error: ref(''),
    /** Empty while no run is under way. */
    runningProjectId: ref(''),
    progressLabel: ref(''),
    /** Of whichever stream has reported last. */
    streamLabel: ref(''),
    /** By the id of the request that waits. */
    retryLines: reactive(new Map<string, string>()),
    expandedFindingId: ref(''),
    acceptingFindingIds: reactive(new Set<string>()),
    rerunningFindingId: ref(''),
    /** These two and the errors name diagnostics. */
    generatingProposalId: ref(''),
    convertingDiagnosticId: ref(''),
    creativeProposalErrors: reactive(new Map<string, string>()),
  }
}
