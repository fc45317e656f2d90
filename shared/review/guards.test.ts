/*
 * Checks which stored reviews the guards accept and what the normalizers make of older or repeated
 * data. Each table lays a small change over a valid base object by spreading, so a refusal can be
 * put down to that change. This works as long as the bases pass unchanged; if one stopped passing,
 * the rows that expect false would prove nothing. Batch reports start from the older layout, and
 * the members of the current one are laid over it where a row needs them.
 */
import { expect, test } from 'vitest'
import {
  isChapterReviewSession,
  isShortDramaReviewBatchReport,
  normalizeExecutionChecks,
  normalizeShortDramaReviewBatchReport,
} from './guards'

const TIMES = { createdAt: '2026-01-01', updatedAt: '2026-01-01' }
/**
 * A valid replacement: both texts are filled and they differ, which are the two conditions that
 * rows below break one at a time.
 */
const FINDING = {
  ...{ id: 'f1', severity: 'hint', category: 'typo', kind: 'replace', status: 'pending' },
  ...{ title: '错字', explanation: '同音误用', sourceText: '在见', replacementText: '再见' },
  ...{ prefixText: '', suffixText: '', locationHint: '' },
}
const SESSION = {
  ...{ projectId: 'p1', chapterId: 'c1', sourceContentHash: 'h', lastObservedContentHash: 'h', ...TIMES },
  ...{ qualityStatus: 'pass', dimensionScores: [], findings: [], truncated: false },
}
/**
 * Replaces the whole list with one changed finding, so no valid neighbour is left beside it.
 */
const finding = (changes: object) => ({ findings: [{ ...FINDING, ...changes }] })
/**
 * Takes an unknown value because one row passes the score as text.
 */
const score = (value: unknown) => ({ dimensionScores: [{ dimension: '节奏与钩子', score: value, comment: '' }] })

// Known members are checked strictly, while an unknown one is let through. The cap refuses the
// whole session at 301 findings instead of cutting the list, and the demand for two differing
// texts doesn't apply to a diagnostic.
test.each([
  ['findings at the cap', { findings: Array(300).fill(FINDING) }, true],
  ['one finding more', { findings: Array(301).fill(FINDING) }, false],
  ['a rewrite that changes nothing', finding({ replacementText: '在见' }), false],
  ['a rewrite of nothing', finding({ sourceText: '' }), false],
  ['a diagnostic without texts', finding({ kind: 'diagnostic', sourceText: '', replacementText: '' }), true],
  ['a cross-episode repair without its episode', finding({ crossChapter: { role: 'setup' } }), false],
  ['a score as text', score('7'), true],
  ['a score of 11', score(11), false],
  ['an unknown scope', { reviewScope: 'volume' }, false],
  ['an unknown member', { later: 1 }, true],
])('an episode review with %s', (_, changes, passes) => {
  expect(isChapterReviewSession({ ...SESSION, ...changes })).toBe(passes)
})

const CHECK = { id: 'hook', method: 'ai', checkedChapterIds: [], missingChapterIds: [] }
/**
 * Leaves the normalizer work to do: the merged count is text, the validated count is absent, and
 * the members that came with the second layout are missing.
 */
const OLD_REPORT = {
  ...{ schemaVersion: 1, batchId: 'b1', projectId: 'p1', scope: 'chapter', mode: 'deep', state: 'completed', ...TIMES },
  ...{ chapterIds: ['c1'], completedChapterIds: [], diagnostics: [], auditEvents: [], retention: {} },
  summary: { actionableCount: 2, mergedCount: '3' },
  checks: [{ ...CHECK, status: 'complete' }],
}
/**
 * What the second layout has beyond the first. It serves both to lift the old report to that
 * layout and as the defaults expected after normalizing.
 */
const CURRENT = { schemaVersion: 2, actionableFindingIdsByChapter: {}, repairBundles: [], creativeProposals: [] }

/**
 * Has an empty task id throughout, so whether it passes depends on the method and status given.
 */
function check(status: string, method = 'ai') {
  const counts = { validatedCount: 0, mergedCount: '0' }
  return { ...CURRENT, checks: [{ ...CHECK, ...counts, method, status, taskId: '', truncated: false }] }
}

/**
 * Length and intensity vary separately, so each limit is tested on its own. The entries repeat one
 * chapter, and the full ledger still passes: the guard asks for no distinct chapters.
 */
function ledger(length: number, intensity: number) {
  const entry = { chapterId: 'c1', chapterTitle: '一', phase: 'setup', intensity, rewardStrength: 'none', evidence: [] }
  const baseline = { primaryEmotion: '爽', rhythmPattern: '压放', lowPointAllowance: '一集', phaseGoal: '翻身' }
  const emotionRhythm = {
    baseline: { ...baseline, rewardUnits: [], userNotes: '' },
    ledger: Array(length).fill(entry),
    alerts: [],
  }
  return { ...CURRENT, checks: [], emotionRhythm }
}

// The version number selects the rules: the same members pass as version 1 and fail as version 2,
// and the status complete belongs to the older layout. A task id is demanded of an AI check that
// is running, but not of a pending or a deterministic one.
test.each([
  ['the older layout', {}, true],
  ['the older layout marked as the current', { schemaVersion: 2 }, false],
  ['an older check status in the current layout', check('complete', 'deterministic'), false],
  ['a running check without a task', check('running'), false],
  ['a pending check without a task', check('pending'), true],
  ['a local check without a task', check('running', 'deterministic'), true],
  ['a full ledger', ledger(300, 10), true],
  ['too long a ledger', ledger(301, 10), false],
  ['an intensity above 10', ledger(1, 10.5), false],
  ['an unverified event', { auditEvents: [{ id: 'e', reason: 'reasoning-only', unverified: true }] }, true],
  ['a flag as text', { auditEvents: [{ id: 'e', reason: 'reasoning-only', unverified: 'true' }] }, false],
])('a batch report with %s', (_, changes, passes) => {
  expect(isShortDramaReviewBatchReport({ ...OLD_REPORT, ...changes })).toBe(passes)
})

test('an older report gets its defaults and keeps its schema', () => {
  // Typed as unknown so that the guard has to narrow it before the normalizer may take it, as with
  // data read from storage.
  const stored: unknown = OLD_REPORT
  // If the guard refused the report, the expression would be false and the comparison would fail.
  // The version is set back to 1 after the spread of the current members, which carries a 2.
  expect(isShortDramaReviewBatchReport(stored) && normalizeShortDramaReviewBatchReport(stored)).toEqual({
    ...OLD_REPORT,
    ...CURRENT,
    schemaVersion: 1,
    summary: { actionableCount: 2, validatedCount: 0, mergedCount: 3 },
  })
})

// Traced: a enters first as partial, b follows, c is dropped because done is not an accepted
// status, and the second a updates the first in place to complete.
test('a check that a model reports twice keeps its first place and its last status', () => {
  const reported = ['a partial', 'b complete', 'c done', 'a complete'].map((entry) => entry.split(' '))
  expect(normalizeExecutionChecks(reported.map(([id, status]) => ({ id, status })))).toEqual([
    { id: 'a', status: 'complete' },
    { id: 'b', status: 'complete' },
  ])
})
