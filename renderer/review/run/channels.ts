// The review of one episode: story, language and filmability, each given the result of the one before.
import { applyEpisodeReviewChannelToBatchReport, applyEpisodeReviewToBatchReport } from '@shared/review/batch-report'
import { EPISODE_CHECK_IDS } from '@shared/review/checks'
import { lastingIgnored, withoutIgnored } from '@shared/review/ignored-cards'
import { isWaiting } from '@shared/review/quotations'
import type { ShortDramaReviewResult } from '@shared/review/results'
import { isLastingRepair, startSession } from '@shared/review/sessions'
import type { ChapterReviewSession, ShortDramaReviewFinding } from '@shared/review/types'
import { MAX_SHORT_DRAMA_REVIEW_FINDINGS } from '@shared/review/vocabulary'
import { uniqueBy } from '@shared/values'
import { buildContext, type Groundwork } from './context'
import { type Lane, originOf } from './lane'
import { askForCheck, once, type Run, saveWhenPossible, taskIdOf } from './run'

/** A language card that the local rules have led to is marked "deterministic". */
const CHANNELS = {
  story: { phase: '剧情', origins: ['story-ai'] },
  language: { phase: '语言', origins: ['language-ai', 'deterministic'] },
  filmability: { phase: '可拍性', origins: ['filmability-ai'] },
}
type Channel = keyof typeof CHANNELS

export async function reviewEpisode(run: Run, groundwork: Groundwork, lane: Lane): Promise<void> {
  const { episode } = lane
  const { chapterId, sourceContentHash } = episode
  const context = buildContext(run, groundwork, episode)
  const reviewed = { projectId: run.project.id, chapterId, sourceContentHash }

  async function pass(channel: Channel, storyReview?: ShortDramaReviewResult): Promise<ShortDramaReviewResult> {
    const { phase, origins } = CHANNELS[channel]
    const job = lane.begin(EPISODE_CHECK_IDS[channel], channel, phase)
    async function ask(): Promise<ShortDramaReviewResult> {
      const request = { task: `short-drama-review-${channel}` as const, context: { ...context, storyReview } }
      const { truncated, review, ...rest } = (await askForCheck(run, job, request)).result
      return { ...rest, review: { ...review, truncated: review.truncated || truncated === true } }
    }
    const isLast = channel === 'filmability'
    const found = await (isLast ? ask() : once(run, { stage: `episode:${channel}`, chapterId, sourceContentHash }, ask))
    const held = await run.sessions.read(reviewed).catch(() => null)
    const result = withoutIgnored(episode.sourceText, found, held?.findings ?? [])
    // The last channel's result is the review itself.
    if (isLast) await keep(result)

    const { review, auditEvents } = result
    const actionableCount = review.findings.filter(({ origin = '' }) => origins.includes(origin)).length
    const candidateCount = actionableCount + auditEvents.filter((event) => event.channel === channel).length
    const outcome = {
      taskId: taskIdOf(run, job),
      chapterId,
      actionableCount,
      candidateCount,
      truncated: review.truncated,
    }
    await run.live.change((report) => {
      applyEpisodeReviewChannelToBatchReport(report, job.checkId, outcome)
      if (isLast) applyEpisodeReviewToBatchReport(report, episode, review.findings, auditEvents)
    })
    return result
  }

  /** Repairs across episodes: ordered for this run's diagnostics meanwhile, or earlier and not yet decided on. */
  function repairCardsOf(held: ChapterReviewSession | null) {
    const bundles = run.live.report.repairBundles
    const isOpen = (card: ShortDramaReviewFinding) =>
      isWaiting(episode.sourceText, card) && episode.sourceText.includes(card.sourceText)
    const isKept = (card: ShortDramaReviewFinding) =>
      isLastingRepair(card, !!groundwork.globalReview) &&
      (isOpen(card) || bundles.some(({ id }) => id === card.repairBundleId))
    return held?.findings.filter(isKept) ?? []
  }

  async function keep({ review }: ShortDramaReviewResult): Promise<void> {
    const save = () =>
      run.sessions.change(reviewed, (held) => {
        const ignored = lastingIgnored(episode.sourceText, held?.findings ?? [])
        const cards = uniqueBy([...repairCardsOf(held), ...review.findings, ...ignored], ({ id }) => id)
        const findings = cards.slice(0, MAX_SHORT_DRAMA_REVIEW_FINDINGS)
        return { ...startSession(reviewed, { ...review, findings }), ...originOf(run) }
      })
    await saveWhenPossible(run, save)
  }

  const story = run.configuration.mode === 'deep' ? await pass('story') : undefined
  await pass('filmability', await pass('language', story))
}
