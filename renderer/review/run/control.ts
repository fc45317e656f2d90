// Starting, continuing and stopping a run. The run itself loads at its first use.
import { trackAi } from '@renderer/ai/tracked'
import type { ChapterReviewConfiguration } from '@shared/review/resume'
import type { ReviewParts } from '../loading'
import { REVIEW_TASK } from '../state'
import type { RunOutcome, RunStart } from './perform'
import { RUN_KEY } from './run'

export function createRunControl(parts: ReviewParts) {
  const { store, state, reports, sessions } = parts

  function track(specialty: string | undefined, work: (start: RunStart) => Promise<RunOutcome>): Promise<RunOutcome> {
    const project = store.currentProject
    if (!project) throw new Error('请先选择需要审阅的分集')
    const label = specialty ? '台词医生' : 'AI 审阅'
    const task = { ...REVIEW_TASK, key: RUN_KEY, label, description: `正在审阅《${project.title}》` }
    return trackAi(task, async (tracked) => {
      state.runningProjectId.value = project.id
      state.progressLabel.value = '正在读取正文…'
      try {
        return await work({ ...parts, ...tracked, project })
      } finally {
        state.runningProjectId.value = ''
        state.progressLabel.value = ''
      }
    })
  }

  /** Resolves with the state in which the run has ended, also after a stop. */
  async function start(configuration: ChapterReviewConfiguration): Promise<RunOutcome> {
    return track(configuration.specialty, async (run) => (await import('./perform')).performNewRun(run, configuration))
  }

  async function resume(): Promise<RunOutcome> {
    const live = reports.resumable()
    if (!live) throw new Error('当前没有可以继续的未完成审阅')
    if (live.key.projectId !== store.selectedProjectId) throw new Error('当前项目已切换，不能继续这个审阅批次')
    return track(live.report.specialty, async (run) => (await import('./perform')).performResumedRun(run, live))
  }

  /** Of the reviews that a run over these episodes would replace. `since` leaves out those that were there before it. */
  async function countOpenCards(chapterIds: readonly string[], since = ''): Promise<number> {
    const projectId = store.selectedProjectId
    const reviews = await Promise.all(
      chapterIds.map((chapterId) => sessions.read({ projectId, chapterId }).catch(() => null)),
    )
    const replaced = reviews.filter((review) => review && review.createdAt > since)
    return replaced.flatMap((review) => review?.findings ?? []).filter(({ status }) => status === 'pending').length
  }

  /** Of reviews that are newer than the run that can be continued. */
  function countCardsReplacedByResume(): Promise<number> {
    const report = reports.resumable()?.report
    if (!report) return Promise.resolve(0)
    const open = report.chapterIds.filter((id) => !report.completedChapterIds.includes(id))
    return countOpenCards(open, report.createdAt)
  }

  return { start, resume, countOpenCards, countCardsReplacedByResume, stop: () => store.cancelAiTask(RUN_KEY) }
}
