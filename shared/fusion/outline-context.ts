// All that the outline of one episode needs, or the outlines of several that are planned as one stretch.

import type { AdaptationCharacterMerge } from '@shared/adaptation/run-types'
import { evenLimit } from '@shared/ai/context-budget'
import type { FusionEpisodeContext, FusionOutlineBatchContext } from '@shared/ai/tasks/fusion'
import { uniqueBy } from '@shared/values'
import { ensureGroupAllocation, placeOf, resolveFusionGroup, wantsOutline } from './board'
import { compactFields, compactTail, compactText } from './compact'
import { boardBefore, isWritten } from './continuity'
import {
  compactFusionContinuityForPrompt,
  compactFusionEvidenceForPrompt,
  compactFusionOutlineRelationships,
  compactFusionOutlineStages,
  compactFusionPreviousEpisodes,
  endOfPlots,
  playedStages,
} from './prompt-material'
import { compactSource, compactWrittenOutline, returningFirst } from './script-context'
import { allocationOfEpisode, type FusionEpisodeEvidence, forbiddenTexts, rangeKey } from './source-material'
import type { FusionEpisodeGroup, FusionEpisodeSlot, FusionSourceSnapshot, FusionWorkspaceState } from './types'

const SOURCE_LENGTH = 1200
const FUTURE_SOURCE_LENGTH = 800
const BATCH_SOURCE_LIMIT = 10
const BATCH_EVIDENCE_CHAR_BUDGET = 20_000
const MERGE_LIMIT = 20
/** A merge is worth telling so many episodes before and after it shows. */
const MERGE_REACH = 2

interface OutlineRequest {
  board: FusionWorkspaceState
  group?: FusionEpisodeGroup
  /** What the author asks for this time. */
  instruction: string
  /** In characters, for the texts of those that are written. */
  textRoom: number
}

interface FusionOutlineRequest extends OutlineRequest {
  episode: FusionEpisodeSlot
  evidence: FusionEpisodeEvidence
}

interface FusionOutlineBatchRequest extends OutlineRequest {
  /** Of one group, ascending. */
  episodes: readonly FusionEpisodeSlot[]
  /** One for each episode. */
  evidence: readonly FusionEpisodeEvidence[]
}

const compacted = (sources: readonly FusionSourceSnapshot[], length = SOURCE_LENGTH) =>
  sources.map((source) => compactSource(source, length))

/** The cards that these episodes play, and the blocks of reference works, which no episode has to itself. */
function groupSourcesFor(group: FusionEpisodeGroup | undefined, allocatedIds: readonly string[], limit: number) {
  const sources = group?.macroSources ?? []
  const serving = sources.filter(({ id, cardId }) => !cardId || allocatedIds.includes(id))
  return compacted(allocatedIds.length > 0 ? serving.slice(0, limit) : sources.slice(0, 3))
}

function mergesAround(
  merges: readonly AdaptationCharacterMerge[],
  [first, last]: readonly [number, number],
  sourceText: string,
) {
  const isNear = (episodeNumber: number) => episodeNumber >= first - MERGE_REACH && episodeNumber <= last + MERGE_REACH
  return returningFirst(merges, sourceText)
    .filter(
      ({ affectedEpisodeNumbers, sourceCharacterName, targetCharacterName }) =>
        affectedEpisodeNumbers.some(isNear) ||
        [sourceCharacterName, targetCharacterName].some((name) => name !== '' && sourceText.includes(name)),
    )
    .slice(0, MERGE_LIMIT)
    .map(({ affectedCardIds, appliedAt, ...merge }) => ({
      ...merge,
      transferredFunctions: merge.transferredFunctions.slice(0, 8),
      affectedEpisodeNumbers: merge.affectedEpisodeNumbers.filter(isNear),
    }))
}

/** The plan names all chapters of a card for each of its episodes. */
const toldAllocation = (
  board: FusionWorkspaceState,
  { episodeNumber }: FusionEpisodeSlot,
  evidence?: FusionEpisodeEvidence,
) => ({
  ...allocationOfEpisode(board, episodeNumber),
  episodeNumber,
  sourceChapterRanges: evidence?.sourceChapterRanges ?? [],
})

/** The next group may not be planned yet, so that its cards lie on none of its episodes. */
const futureSourcesAfter = (board: FusionWorkspaceState, episodeNumber: number) =>
  ensureGroupAllocation(resolveFusionGroup(board, episodeNumber + 2)?.id ?? '', board)
    .episodes.filter((slot) => slot.episodeNumber > episodeNumber && Number.isInteger(slot.episodeNumber))
    .slice(0, 2)
    .map((slot) => ({
      episodeNumber: slot.episodeNumber,
      futureSources: compacted(slot.sourceBlocks.slice(0, 2), FUTURE_SOURCE_LENGTH),
    }))

/** Finished outlines between the episodes asked for, and the one that follows. They stay as they are. How that one begins stands elsewhere. */
const finishedAround = (
  { episodes }: FusionWorkspaceState,
  asked: readonly FusionEpisodeSlot[],
  [first, last]: readonly [number, number],
) =>
  episodes
    .slice(placeOf(episodes, first) + 1, placeOf(episodes, last) + 2)
    .filter((slot) => !wantsOutline(slot) && !asked.includes(slot))
    .map((slot) => ({
      episodeNumber: slot.episodeNumber,
      ...compactFields(slot.draft ?? {}, { title: 120, summary: 450, endingHook: 180 }),
      ...(slot.episodeNumber < last &&
        isWritten(slot) && { screenplayTail: compactTail(slot.scriptDraft?.screenplay, 700) }),
    }))

/** What any outline of the project is told, from the first episode asked for to the last. */
function projectMaterial(
  { board: present, instruction }: OutlineRequest,
  range: readonly [number, number],
  stages: ReturnType<typeof compactFusionOutlineStages>,
  sourceText: string,
) {
  const board = boardBefore(present, range[0])
  const merges = board.adaptationCharacterMergeLedger ?? []
  return {
    projectKind: board.projectKind,
    adaptationMode: board.adaptationMode,
    targetPlatform: board.targetPlatform,
    ...endOfPlots(board, range[1]),
    dramaMode: board.dramaMode,
    adaptationStageContract: stages,
    adaptationRelationshipLedger: compactFusionOutlineRelationships(
      board.adaptationRelationshipLedger,
      board.adaptationCharacterLedger,
      stages.flatMap(({ id }) => id || []),
      sourceText,
      board.activeContinuitySnapshot,
    ),
    characterMergeLedger: mergesAround(merges, range, sourceText),
    forbiddenCharacters: forbiddenTexts(merges, board),
    continuityLedger: compactText(board.continuityLedger, 1800),
    continuitySnapshot: compactFusionContinuityForPrompt(board.activeContinuitySnapshot, range[0]),
    // Once is enough for what is asked of all episodes.
    globalInstruction: board.globalInstruction.trim() === instruction.trim() ? '' : board.globalInstruction,
    adaptationToneProfile: board.adaptationToneProfile ?? null,
    userPrompt: instruction,
  }
}

export function buildFusionOutlinePromptContext(request: FusionOutlineRequest) {
  const { board, episode, evidence } = request
  const { episodeNumber } = episode
  const { sourceEvidence, sourceDialogueQuotes } = compactFusionEvidenceForPrompt(evidence.sourceEvidence)
  const allocation = toldAllocation(board, episode, evidence)
  const episodeSources = compacted(episode.sourceBlocks.slice(0, 4))
  const sourceText = [
    ...episodeSources.map(({ content }) => content),
    ...sourceEvidence.map(({ excerpt }) => excerpt),
    JSON.stringify(allocation),
  ].join('\n')
  const stages = compactFusionOutlineStages(playedStages(board), episodeNumber)
  return {
    ...projectMaterial(request, [episodeNumber, episodeNumber], stages, sourceText),
    episodeNumber,
    groupSources: groupSourcesFor(request.group, allocation.sourceIds, 5),
    episodeSources,
    groupAllocation: allocation,
    neighborEpisodes: [
      ...compactFusionPreviousEpisodes(board.episodes, episodeNumber),
      ...finishedAround(board, [episode], [episodeNumber, episodeNumber]),
      ...futureSourcesAfter(board, episodeNumber),
    ],
    currentDraft: compactWrittenOutline(episode, request.textRoom),
    sourceChapterRanges: evidence.sourceChapterRanges,
    sourceEvidence,
    sourceDialogueQuotes,
  } satisfies FusionEpisodeContext
}

export function buildFusionOutlineBatchContext(request: FusionOutlineBatchRequest) {
  const { board, group, episodes, evidence } = request
  const first = episodes[0]?.episodeNumber ?? 1
  const last = episodes.at(-1)?.episodeNumber ?? first
  const groupAllocations = episodes.map((episode, at) => toldAllocation(board, episode, evidence[at]))
  // Whoever fuses several books puts more blocks on a group than one episode could take up.
  const blockIds = group?.macroSources.flatMap(({ id, cardId }) => (cardId ? [] : id)) ?? []
  const groupSources = groupSourcesFor(
    group,
    [...groupAllocations.flatMap(({ sourceIds }) => sourceIds), ...blockIds],
    BATCH_SOURCE_LIMIT,
  )
  const toldIds = new Set(groupSources.map(({ id }) => id))
  const texts = episodes.map(({ scriptDraft }) => (scriptDraft?.status === 'confirmed' ? scriptDraft.screenplay : ''))
  const maxText = evenLimit(texts, request.textRoom)
  const requested = episodes.map((slot) => ({
    episodeNumber: slot.episodeNumber,
    // A block of the group lies on its episodes too, and need not be read twice.
    sources: compacted(slot.sourceBlocks.filter(({ id }) => !toldIds.has(id)).slice(0, 4), FUTURE_SOURCE_LENGTH),
    currentDraft: compactWrittenOutline(slot, maxText),
  }))
  const chapters = uniqueBy(
    evidence.flatMap(({ sourceEvidence }) => sourceEvidence),
    ({ chapterId }) => chapterId,
  )
  const { sourceEvidence, sourceDialogueQuotes } = compactFusionEvidenceForPrompt(chapters, BATCH_EVIDENCE_CHAR_BUDGET)
  const sourceText = [
    ...groupSources.map(({ content }) => content),
    ...requested.flatMap(({ sources }) => sources.map(({ content }) => content)),
    ...sourceEvidence.map(({ excerpt }) => excerpt),
  ].join('\n')
  const stages = uniqueBy(
    episodes.flatMap(({ episodeNumber }) => compactFusionOutlineStages(playedStages(board), episodeNumber)),
    ({ id }) => id,
  )
  return {
    ...projectMaterial(request, [first, last], stages, sourceText),
    episodes: requested,
    groupAllocations,
    groupSources,
    previousEpisodes: compactFusionPreviousEpisodes(board.episodes, first),
    finishedEpisodes: finishedAround(board, episodes, [first, last]),
    futureSources: futureSourcesAfter(board, last),
    sourceChapterRanges: uniqueBy(
      evidence.flatMap(({ sourceChapterRanges }) => sourceChapterRanges),
      rangeKey,
    ),
    sourceEvidence,
    sourceDialogueQuotes,
  } satisfies FusionOutlineBatchContext
}
