// All that the script of one episode needs, and nothing more: whoever does not take part is left out.

import type {
  AdaptationCharacter,
  AdaptationCharacterMerge,
  AdaptationRelationship,
  AdaptationToneProfile,
} from '@shared/adaptation/run-types'
import { highestFirst } from '@shared/ai/context-budget'
import type { FusionScriptContext } from '@shared/ai/tasks/fusion'
import { createPeopleReader } from '@shared/episodes/people-in'
import { asList, asRecord, finiteNumber, pickFields, scalarText } from '@shared/values'
import { findEpisode, placeOf } from './board'
import { compactExcerpt, compactFields, compactTail, compactText, compactTexts } from './compact'
import { boardBefore } from './continuity'
import type { FusionContinuitySnapshot } from './continuity-types'
import { compactFusionEvidenceForPrompt, compactFusionOutlineStages, endOfPlots, playedStages } from './prompt-material'
import { type FusionEpisodeEvidence, forbiddenTexts } from './source-material'
import type { FusionEpisodeDraft, FusionEpisodeSlot, FusionSourceSnapshot, FusionWorkspaceState } from './types'

const SCRIPT_EVIDENCE_CHAR_BUDGET = 8000
const SCRIPT_SOURCE_LIMIT = 4
const SCRIPT_CHARACTER_LIMIT = 12
const SCRIPT_RELATIONSHIP_LIMIT = 16
const SCRIPT_DIALOGUE_LIMIT = 12
const MERGE_LIMIT = 6
const LIST_LIMIT = 8

/** Members that are no texts pass as they are. */
export function compactSource(source: FusionSourceSnapshot, maxContent = 1000) {
  const content = compactExcerpt(scalarText(source.content), maxContent)
  const told = { ...source, ...compactFields(source, { label: 100, sourceTitle: 100 }), content }
  const others = ['stageId', 'cardId', 'content', 'sourceChapterStart', 'sourceChapterEnd'] as const
  return pickFields([told], 'id', 'label', 'sourceTitle', 'unitLabel', 'startUnit', 'endUnit', ...others)[0]!
}

/** Nobody shows the wish to the author of the outline, who may have thought better of it. */
const wishOf = ({ instruction, isEdited }: FusionEpisodeDraft) =>
  isEdited && instruction.trim() ? `（作者后来改过这份大纲，不一致处以它为准）${instruction}` : instruction

/** With room for what an author writes himself, who goes into more detail than a model is asked for. */
export function compactEpisodeOutline(slot: FusionEpisodeSlot | undefined) {
  if (!slot?.draft) return null
  const { conflict, summary, endingHook } = slot.draft
  return {
    ...compactFields(slot.draft, { title: 120, wordTarget: 40 }),
    conflict: compactExcerpt(conflict, 1000),
    summary: compactExcerpt(summary, 4000),
    endingHook: compactExcerpt(endingHook, 600),
    instruction: compactExcerpt(wishOf(slot.draft), 1000),
  }
}

const WRITTEN_ALREADY = '（已经写好的正文，前后都与它相接。大纲照它写，标题不改；素材或用户要求另有安排的地方除外）'

/** For another outline of an episode whose text is there already, of which so many characters are told. */
export function compactWrittenOutline(slot: FusionEpisodeSlot, maxText: number) {
  const outline = compactEpisodeOutline(slot)
  if (slot.scriptDraft?.status !== 'confirmed') return outline
  return { ...outline, screenplay: WRITTEN_ALREADY + compactExcerpt(slot.scriptDraft.screenplay, maxText) }
}

/** An episode may have no entry in its group's plan, or one that was stored damaged. */
export function compactAllocation(entry: object | undefined) {
  const allocation = asRecord(entry)
  return {
    episodeNumber: finiteNumber(allocation.episodeNumber) ?? 0,
    sourceIds: asList(allocation.sourceIds)
      .map((id) => scalarText(id))
      .slice(0, LIST_LIMIT),
    purpose: compactText(allocation.purpose, 240),
    requiredBeats: compactTexts(allocation.requiredBeats, 180, LIST_LIMIT),
    sourceChapterRanges: asList(allocation.sourceChapterRanges).slice(0, LIST_LIMIT),
    allocationVersion: compactText(allocation.allocationVersion, 100),
  }
}

export function selectCharacters(
  characters: readonly AdaptationCharacter[],
  mentionText: string,
  stageIds: readonly string[],
  snapshot: FusionContinuitySnapshot | null,
): AdaptationCharacter[] {
  const recentFrom = Math.max(0, (snapshot?.throughEpisode ?? 0) - 3)
  const recent = new Set(
    snapshot?.activeCharacters.filter(({ lastSeenEpisode }) => lastSeenEpisode >= recentFrom).map(({ id }) => id),
  )
  const mentioned = new Set(createPeopleReader(characters)(mentionText))
  const scoreOf = (character: AdaptationCharacter) =>
    (mentioned.has(character.id) ? 100 : 0) +
    (recent.has(character.id) ? 30 : 0) +
    (character.stageIds.some((id) => stageIds.includes(id)) ? 10 : 0)
  return highestFirst(characters, scoreOf)
    .slice(0, SCRIPT_CHARACTER_LIMIT)
    .filter((character) => scoreOf(character) > 0)
}

export function compactCharacters(characters: readonly AdaptationCharacter[]) {
  return characters.map((character) => ({
    id: character.id,
    aliases: compactTexts(character.aliases, 40, 3),
    identity: compactText(character.identity || character.socialStatus, 80),
    ...compactFields(character, { name: 60, personality: 100, goal: 100, fearOrWeakness: 80, userNote: 60 }),
    ...compactFields(character, { dramaticFunction: 100, protagonistImpact: 100 }),
    userDecision: character.userDecision,
  }))
}

/** Only between two people who both take part. */
export function compactRelationships(
  relationships: readonly AdaptationRelationship[],
  characterIds: ReadonlySet<string>,
  selectedStageIds: readonly string[],
) {
  const scoreOf = ({ stageIds, status }: AdaptationRelationship) =>
    (stageIds.some((id) => selectedStageIds.includes(id)) ? 10 : 0) + (status === 'confirmed' ? 2 : 0)
  return relationships
    .filter(
      ({ fromCharacterId, toCharacterId, userDecision }) =>
        characterIds.has(fromCharacterId) && characterIds.has(toCharacterId) && userDecision !== 'omit',
    )
    .sort((a, b) => scoreOf(b) - scoreOf(a))
    .slice(0, SCRIPT_RELATIONSHIP_LIMIT)
    .map(({ stageIds, evidenceRefs, status, ...tie }) => ({
      ...tie,
      ...compactFields(tie, { type: 80, description: 220, userNote: 120 }),
    }))
}

/** Whom the material names could come back: he goes before those whose heir alone is there. */
export const returningFirst = (merges: readonly AdaptationCharacterMerge[], text: string) =>
  highestFirst(merges, ({ sourceCharacterName: name }) => Number(name !== '' && text.includes(name)))

/** The merges that the episode touches. */
function mergesIn(
  merges: readonly AdaptationCharacterMerge[],
  characterIds: ReadonlySet<string>,
  mentionText: string,
  episodeNumber: number,
) {
  const isNamed = (name: string) => name !== '' && mentionText.includes(name)
  return returningFirst(merges, mentionText).filter(
    (merge) =>
      merge.affectedEpisodeNumbers.includes(episodeNumber) ||
      [merge.sourceCharacterId, merge.targetCharacterId].some((id) => characterIds.has(id)) ||
      [merge.sourceCharacterName, merge.targetCharacterName].some(isNamed),
  )
}

const compactMerges = (merges: readonly AdaptationCharacterMerge[], episodeNumber: number) =>
  merges.slice(0, MERGE_LIMIT).map((merge) => ({
    ...pickFields([merge], 'sourceCharacterId', 'targetCharacterId')[0]!,
    ...compactFields(merge, { sourceCharacterName: 60, targetCharacterName: 60 }),
    transferredFunctions: compactTexts(merge.transferredFunctions, 120, 5),
    affectsCurrentEpisode: merge.affectedEpisodeNumbers.includes(episodeNumber),
  }))

/** Whole, as the author may have written it, without its evidence. */
export function compactTone(tone: AdaptationToneProfile | null | undefined) {
  if (!tone) return null
  const { evidenceRefs, version, status, ...told } = tone
  return told
}

/** What the episode takes up, and the line that it must not cross. */
export function compactNeighbors(episodes: readonly FusionEpisodeSlot[], episodeNumber: number) {
  const place = placeOf(episodes, episodeNumber)
  const [previous, next] = [episodes[place - 1], episodes[place + 1]]
  const script = previous?.scriptDraft?.status === 'stale' ? null : previous?.scriptDraft
  const before = previous?.draft && {
    episodeNumber: previous.episodeNumber,
    direction: 'previous',
    title: compactText(previous.draft.title || previous.scriptDraft?.title, 120),
    ...compactFields(previous.draft, { summary: 450, endingHook: 180 }),
    screenplayTail: compactTail(script?.screenplay, 900),
    continuityLedger: compactText(script?.continuityLedger, 500),
  }
  const behind = next?.draft && {
    episodeNumber: next.episodeNumber,
    direction: 'next-boundary',
    ...compactFields(next.draft, { title: 120, summary: 350, endingHook: 160 }),
  }
  return [before, behind].filter((told) => !!told)
}

export function compactContinuity(snapshot: FusionContinuitySnapshot | null, characterIds: ReadonlySet<string>) {
  if (!snapshot) return null
  return {
    ...pickFields([snapshot], 'schemaVersion', 'throughEpisode')[0]!,
    authoritativeEpisodeNumbers: snapshot.authoritativeEpisodeNumbers.slice(-6),
    activeCharacters: snapshot.activeCharacters
      .filter(({ id }) => characterIds.has(id))
      .slice(0, SCRIPT_CHARACTER_LIMIT)
      .map((person) => ({
        ...pickFields([person], 'id', 'lastSeenEpisode')[0]!,
        ...compactFields(person, { name: 60, currentGoal: 140 }),
      })),
    relationshipProgress: snapshot.relationshipProgress
      .filter(
        ({ fromCharacterId, toCharacterId }) => characterIds.has(fromCharacterId) && characterIds.has(toCharacterId),
      )
      .slice(0, SCRIPT_RELATIONSHIP_LIMIT)
      .map(({ firstSeenEpisode, ...tie }) => ({
        ...tie,
        ...compactFields(tie, { type: 80, description: 180, status: 80 }),
      })),
    openThreads: snapshot.openThreads.slice(-4).map((thread) => compactText(thread, 180)),
    continuityLedger: compactText(snapshot.continuityLedger, 1000),
  }
}

function compactCandidate(slot: FusionEpisodeSlot | undefined) {
  const script = slot?.scriptDraft
  if (!script) return null
  return {
    title: compactText(script.title, 120),
    // With its lines: it is rewritten, not only read.
    screenplay: scalarText(script.screenplay, 5000),
    validationWarnings: compactTexts(script.validationWarnings, 180, 5),
  }
}

interface FusionScriptRequest {
  current: FusionWorkspaceState
  episodeNumber: number
  evidence: Pick<FusionEpisodeEvidence, 'sourceEvidence' | 'sourceChapterRanges'>
  allocation?: object
  rewriteInstruction?: string
  /** For a rewrite. */
  includeCurrentCandidate?: boolean
}

export function buildCompactFusionScriptContext(request: FusionScriptRequest) {
  const { episodeNumber, evidence, rewriteInstruction = '', includeCurrentCandidate } = request
  const board = boardBefore(request.current, episodeNumber)
  const slot = findEpisode(board, episodeNumber)
  const snapshot = board.activeContinuitySnapshot
  const isWishOfAll = slot?.draft?.instruction.trim() === board.globalInstruction.trim()
  const ownWishes = slot?.draft && !isWishOfAll ? wishOf(slot.draft) : ''
  const stages = compactFusionOutlineStages(playedStages(board), episodeNumber).map(
    ({ personality, emotionalNeed, protagonistEvents, ...stage }) => stage,
  )
  const stageIds = stages.flatMap(({ id }) => id || [])
  const { sourceEvidence, sourceDialogueQuotes } = compactFusionEvidenceForPrompt(
    evidence.sourceEvidence,
    SCRIPT_EVIDENCE_CHAR_BUDGET,
  )
  const { sourceChapterRanges } = evidence
  // The plan names all chapters of a card for each of its episodes.
  const groupAllocation = compactAllocation({ ...request.allocation, sourceChapterRanges })
  const episodeSources = (slot?.sourceBlocks ?? []).slice(0, SCRIPT_SOURCE_LIMIT).map((source) => compactSource(source))

  const { title, conflict, summary, endingHook } = slot?.draft ?? {}
  const mentionText = [
    ...[title, conflict, summary, endingHook, rewriteInstruction],
    includeCurrentCandidate ? slot?.scriptDraft?.screenplay : '',
    JSON.stringify(groupAllocation),
    ...episodeSources.map(({ content }) => content),
    ...sourceEvidence.map(({ excerpt }) => excerpt),
  ].join('\n')
  const characters = selectCharacters(board.adaptationCharacterLedger, mentionText, stageIds, snapshot)
  const characterIds = new Set(characters.map(({ id }) => id))
  const merges = mergesIn(board.adaptationCharacterMergeLedger ?? [], characterIds, mentionText, episodeNumber)

  return {
    adaptationMode: board.adaptationMode,
    targetPlatform: board.targetPlatform,
    dramaMode: board.dramaMode,
    episodeNumber,
    ...endOfPlots(board, episodeNumber),
    adaptationStageContract: stages,
    adaptationCharacterLedger: compactCharacters(characters),
    adaptationRelationshipLedger: compactRelationships(board.adaptationRelationshipLedger, characterIds, stageIds),
    adaptationToneProfile: compactTone(board.adaptationToneProfile),
    episodeOutline: slot?.draft ? { ...compactEpisodeOutline(slot), instruction: ownWishes } : null,
    episodeSources,
    groupAllocation,
    sourceChapterRanges: sourceChapterRanges.slice(0, LIST_LIMIT),
    sourceEvidence,
    sourceDialogueQuotes: sourceDialogueQuotes.slice(0, SCRIPT_DIALOGUE_LIMIT),
    characterMergeLedger: compactMerges(merges, episodeNumber),
    forbiddenCharacters: forbiddenTexts(merges, board),
    neighborEpisodes: compactNeighbors(board.episodes, episodeNumber),
    continuityLedger: compactText(board.continuityLedger, 1200),
    continuitySnapshot: compactContinuity(snapshot, characterIds),
    userPrompt: board.globalInstruction,
    rewriteInstruction,
    previousCandidate: includeCurrentCandidate ? compactCandidate(slot) : null,
  } satisfies FusionScriptContext
}
