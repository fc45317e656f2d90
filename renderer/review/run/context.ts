// What the three channels are told about one episode.
import { formInPlan } from '@renderer/ai/context/place'
import { plotOfEpisode } from '@renderer/store/chapters/episode-text'
import { isGpt56SolModel } from '@shared/ai/model-families'
import type { EpisodeReviewContext } from '@shared/ai/tasks/review'
import { neighboursOf } from '@shared/chapters/conflict-copy'
import type { ShortDramaLightReviewBaseline } from '@shared/review/basis'
import { buildShortDramaDialogueLocalEvidence } from '@shared/review/dialogue-evidence'
import { filterShortDramaLightReviewBaseline } from '@shared/review/light-baseline'
import type { RangeReview } from '@shared/review/results'
import type { FrozenEpisode } from '@shared/review/resume'
import { isTitlePage } from '@shared/storyboard/episode-context'
import { pickFields } from '@shared/values'
import { type Run, sharedContextOf } from './run'

const HANDOFF_LENGTH = 800

/** What is known before the episodes begin. */
export interface Groundwork {
  globalReview?: RangeReview
  lightBaseline?: ShortDramaLightReviewBaseline
  /** Episodes outside the scope that one inside it follows. */
  predecessors: ReadonlyMap<string, FrozenEpisode>
}

export function materialOf({ basis }: Run) {
  return {
    workflowDocuments: pickFields(basis.workflowDocuments, 'key', 'title', 'content'),
    projectConstraints: pickFields(basis.projectConstraints, 'title', 'content'),
    characters: pickFields(basis.characters, 'id', 'name', 'role', 'description', 'voiceProfile'),
  }
}

function handoffOf({ chapterId, title, summary, sourceText }: FrozenEpisode) {
  return { chapterId, title, summary, endingText: sourceText.slice(-HANDOFF_LENGTH) }
}

export function buildContext(run: Run, groundwork: Groundwork, episode: FrozenEpisode): EpisodeReviewContext {
  const { store, project, basis, book, episodes } = run
  const { globalReview, lightBaseline, predecessors } = groundwork
  const { chapterId, sourceText } = episode
  const index = book.findIndex(({ id }) => id === chapterId)
  const { previous: { id: previousId = '' } = {}, next } = neighboursOf(book, chapterId)
  const previous = episodes.get(previousId) ?? predecessors.get(previousId)
  const carriesRepair = globalReview?.findings.some(({ causalRepair }) =>
    causalRepair?.repairTargets.some((target) => target.chapterId === chapterId),
  )
  return {
    ...sharedContextOf(run),
    ...materialOf(run),
    dramaMode: basis.projectOverview.dramaMode,
    targetPlatform: basis.projectOverview.targetPlatform,
    chapterId,
    workForm: formInPlan(project, store.getProjectWorkspace(project.id), chapterId),
    chapterTitle: episode.title,
    chapterSummary: episode.summary,
    chapterIndex: index + 1,
    targetWordCount: book[index]?.wordTarget,
    draftText: sourceText,
    chapterContent: sourceText,
    dialogueLocalEvidence: buildShortDramaDialogueLocalEvidence(sourceText),
    characterRelationships: basis.relationships,
    reviewReasoningEffort: carriesRepair && !isGpt56SolModel(run.model) ? 'max' : 'high',
    globalReview,
    lightReviewBaselineStatus: lightBaseline ? 'available' : 'missing',
    lightReviewBaseline: lightBaseline && filterShortDramaLightReviewBaseline(lightBaseline, chapterId),
    previousEpisodeHandoff:
      previous && !isTitlePage(previous.title, previous.sourceText, episode.title) ? handoffOf(previous) : undefined,
    nextEpisodeBoundary: next && {
      chapterId: next.id,
      title: next.title,
      summary: plotOfEpisode(store, project.id, next),
    },
    outlineAdherenceMode: 'strict',
  }
}
