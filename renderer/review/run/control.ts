// Starting, continuing and stopping a run. The run itself loads at its first use.

import { runSeries } from '@renderer/ai/series'
import { findEpisode, freezeEpisodes } from '@renderer/store/chapters/episode-text'
import { isOfText } from '@shared/chapters/source-mark'
import { isWaiting, wasAccepted } from '@shared/review/quotations'
import { type ChapterReviewConfiguration, snapshotAmong } from '@shared/review/resume'
import { isLastingRepair } from '@shared/review/sessions'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { uniqueId } from '@shared/values'
import type { ReviewParts } from '../loading'
import { REVIEW_TASK } from '../state'
import { listCheckpoints } from '../stored'
import type { RunOutcome, RunStart } from './perform'
import { RUN_KEY } from './run'

export function createRunControl(parts: ReviewParts) {
  const { store, state, reports, sessions } = parts

  function track(specialty: string | undefined, work: (start: RunStart) => Promise<RunOutcome>): Promise<RunOutcome> {
    const project = store.currentProject
    if (!project) throw new Error('请先选择需要审阅的分集')
    const label = specialty ? '台词医生' : 'AI 审阅'
    const task = { ...REVIEW_TASK, key: RUN_KEY, label, description: `正在审阅《${project.title}》` }
    return runSeries(task, async ({ signal, order }) => {
      state.runningProjectId.value = project.id
      state.progressLabel.value = '正在读取正文…'
      try {
        return await work({ ...parts, signal, order, clientTaskId: uniqueId('task'), project })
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

  /** The cards of each episode that wait for the author. `since` leaves out reviews that were there before it. */
  function openCardsOf(chapterIds: readonly string[], since = '') {
    const projectId = store.selectedProjectId
    return Promise.all(
      chapterIds.map(async (chapterId) => {
        const chapter = findEpisode(store, { projectId, chapterId })
        const review = chapter && (await sessions.read({ projectId, chapterId }).catch(() => null))
        const cards = review && review.createdAt > since ? review.findings : []
        const body = chapter && cards.some(wasAccepted) && (await store.peekChapterBody(chapter, projectId))
        const text = getPlainTextFromEditorContent(body)
        return [chapterId, cards.filter((card) => isWaiting(text, card))] as const
      }),
    )
  }

  /** Those that a run over these episodes would replace. Repairs across episodes stay. */
  async function countOpenCards(chapterIds: readonly string[], readsRange: boolean, since?: string): Promise<number> {
    const cards = (await openCardsOf(chapterIds, since)).flatMap(([, open]) => open)
    return cards.filter((card) => !isLastingRepair(card, readsRange)).length
  }

  /**
   * What the author should know before the run is continued: the open cards of newer reviews that it would replace, and
   * the titles of the episodes whose text is no longer the one that it reads.
   */
  async function weighResume(): Promise<{ replacedCards: number; rewritten: string[] }> {
    const live = reports.resumable()
    if (!live) return { replacedCards: 0, rewritten: [] }
    const { chapterIds, completedChapterIds, createdAt, mode, scope } = live.report
    const open = chapterIds.filter((id) => !completedChapterIds.includes(id))
    const { projectId } = live.key
    const frozen = snapshotAmong(await listCheckpoints(live.key).catch(() => []))?.chapters ?? []
    // Texts that cannot be read now do not stand in the way of a run that has its own.
    const present = await freezeEpisodes(store, projectId, open).catch(() => frozen)
    const texts = new Map(present.map(({ chapterId, sourceText }) => [chapterId, sourceText]))
    const rewritten = frozen
      .filter(({ chapterId, sourceContentHash }) => !isOfText(sourceContentHash, texts.get(chapterId) ?? ''))
      .filter(({ chapterId }) => open.includes(chapterId) && findEpisode(store, { projectId, chapterId }))
    return {
      replacedCards: await countOpenCards(open, mode === 'deep' && scope !== 'chapter', createdAt),
      rewritten: rewritten.map(({ title }) => title),
    }
  }

  return { start, resume, openCardsOf, countOpenCards, weighResume, stop: () => store.cancelAiTask(RUN_KEY) }
}
