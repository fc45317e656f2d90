// The two requests that lead from a diagnostic to cards. A run's stop does not reach them; the top strip's does.
import type { AiRequest } from '@renderer/ai/client'
import { trackAi } from '@renderer/ai/tracked'
import type { AppStore } from '@renderer/store'
import { findEpisode, freezeEpisodes, readEpisode, toScopeChapter } from '@renderer/store/chapters/episode-text'
import type { TypedTaskKind } from '@shared/ai/tasks/table'
import { createChangesReader } from '@shared/opening/author-changes'
import { PEOPLE_AND_RULES, type ShortDramaReviewContextSnapshot } from '@shared/review/basis'
import { union } from '@shared/review/batch-report'
import { gatherReviewBasis, prepareShortDramaReviewContextSnapshot } from '@shared/review/project-basis'
import { anchorsFor, quotedPassage } from '@shared/review/quotations'
import { fitRangeAround } from '@shared/review/range-chunks'
import type { CreativeProposalContent } from '@shared/review/results'
import { startSession, withAddedCards } from '@shared/review/sessions'
import type {
  ChapterReviewSession,
  ReviewRepairBundle,
  ShortDramaReviewBatchReport,
  ShortDramaReviewDiagnostic,
  ShortDramaReviewFinding,
} from '@shared/review/types'
import { MAX_SHORT_DRAMA_REVIEW_FINDINGS } from '@shared/review/vocabulary'
import { pickFields, uniqueId } from '@shared/values'
import type { ReviewParts } from '../loading'
import { REVIEW_SKILL_IDS, requestWithRetry } from '../requests'
import { readReviewLine } from '../review-line'
import { CHAPTER_REVIEW_TASK_PREFIX, REVIEW_TASK } from '../state'
import { withPresentEpisodes } from './overview'

interface Repair {
  projectId: string
  diagnostic: ShortDramaReviewDiagnostic
  bundle: ReviewRepairBundle
  proposal?: CreativeProposalContent
}

/**
 * The basis that the review was made on, else the project as it is now. People and rules are the project's own, unless the
 * author has written in them for that review.
 */
export function contextFor(
  store: AppStore,
  projectId: string,
  review: ChapterReviewSession | null,
  lastChapterId?: string,
) {
  const project = store.projects.find(({ id }) => id === projectId)
  const workspace = store.projectWorkspaces[projectId]
  if (!project || !workspace) throw new Error('作品已经不存在')
  const changesIn = createChangesReader(workspace, project, lastChapterId)
  const present = gatherReviewBasis(project, workspace, store.getProjectConstraints(projectId), changesIn)
  const { reviewContextSnapshot: held, reviewContextSummary } = review ?? {}
  const basis: ShortDramaReviewContextSnapshot = held
    ? { ...held, ...(held.isEdited === false && pickFields([present], ...PEOPLE_AND_RULES)[0]) }
    : { ...present, ...reviewContextSummary }
  return {
    projectId,
    projectKind: project.projectKind,
    projectGenre: project.genre,
    reviewReasoningEffort: 'high' as const,
    reviewContextSnapshot: prepareShortDramaReviewContextSnapshot(basis),
    forcedSkillIds: REVIEW_SKILL_IDS,
  }
}

async function askAside<Kind extends TypedTaskKind>(
  { state }: ReviewParts,
  { name, job, ...task }: { projectId: string; name: string; label: string; description: string; job: string },
  request: AiRequest<Kind>,
) {
  const key = `${CHAPTER_REVIEW_TASK_PREFIX}${task.projectId}:${name}:${Date.now()}`
  const attempt = { ...request, clientKey: key, failureText: 'AI 审阅辅助任务失败' }
  const answer = await trackAi({ ...REVIEW_TASK, ...task, key }, (tracked) =>
    requestWithRetry(state, attempt, { ...tracked, label: job }),
  )
  return answer.result
}

const episodesOf = ({ chapterIds, evidence, repairTargets }: ShortDramaReviewDiagnostic) =>
  union(
    chapterIds,
    [...repairTargets, ...evidence].map(({ chapterId }) => chapterId),
  )

const presentIn = ({ store }: ReviewParts, projectId: string, diagnostic: ShortDramaReviewDiagnostic) =>
  withPresentEpisodes(diagnostic, (chapterId) => findEpisode(store, { projectId, chapterId })?.title)

export async function requestProposal(
  parts: ReviewParts,
  { projectId, chapterIds }: ShortDramaReviewBatchReport,
  diagnostic: ShortDramaReviewDiagnostic,
  userInstruction: string,
): Promise<CreativeProposalContent> {
  const shared = contextFor(parts.store, projectId, parts.state.session.value, chapterIds.at(-1))
  const range = (await freezeEpisodes(parts.store, projectId, chapterIds)).map(toScopeChapter)
  if (range.length === 0) throw new Error('关联分集正文不可用')
  const line = await readReviewLine(parts.store.appSettings.model)
  const scopeChapters = fitRangeAround(episodesOf(diagnostic), line, range, shared.reviewContextSnapshot)
  const { proposal, truncated } = await askAside(
    parts,
    {
      projectId,
      name: `proposal:${diagnostic.id}`,
      label: '规划跨集创意补设',
      description: `正在为“${diagnostic.title}”生成待批准方案`,
      job: '规划创意补设方案',
    },
    {
      task: 'short-drama-review-creative-proposal',
      context: {
        ...shared,
        diagnostic: presentIn(parts, projectId, diagnostic),
        scopeChapters,
        userInstruction,
      },
    },
  )
  if (truncated || !proposal.objective || !proposal.rationale) throw new Error('AI 没有返回可用的创意补设方案')
  return proposal
}

/** An episode may write its own facts, and must leave those of the others to them. */
function shareOf(proposal: CreativeProposalContent, chapterId: string) {
  const { newFacts, changedExistingFacts, plannedEdits } = proposal
  // A fact that names no episode is everybody's.
  const isOwn = ({ affectedChapterIds: ids }: { affectedChapterIds: string[] }) =>
    !ids.length || ids.includes(chapterId)
  return {
    approvedProposal: proposal,
    currentPlannedEdit: plannedEdits.find((edit) => edit.chapterId === chapterId) ?? null,
    siblingChapterPlans: plannedEdits.filter((edit) => edit.chapterId !== chapterId),
    factsAuthorizedForCurrentChapter: newFacts.filter(isOwn),
    changedFactsAuthorizedForCurrentChapter: changedExistingFacts.filter(isOwn),
    factsForbiddenInCurrentChapter: [...newFacts, ...changedExistingFacts].filter((fact) => !isOwn(fact)),
  }
}

/** Answers the ids of the bundle's cards in this episode, and asks for them only when it has none. */
export async function convertDiagnosticTarget(
  parts: ReviewParts,
  repair: Repair,
  chapterId: string,
): Promise<string[]> {
  const { store, sessions } = parts
  const { projectId, diagnostic, bundle, proposal } = repair
  const key = { projectId, chapterId }
  // One that was deleted since the review can carry no card, and must not hold up the others.
  if (!findEpisode(store, key)) return []
  const idsIn = (review: ChapterReviewSession | null) =>
    review?.findings.filter(({ repairBundleId }) => repairBundleId === bundle.id).map(({ id }) => id) ?? []
  const stored = await sessions.read(key)
  if (idsIn(stored).length) return idsIn(stored)

  const { title, sourceText: draftText, sourceContentHash } = await readEpisode(store, key)
  if (!draftText) throw new Error(`“${title}”还没有正文，不能生成修改卡`)
  const { review } = await askAside(
    parts,
    {
      projectId,
      name: `conversion:${diagnostic.id}`,
      label: '生成跨集修复子卡',
      description: `正在为“${title}”生成修改卡`,
      job: `${title}·跨集修复`,
    },
    {
      task: 'short-drama-review-diagnostic-conversion',
      context: {
        ...contextFor(store, projectId, stored, chapterId),
        ...(proposal && shareOf(proposal, chapterId)),
        chapterId,
        diagnostic: presentIn(parts, projectId, diagnostic),
        chapterTitle: title,
        draftText,
        authorizedFacts: '',
      },
    },
  )
  const cards = review.findings.flatMap((card): ShortDramaReviewFinding[] => {
    const passage = quotedPassage(draftText, card)
    if (card.kind !== 'replace' || !passage) return []
    const ids = { id: uniqueId('review-repair'), repairBundleId: bundle.id, originDiagnosticId: diagnostic.id }
    const { locationHint } = anchorsFor(draftText, passage.from, card.sourceText)
    return [{ ...card, ...ids, locationHint, status: 'pending', staleReason: undefined, origin: 'story-ai' }]
  })
  if (cards.length === 0) return []
  await sessions.change(key, (held) => {
    const base = held ?? startSession({ ...key, sourceContentHash }, {})
    return withAddedCards(base, cards.slice(0, MAX_SHORT_DRAMA_REVIEW_FINDINGS - base.findings.length))
  })
  return idsIn(await sessions.read(key))
}
