// Chooses from a project of any length what matters for one episode, and cuts it to a size that a prompt can hold.
import type { AdaptationCharacter, AdaptationRelationship, AdaptationStage } from '@shared/adaptation/run-types'
import type { AdaptationSourceEvidence } from '@shared/adaptation/source-evidence'
import { evenLimit } from '@shared/ai/context-budget'
import { createPeopleReader } from '@shared/episodes/people-in'
import { pickFields, spreadSample, uniqueBy } from '@shared/values'
import { placeOf } from './board'
import { compactExcerpt, compactFields, compactTail, compactText } from './compact'
import { isWritten } from './continuity'
import type { FusionContinuitySnapshot } from './continuity-types'
import { placedSourceIds, sourcesOfEpisodes } from './source-material'
import type { FusionEpisodeSlot, FusionWorkspaceState } from './types'

const EVIDENCE_CHAR_BUDGET = 12_000
/** So much of a chapter tells what happens in it. */
const LEAST_EXCERPT = 900
const DIALOGUE_QUOTE_LIMIT = 12
const RELATIONSHIP_LIMIT = 16
const PREVIOUS_EPISODES = 3

/** Whole, as the author may have written it. */
export const toldStages = (stages: readonly AdaptationStage[]) =>
  pickFields(
    stages,
    ...(['id', 'title', 'targetEpisodeStart', 'targetEpisodeEnd', 'startState', 'endState', 'goal'] as const),
    ...(['obstacle', 'personality', 'emotionalNeed', 'turningPoint', 'stagePayoff', 'transitionHook'] as const),
    ...(['protagonistEvents', 'userNote'] as const),
  )

/** A stage is played where its cards lie. Until one of them has left its episodes, it keeps those. */
export function playedStages({ adaptationStageContract: stages, groups }: FusionWorkspaceState): AdaptationStage[] {
  const cards = groups.flatMap(({ macroSources }) => macroSources)
  const played = stages.map((stage) => {
    const own = cards.filter(({ stageId }) => stageId === stage.id)
    const targetEpisodeStart = Math.min(...own.map(({ startUnit }) => startUnit))
    const targetEpisodeEnd = Math.max(...own.map(({ endUnit }) => endUnit))
    return own.length > 0 ? { ...stage, targetEpisodeStart, targetEpisodeEnd } : stage
  })
  const isLeft = ({ targetEpisodeStart: start, targetEpisodeEnd: end }: AdaptationStage, at: number) =>
    played[at]!.targetEpisodeStart < start || played[at]!.targetEpisodeEnd > end
  return stages.some(isLeft) ? played : stages
}

/** How far the work goes, as a request for the episodes up to `last` is told it. An adapted book ends with its last card. */
export function endOfPlots(board: FusionWorkspaceState, last: number) {
  const { adaptationRunId, targetEpisodeCount, stagedSources, episodes } = board
  const placed = placedSourceIds(board)
  const isAllPlaced = placed.size > 0 && stagedSources.every(({ id }) => placed.has(id))
  const left = sourcesOfEpisodes(board, last + 1, targetEpisodeCount)
  if (episodes.slice(placeOf(episodes, last) + 1).some(({ draft }) => draft)) return { endsPlots: false }
  return { targetEpisodeCount, endsPlots: !!adaptationRunId && isAllPlaced && left.length === 0 }
}

/** The stage of the episode; at its first and last episode also the stage beyond. */
export function compactFusionOutlineStages(stages: readonly AdaptationStage[], episodeNumber: number) {
  const ordered = [...stages].sort((a, b) => a.targetEpisodeStart - b.targetEpisodeStart)
  const at = ordered.findIndex(
    ({ targetEpisodeStart, targetEpisodeEnd }) =>
      targetEpisodeStart <= episodeNumber && episodeNumber <= targetEpisodeEnd,
  )
  const current = ordered[at]
  if (!current) return []
  const from = episodeNumber === current.targetEpisodeStart ? Math.max(0, at - 1) : at
  const to = episodeNumber === current.targetEpisodeEnd ? at + 1 : at
  return toldStages(ordered.slice(from, to + 1))
}

export function compactFusionOutlineRelationships(
  relationships: readonly AdaptationRelationship[],
  characters: readonly AdaptationCharacter[],
  selectedStageIds: readonly string[],
  currentSourceText: string,
  snapshot: FusionContinuitySnapshot | null,
) {
  const isSelected = (stageId: string) => selectedStageIds.includes(stageId)
  const names = new Map(characters.map(({ id, name }) => [id, name]))
  const recentFrom = Math.max(0, (snapshot?.throughEpisode ?? 0) - 5)
  const active = new Set([
    ...createPeopleReader(characters)(currentSourceText),
    ...characters.filter(({ stageIds }) => stageIds.some(isSelected)).map(({ id }) => id),
    ...(snapshot?.activeCharacters ?? [])
      .filter(({ lastSeenEpisode }) => lastSeenEpisode >= recentFrom)
      .map(({ id }) => id),
  ])
  return relationships
    .filter(
      ({ stageIds, fromCharacterId, toCharacterId }) =>
        stageIds.some(isSelected) || active.has(fromCharacterId) || active.has(toCharacterId),
    )
    .slice(0, RELATIONSHIP_LIMIT)
    .map(({ evidenceRefs, status, ...tie }) => ({
      ...tie,
      // An outline is not told of the cast itself, and nobody knows the people by their ids.
      fromName: names.get(tie.fromCharacterId),
      toName: names.get(tie.toCharacterId),
      ...compactFields(tie, { type: 80, description: 280, userNote: 180 }),
      stageIds: tie.stageIds.filter(isSelected),
    }))
}

export function compactFusionPreviousEpisodes(episodes: readonly FusionEpisodeSlot[], episodeNumber: number) {
  return episodes
    .slice(0, placeOf(episodes, episodeNumber))
    .filter((slot) => (slot.draft && !slot.dirty) || isWritten(slot))
    .slice(-PREVIOUS_EPISODES)
    .map((slot) => ({
      episodeNumber: slot.episodeNumber,
      title: compactText(slot.draft?.title || slot.scriptDraft?.title, 120),
      ...compactFields(slot.draft ?? {}, { conflict: 320, summary: 1000, endingHook: 260 }),
      screenplayTail: isWritten(slot) ? compactTail(slot.scriptDraft?.screenplay, 700) : '',
    }))
}

export function compactFusionContinuityForPrompt(snapshot: FusionContinuitySnapshot | null, episodeNumber: number) {
  if (!snapshot) return null
  const recentFrom = Math.max(0, episodeNumber - 6)
  const recent = snapshot.activeCharacters.filter(({ lastSeenEpisode }) => lastSeenEpisode >= recentFrom)
  const recentIds = new Set(recent.map(({ id }) => id))
  return {
    ...pickFields([snapshot], 'schemaVersion', 'throughEpisode', 'inputFingerprint')[0]!,
    authoritativeEpisodeNumbers: snapshot.authoritativeEpisodeNumbers.slice(-8),
    episodeProgress: snapshot.episodeProgress.slice(-3).map(({ sourceEvidenceRefs, ...progress }) => ({
      ...progress,
      ...compactFields(progress, { title: 120, summary: 700, endingHook: 240, screenplayTail: 700 }),
    })),
    activeCharacters: recent.slice(0, 30),
    relationshipProgress: snapshot.relationshipProgress
      .filter(({ fromCharacterId, toCharacterId }) => recentIds.has(fromCharacterId) || recentIds.has(toCharacterId))
      .slice(0, 40),
    openThreads: snapshot.openThreads.slice(-6).map((thread) => compactText(thread, 240)),
    resolvedBeats: snapshot.resolvedBeats.slice(-6).map((beat) => compactText(beat, 700)),
    continuityLedger: compactText(snapshot.continuityLedger, 1800),
  }
}

/** Lines from all the chapters, not just the first that are spoken. */
function compactQuotes(evidence: readonly AdaptationSourceEvidence[]) {
  const quotes = evidence.flatMap(({ chapterId, chapterNumber, dialogueQuotes }) =>
    dialogueQuotes.map(({ speaker, text }) => ({
      chapterId,
      chapterNumber,
      ...compactFields({ speaker, text }, { speaker: 40, text: 180 }),
    })),
  )
  const spoken = uniqueBy(quotes, ({ text }) => text).filter(({ text }) => text !== '')
  return spreadSample(spoken, DIALOGUE_QUOTE_LIMIT)
}

/** The chapters share the budget. Where it is too small for all, some of the beginning, middle and end are told. */
export function compactFusionEvidenceForPrompt(
  evidence: readonly AdaptationSourceEvidence[],
  budget = EVIDENCE_CHAR_BUDGET,
) {
  const told = spreadSample(
    evidence.filter(({ excerpt }) => excerpt.trim() !== ''),
    Math.floor(budget / LEAST_EXCERPT),
  )
  const limit = evenLimit(
    told.map(({ excerpt }) => excerpt),
    budget,
  )
  const sourceEvidence = told.map(({ dialogueQuotes, ...chapter }) => ({
    ...chapter,
    chapterTitle: compactText(chapter.chapterTitle, 120),
    excerpt: compactExcerpt(chapter.excerpt, limit),
  }))
  return { sourceEvidence, sourceDialogueQuotes: compactQuotes(evidence) }
}
