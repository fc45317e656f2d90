// A run from the freezing of its texts to its last save.
import { chaptersOf, freezeEpisodes } from '@renderer/store/chapters/episode-text'
import { neighboursOf } from '@shared/chapters/conflict-copy'
import {
  createChapterReviewBatchReport,
  executionChecksOf,
  finalizeChapterReviewBatchReport,
  isUnderWay,
  updateReviewCheckExecution,
} from '@shared/review/batch-report'
import { createLanesFor } from '@shared/review/concurrency'
import { dismissedIn } from '@shared/review/dismissed-problems'
import { buildShortDramaLightReviewBaseline } from '@shared/review/light-baseline'
import { prepareShortDramaReviewContextSnapshot } from '@shared/review/project-basis'
import {
  type ChapterReviewConfiguration,
  type ReviewBatchSnapshot,
  reopenForResume,
  snapshotAmong,
} from '@shared/review/resume'
import type { ShortDramaReviewBatchReport } from '@shared/review/types'
import { resolveDeterministicReport } from '@shared/short-drama/episode-report'
import { resolveGenreQualityProfile } from '@shared/short-drama/genre-recognition'
import type { LiveReport } from '../live-report'
import type { ReviewParts } from '../loading'
import { withPresentEpisodes } from '../report/overview'
import { listCheckpoints, readLatestDeepReport } from '../stored'
import { reviewEpisode } from './channels'
import type { Groundwork } from './context'
import { diagnoseDialogue } from './dialogue-doctor'
import { runEpisodes } from './episodes'
import { reviewRange } from './range'
import { once, type Run } from './run'

export type RunStart = ReviewParts & Pick<Run, 'signal' | 'order' | 'clientTaskId' | 'project'>
export type RunOutcome = ShortDramaReviewBatchReport['state']

async function layGroundwork(run: Run): Promise<Groundwork> {
  const { store, project, book, episodes, configuration } = run
  const before = [...episodes.keys()].flatMap((id) => neighboursOf(book, id).previous?.id ?? [])
  const frozen = await freezeEpisodes(
    store,
    project.id,
    before.filter((id) => !episodes.has(id)),
  )
  const predecessors = new Map(frozen.map((episode) => [episode.chapterId, episode]))
  if (configuration.mode === 'deep') {
    return { predecessors, globalReview: configuration.scope === 'chapter' ? undefined : await reviewRange(run) }
  }
  const deepReport = await readLatestDeepReport(project.id).catch(() => null)
  const titleOf = (chapterId: string) => book.find(({ id }) => id === chapterId)?.title
  const diagnostics = deepReport?.diagnostics.map((one) => withPresentEpisodes(one, titleOf)) ?? []
  return {
    predecessors,
    lightBaseline: buildShortDramaLightReviewBaseline(deepReport && { ...deepReport, diagnostics }),
  }
}

async function runPasses(run: Run): Promise<void> {
  if (run.configuration.specialty) return runEpisodes(run, (lane) => diagnoseDialogue(run, lane))
  const groundwork = await layGroundwork(run)
  await runEpisodes(run, (lane) => reviewEpisode(run, groundwork, lane))
}

function conclude(report: ShortDramaReviewBatchReport, wasStopped: boolean): void {
  const stranded = wasStopped ? [] : executionChecksOf(report).filter(isUnderWay)
  for (const { id } of stranded) {
    updateReviewCheckExecution(report, id, { status: 'failed', error: '部分分集的前序检查未完成，本项没有覆盖它们。' })
  }
  finalizeChapterReviewBatchReport(report, wasStopped ? 'stopped' : 'completed')
}

function perform(
  start: RunStart,
  live: LiveReport,
  snapshot: ReviewBatchSnapshot,
  checkpoints: Run['checkpoints'],
): Promise<RunOutcome> {
  const { store, reports, project, signal, clientTaskId } = start
  const { configuration, chapters } = snapshot
  const { model } = store.appSettings
  const run: Run = {
    ...start,
    model,
    book: chaptersOf(store, project.id),
    configuration,
    basis: prepareShortDramaReviewContextSnapshot(configuration.contextSnapshot),
    episodes: new Map(chapters.map((episode) => [episode.chapterId, episode])),
    live,
    checkpoints,
    lanes: createLanesFor(model, chapters.length),
  }
  return reports.workOn(live, async () => {
    try {
      if (store.selectedProjectId === project.id) reports.show(live)
      await live.change((report) => reopenForResume(report, clientTaskId))
      await once(run, { stage: 'batch:snapshot' }, async () => snapshot)
      await runPasses(run)
      await live.change((report) => conclude(report, signal.aborted))
      return live.report.state
    } catch (error) {
      await live.change((report) => finalizeChapterReviewBatchReport(report, 'failed')).catch(() => undefined)
      throw error
    } finally {
      await reports.offerResume(store.selectedProjectId)
    }
  })
}

export async function performNewRun(start: RunStart, configuration: ChapterReviewConfiguration): Promise<RunOutcome> {
  const { store, reports, project, signal } = start
  const chapters = await freezeEpisodes(store, project.id, configuration.chapterIds)
  if (signal.aborted) return 'stopped'
  if (chapters.length === 0) throw new Error('所选分集还没有正文，无法审阅')
  // A review belongs to its episode's row, which a new episode may not have yet.
  if (store.hasUnsavedWork) await store.persistWorkspace()

  const { scope, mode, specialty, contextSnapshot } = configuration
  const { projectOverview, workflowDocuments } = contextSnapshot
  const profile = resolveGenreQualityProfile({ genre: projectOverview.genre || project.genre, workflowDocuments })
  const targets = new Map(chaptersOf(store, project.id).map(({ id, wordTarget }) => [id, wordTarget]))
  const localReports = chapters.map(({ chapterId, sourceText }) =>
    resolveDeterministicReport({ targetWordCount: targets.get(chapterId) }, sourceText, profile),
  )
  const chapterIds = chapters.map(({ chapterId }) => chapterId)
  const identity = { batchId: crypto.randomUUID(), projectId: project.id, scope, mode, specialty, chapterIds }
  const before = mode === 'deep' ? await readLatestDeepReport(project.id).catch(() => null) : null
  const report = createChapterReviewBatchReport(identity, localReports)
  const live = reports.adopt({ ...report, ...(before && { dismissedBefore: dismissedIn(before) }) })
  return perform(start, live, { schemaVersion: 1, configuration, chapters }, [])
}

export async function performResumedRun(start: RunStart, live: LiveReport): Promise<RunOutcome> {
  const checkpoints = await start.reports.workOn(live, () => listCheckpoints(live.key))
  const snapshot = snapshotAmong(checkpoints)
  if (!snapshot) {
    throw new Error('这个批次没有完整的正文快照，无法安全续跑；已完成结果仍保留，请重新配置审阅补齐其余部分')
  }
  return perform(start, live, snapshot, checkpoints)
}
