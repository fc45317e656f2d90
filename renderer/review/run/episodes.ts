// The episodes of a run, in parallel lanes. One that fails does not hold up the others.

import { chaptersOf, EPISODE_GONE, findEpisode } from '@renderer/store/chapters/episode-text'
import { applyEpisodeReviewToBatchReport, cover, executionChecksOf, leaveOut } from '@shared/review/batch-report'
import { runAdaptiveChapterReviewWorkerPool } from '@shared/review/concurrency'
import type { FrozenEpisode } from '@shared/review/resume'
import { listed } from '@shared/text/listed'
import { deleteEpisodeCheckpoints } from '../stored'
import type { Lane } from './lane'
import { type CheckJob, failCheck, RUN_KEY, type Run } from './run'

const episodeChecksOf = ({ live }: Run) =>
  executionChecksOf(live.report).filter(({ method, group }) => method === 'ai' && group !== 'range')

function describeProgress({ configuration, episodes, lanes, live }: Run, active: readonly string[]): string {
  const list = listed(active, '集', 3)
  if (episodes.size === 1) {
    const doing = configuration.specialty ? '台词医生正在审阅' : '正在生成本集修改建议'
    return `${doing}：${list || [...episodes.values()][0]?.title}`
  }
  const who = configuration.specialty ? '台词医生' : '渐进并行目标'
  const done = `已完成 ${live.report.completedChapterIds.length}/${episodes.size} 集`
  return `${who} ${lanes.current}/${lanes.max} 路：${done}${list && `，正在处理 ${list}`}`
}

/** The studio may have been closed between saving an episode's review and saying so in the report. */
async function takeOverSavedReview(run: Run, episode: FrozenEpisode): Promise<boolean> {
  const { chapterId } = episode
  const saved = await run.sessions.read({ projectId: run.project.id, chapterId }).catch(() => null)
  if (saved?.reviewBatchId !== run.live.key.batchId) return false
  const cards = saved.findings.filter(({ status }) => status !== 'ignored')
  await run.live.change((report) => {
    for (const check of episodeChecksOf(run)) cover(report, check, [chapterId])
    applyEpisodeReviewToBatchReport(report, episode, cards, [])
  })
  return true
}

export async function runEpisodes(run: Run, work: (lane: Lane) => Promise<void>): Promise<void> {
  const { store, state, live, lanes, episodes, signal } = run
  const active = new Map<string, string>()

  function showProgress(): void {
    state.progressLabel.value = describeProgress(run, [...active.values()])
    store.updateAiTaskProgress(RUN_KEY, { completed: live.report.completedChapterIds.length, total: episodes.size })
  }

  function onPressure(): void {
    lanes.recordPressure()
    showProgress()
  }

  async function runLane(episode: FrozenEpisode): Promise<boolean> {
    const { chapterId, title } = episode
    const firstOpen = episodeChecksOf(run).find(({ missingChapterIds }) => missingChapterIds.includes(chapterId))
    let job: CheckJob = { checkId: firstOpen?.id ?? '', label: title, channel: 'renderer', episode }
    const begin: Lane['begin'] = (checkId, channel, phase) => {
      job = { checkId, label: `${title}·${phase}`, channel, episode, onPressure }
      active.set(chapterId, job.label)
      showProgress()
      return job
    }
    try {
      if (!findEpisode(store, { projectId: run.project.id, chapterId })) {
        // Of a book that is not there at all nothing can be told.
        if (chaptersOf(store, run.project.id).length === 0) throw new Error(EPISODE_GONE)
        await live.change((report) => leaveOut(report, chapterId))
        return false
      }
      const wasSaved = run.checkpoints.length > 0 && (await takeOverSavedReview(run, episode))
      // Each request of an episode waits for its line by itself.
      if (!wasSaved) await run.order(() => work({ episode, begin }), 0)
      await deleteEpisodeCheckpoints(live.key, chapterId)
      return !wasSaved
    } catch (error) {
      // Checkpoints that could not be cleared away take nothing from a finished episode.
      if (!live.report.completedChapterIds.includes(chapterId)) await failCheck(run, job, error)
      return false
    } finally {
      active.delete(chapterId)
      showProgress()
    }
  }

  const finished = new Set(live.report.completedChapterIds)
  const open = [...episodes.values()].filter(({ chapterId }) => !finished.has(chapterId))
  await runAdaptiveChapterReviewWorkerPool(open, lanes, runLane, () => signal.aborted, showProgress)
}
