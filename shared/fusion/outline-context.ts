// All that the outline of one episode needs.

import type { AdaptationCharacterMerge } from '@shared/adaptation/run-types'
import type { FusionEpisodeContext } from '@shared/ai/tasks/fusion'
import { compactText } from './compact'
import {
  compactFusionContinuityForPrompt,
  compactFusionEvidenceForPrompt,
  compactFusionOutlineRelationships,
  compactFusionOutlineStages,
  compactFusionPreviousEpisodes,
} from './prompt-material'
import { compactEpisodeOutline, compactSource } from './script-context'
import { allocationOfEpisode, type FusionEpisodeEvidence, mergedAwayText } from './source-material'
import type { FusionEpisodeGroup, FusionEpisodeSlot, FusionSourceSnapshot, FusionWorkspaceState } from './types'

const SOURCE_LENGTH = 1200
const FUTURE_SOURCE_LENGTH = 800
const MERGE_LIMIT = 20
const FORBIDDEN_LIMIT = 100
/** A merge is worth telling so many episodes before and after it shows. */
const MERGE_REACH = 2

export interface FusionOutlineRequest {
  projectId: string
  board: FusionWorkspaceState
  episode: FusionEpisodeSlot
  group?: FusionEpisodeGroup
  evidence: FusionEpisodeEvidence
  /** What the author asks for this time. */
  instruction: string
  forcedSkillIds?: readonly string[]
}

function groupSourcesFor(group: FusionEpisodeGroup | undefined, allocatedIds: readonly string[]) {
  const sources = group?.macroSources ?? []
  return allocatedIds.length > 0
    ? sources.filter(({ id }) => allocatedIds.includes(id)).slice(0, 5)
    : sources.slice(0, 3)
}

function mergesAround(merges: readonly AdaptationCharacterMerge[], episodeNumber: number, sourceText: string) {
  return merges
    .map((merge) => ({
      ...merge,
      affectedEpisodeNumbers: merge.affectedEpisodeNumbers.filter(
        (number) => Math.abs(number - episodeNumber) <= MERGE_REACH,
      ),
    }))
    .filter(
      ({ affectedEpisodeNumbers, sourceCharacterName, targetCharacterName }) =>
        affectedEpisodeNumbers.length > 0 ||
        [sourceCharacterName, targetCharacterName].some((name) => name !== '' && sourceText.includes(name)),
    )
    .slice(0, MERGE_LIMIT)
    .map((merge) => ({
      sourceCharacterId: merge.sourceCharacterId,
      sourceCharacterName: merge.sourceCharacterName,
      targetCharacterId: merge.targetCharacterId,
      targetCharacterName: merge.targetCharacterName,
      transferredFunctions: merge.transferredFunctions.slice(0, 8),
      affectedEpisodeNumbers: merge.affectedEpisodeNumbers,
    }))
}

export function buildFusionOutlinePromptContext(request: FusionOutlineRequest) {
  const { board, episode, evidence } = request
  const { episodeNumber } = episode
  const compacted = (sources: readonly FusionSourceSnapshot[], length = SOURCE_LENGTH) =>
    sources.map((source) => compactSource(source, length))

  const stages = compactFusionOutlineStages(board.adaptationStageContract, episodeNumber)
  const { sourceEvidence, sourceDialogueQuotes } = compactFusionEvidenceForPrompt(evidence.sourceEvidence)
  const allocation = allocationOfEpisode(board, episodeNumber)
  const episodeSources = compacted(episode.sourceBlocks.slice(0, 4))
  const sourceText = [
    ...episodeSources.map(({ content }) => content),
    ...sourceEvidence.map(({ excerpt }) => excerpt),
    JSON.stringify(allocation),
  ].join('\n')
  const following = board.episodes.filter((slot) => slot.episodeNumber > episodeNumber).slice(0, 2)
  const merges = board.adaptationCharacterMergeLedger ?? []

  return {
    projectId: request.projectId,
    projectKind: board.projectKind,
    adaptationMode: board.adaptationMode,
    adaptationStageContract: stages,
    adaptationRelationshipLedger: compactFusionOutlineRelationships(
      board.adaptationRelationshipLedger,
      board.adaptationCharacterLedger,
      stages.flatMap(({ id }) => id || []),
      sourceText,
      board.activeContinuitySnapshot,
    ),
    targetPlatform: board.targetPlatform,
    dramaMode: board.dramaMode,
    episodeNumber,
    groupSources: compacted(groupSourcesFor(request.group, allocation.sourceIds)),
    episodeSources,
    groupAllocation: allocation,
    neighborEpisodes: [
      ...compactFusionPreviousEpisodes(board.episodes, episodeNumber),
      ...following.map((slot) => ({
        episodeNumber: slot.episodeNumber,
        futureSources: compacted(slot.sourceBlocks.slice(0, 2), FUTURE_SOURCE_LENGTH),
      })),
    ],
    continuityLedger: compactText(board.continuityLedger, 1800),
    continuitySnapshot: compactFusionContinuityForPrompt(board.activeContinuitySnapshot, episodeNumber),
    globalInstruction: compactText(board.globalInstruction, 2000),
    adaptationToneProfile: board.adaptationToneProfile ?? null,
    currentDraft: compactEpisodeOutline(episode),
    sourceChapterRanges: evidence.sourceChapterRanges,
    sourceEvidence,
    sourceDialogueQuotes,
    characterMergeLedger: mergesAround(merges, episodeNumber, sourceText),
    forbiddenCharacters: merges.slice(0, FORBIDDEN_LIMIT).map(mergedAwayText),
    userPrompt: request.instruction,
    forcedSkillIds: request.forcedSkillIds,
  } satisfies FusionEpisodeContext
}
