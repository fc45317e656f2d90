import { storedMark } from '@shared/chapters/source-mark'
import { expect, test } from 'vitest'
import * as steps from './batch-report'
import { applySpecialtyReviewToBatchReport } from './diagnostics'
import { dismissedIn, withoutDismissed } from './dismissed-problems'
import { deriveEmotionRhythmAlerts } from './emotion-alerts'
import { isShortDramaReviewBatchReport } from './guards'
import { buildShortDramaLightReviewBaseline, filterShortDramaLightReviewBaseline } from './light-baseline'
import type { RangeFinding, RangeReview } from './results'
import { selectChapterReviewBatchForLoad } from './resume'
import { summarizeReviewBatch } from './summary'
import type { CrossChapterRepair, EmotionLedgerEntry, ShortDramaReviewDiagnostic } from './types'

const TEXTS = { e1: '甲：钥匙呢\n△门开了', e2: '△门开了\n乙：在我这' }
const episodes = new Map(
  Object.entries(TEXTS).map(([id, sourceText]) => [
    id,
    { chapterId: id, title: id, summary: '', sourceText, sourceContentHash: storedMark('h') },
  ]),
)
const aReport = () =>
  steps.createChapterReviewBatchReport(
    { batchId: 'b', projectId: 'p', scope: 'full-book', mode: 'deep', chapterIds: ['e1', 'e2'] },
    [],
  )

test('the same card in two episodes is two cards', () => {
  const report = aReport()
  for (const chapterId of ['e1', 'e2'])
    steps.applyEpisodeReviewToBatchReport(report, { chapterId, title: chapterId }, [{ id: 'f', kind: 'replace' }], [])
  expect(summarizeReviewBatch(report).actionableCount).toBe(2)
})

test('a problem is repaired when all of its episodes have a card', () => {
  const report = aReport()
  const repairTargets = ['e1', 'e2'].map((chapterId) => ({ chapterId }))
  const problem = { id: 'd', status: 'open', repairTargets, convertedFindingIds: [] }
  report.diagnostics = [problem as unknown as ShortDramaReviewDiagnostic]
  const crossChapter = { globalFindingId: 'd' } as CrossChapterRepair
  const states = ['e2', 'e1'].map((chapterId) => {
    const card = { id: `card-${chapterId}`, kind: 'replace', crossChapter } as const
    steps.applyEpisodeReviewToBatchReport(report, { chapterId, title: '' }, [card], [])
    return [report.diagnostics[0]?.status, steps.withoutCard(report, report.diagnostics[0]!).length]
  })
  expect(states).toEqual([
    ['open', 1],
    ['converted', 0],
  ])
})

test('a failure stays in sight while other episodes go on, and goes when the last episode is covered', () => {
  const report = aReport()
  const id = 'episode-story'
  const finish = (chapterId: string) =>
    steps.applyEpisodeReviewChannelToBatchReport(report, id, {
      taskId: 't',
      chapterId,
      candidateCount: 2,
      actionableCount: 1,
      truncated: false,
    })
  steps.updateReviewCheckExecution(report, id, { status: 'failed', taskId: 't', error: '被拒绝' })
  steps.updateReviewCheckExecution(report, id, { status: 'recovering', error: '503' })
  finish('e2')
  finish('e2')
  expect(steps.findCheck(report, id)).toMatchObject({ status: 'failed', error: '被拒绝', candidateCount: 2 })
  finish('e1')
  expect(steps.findCheck(report, id)).toMatchObject({ status: 'completed', error: undefined })
})

test('an episode that was deleted meanwhile keeps no run from its end', () => {
  const report = aReport()
  for (const check of steps.executionChecksOf(report)) steps.cover(report, check, ['e1'])
  steps.updateReviewCheckExecution(report, 'episode-story', { status: 'failed', taskId: 't', error: '被拒绝' })
  steps.leaveOut(report, 'e2')
  steps.finalizeChapterReviewBatchReport(report, 'completed')
  expect(report).toMatchObject({ state: 'completed', chapterIds: ['e1'] })
  expect(isShortDramaReviewBatchReport(report)).toBe(true)
  expect(report.checks.filter(({ checkedChapterIds }) => checkedChapterIds.join() !== 'e1')).toEqual([])
})

test.each([
  ['completed', 'partial-failure', 'pending'],
  ['stopped', 'stopped', 'cancelled'],
  ['failed', 'failed', 'failed'],
] as const)('a run that ends %s with checks that never began can be stored', (ending, state, status) => {
  const report = aReport()
  steps.finalizeChapterReviewBatchReport(report, ending)
  expect([report.state, report.checks.at(-1)?.status, isShortDramaReviewBatchReport(report)]).toEqual([
    state,
    status,
    true,
  ])
})

test('the same finding of two specialties is one diagnostic, which later light reviews of its episodes know', () => {
  const report = aReport()
  function apply(specialtyId: 'story-contract' | 'filmability', chapterIds: string[], evidence: string[]): void {
    const finding = {
      id: specialtyId,
      category: 'continuity',
      title: '钥匙',
      explanation: '来路不明',
      chapterIds,
      evidence,
    }
    const globalReview = { findings: [finding as RangeFinding] } as RangeReview
    applySpecialtyReviewToBatchReport(report, { specialtyId, taskId: 't', episodes }, { globalReview, auditEvents: [] })
  }
  apply('story-contract', ['e2', 'e1'], ['钥匙', '△门开了'])
  apply('filmability', ['e1', 'e2'], ['钥匙', '凭空的话'])
  expect(report.diagnostics).toMatchObject([{ requiresCreativeDecision: true, statusUpdatedAt: report.createdAt }])
  const evidence = report.diagnostics[0]?.evidence.map(
    (one) => `${one.chapterId} ${one.anchorStatus} ${one.prefixText}`,
  )
  expect(evidence).toEqual(['e1 resolved 甲：', 'e2 ambiguous ', 'e2 missing '])

  const knownTo = (id: string) => filterShortDramaLightReviewBaseline(buildShortDramaLightReviewBaseline(report)!, id)
  expect(['e1', 'e3'].map((id) => knownTo(id).pendingDiagnostics.length)).toEqual([1, 0])
  report.completedChapterIds = ['e1', 'e2']
  expect(['e1', 'e3'].map((id) => knownTo(id).coveredChapterIds)).toEqual([['e1'], []])

  const crossChapter = { globalFindingId: 'story-contract' } as CrossChapterRepair
  steps.applyEpisodeReviewToBatchReport(
    report,
    { chapterId: 'e2', title: '' },
    [{ id: 'card', kind: 'replace', crossChapter }],
    [],
  )
  expect(report.diagnostics).toMatchObject([{ status: 'converted', convertedFindingIds: ['card'] }])
  report.diagnostics[0]!.status = 'dismissed'
  expect(knownTo('e1').pendingDiagnostics).toEqual([])
})

test('of a scene that comes again, each quotation leads to its own episode', () => {
  const report = aReport()
  const evidence = ['△门开了', '△门开了']
  const finding = {
    id: 'f',
    category: 'continuity',
    title: '门又开了',
    explanation: '',
    chapterIds: ['e1', 'e2'],
    evidence,
  }
  applySpecialtyReviewToBatchReport(
    report,
    { specialtyId: 'story-contract', taskId: 't', episodes },
    { globalReview: { findings: [finding as RangeFinding] } as RangeReview, auditEvents: [] },
  )
  expect(report.diagnostics[0]?.evidence).toMatchObject([
    { chapterId: 'e1', anchorStatus: 'resolved' },
    { chapterId: 'e2', anchorStatus: 'resolved' },
  ])
})

test('what the author has judged to be no problem is found as such by later deep reviews', () => {
  const finding = (title: string, evidence: string[]) =>
    ({
      id: title,
      category: 'continuity',
      title,
      explanation: title,
      chapterIds: ['e1', 'e2'],
      evidence,
    }) as RangeFinding
  function review(dismissedBefore: ShortDramaReviewDiagnostic[], ...findings: RangeFinding[]) {
    const report = { ...aReport(), dismissedBefore }
    const globalReview = { findings } as RangeReview
    const applied = { specialtyId: 'story-contract', taskId: 't', episodes } as const
    applySpecialtyReviewToBatchReport(report, applied, { globalReview, auditEvents: [] })
    const left = withoutDismissed(report, globalReview).findings.map(({ title }) => title)
    return { report, left }
  }
  const { report: first } = review([], finding('钥匙来路不明', ['甲：钥匙呢', '乙：在我这']))
  first.diagnostics[0]!.status = 'dismissed'
  const door = finding('门自己开了', ['△门开了'])
  const lock = finding('没有钥匙的门开了', ['甲：钥匙呢', '△门开了'])
  const second = review(dismissedIn(first), finding('钥匙的去向没有交代', ['甲：钥匙呢？']), door, lock)
  expect(second.report.diagnostics.map(({ status }) => status)).toEqual(['dismissed', 'open', 'open'])
  expect(second.left).toEqual([door.title, lock.title])
  // The two share all their lines, and the author has judged only one of them.
  const motive = finding('他为什么开门', door.evidence)
  const both = review([], door, motive).report
  both.diagnostics[0]!.status = 'dismissed'
  expect(review(dismissedIn(both), door, motive).left).toEqual([motive.title])
  // A review that has not found it again forgets nothing, and a problem that the author has reopened counts.
  expect(dismissedIn(review(dismissedIn(first)).report)).toHaveLength(1)
  second.report.diagnostics[0]!.status = 'open'
  expect(dismissedIn(second.report)).toEqual([])
})

test('a review of more episodes than a ledger holds is stored', () => {
  const report = aReport()
  const entry = { chapterTitle: '集', phase: 'setup', intensity: 5, rewardStrength: 'none', evidence: [] }
  const emotionRhythmLedger = Array.from({ length: 305 }, (_, at) => ({ ...entry, chapterId: `e${at}` }) as never)
  const globalReview = { findings: [], emotionRhythmLedger } as unknown as RangeReview
  const applied = { specialtyId: 'pattern-emotion-hook', taskId: 't', episodes } as const
  applySpecialtyReviewToBatchReport(report, applied, { globalReview, auditEvents: [] })
  expect(isShortDramaReviewBatchReport(report)).toBe(true)
})

test.each([
  [[2, 9], 'none', []],
  [[2, 9, 4], 'none', ['连续无明确情绪回报']],
  [[5, 6, 5], 'small', ['近似平台', '情绪模板']],
])('emotion alerts for intensities %j with reward %s', (intensities, rewardStrength, expected) => {
  const entry = { chapterTitle: '集', phase: 'setup', rewardKind: '线索', payoffBeat: '', rewardStrength }
  const ledger = intensities.map((intensity) => ({ ...entry, intensity }) as EmotionLedgerEntry)
  expect(deriveEmotionRhythmAlerts(ledger)).toEqual(expected.map((text) => expect.stringContaining(text)))
})

test.each([
  ['e1', 'own', 'stopped', 'latest'],
  ['e1', 'own', 'completed', 'own'],
  ['e1', undefined, 'completed', 'latest'],
  ['e2', undefined, 'stopped', undefined],
] as const)('%s, reviewed by %s, with a %s latest run shows %s', (chapterId, own, state, shown) => {
  expect(selectChapterReviewBatchForLoad(chapterId, own, { batchId: 'latest', state, chapterIds: ['e1'] })).toBe(shown)
})
