// What the book itself says to an episode, and a fingerprint of all that the episode's outline and script are made from.
import type { AdaptationChapter } from '@shared/adaptation/chapter-index'
import type { ChapterRange } from '@shared/adaptation/chapter-ranges'
import type { AdaptationCharacterMerge } from '@shared/adaptation/run-types'
import {
  type AdaptationDialogueQuote,
  type AdaptationSourceEvidence,
  extractAdaptationSourceEvidence,
} from '@shared/adaptation/source-evidence'
import { fnv1a } from '@shared/text/fingerprint'
import { cachedFor, uniqueBy } from '@shared/values'
import { besideBeats, buildFusionGroupAllocationPlan } from './allocation'
import { findEpisode, groupEpisodes, resolveFusionGroup, staleGroup, staleScript } from './board'
import type {
  FusionEpisodeAllocation,
  FusionEpisodeDraft,
  FusionEpisodeGroup,
  FusionSourceSnapshot,
  FusionWorkspaceState,
} from './types'

const EVIDENCE_LENGTH = 24_000
const FORBIDDEN_LIMIT = 100

export interface FusionEpisodeEvidence {
  sourceChapterRanges: ChapterRange[]
  sourceEvidence: AdaptationSourceEvidence[]
  sourceDialogueQuotes: AdaptationDialogueQuote[]
  sourceContentHash: string
  characterMergeLedger: AdaptationCharacterMerge[]
  forbiddenCharacters: string[]
}

/** Those whom the book has and no episode may show. */
export const forbiddenTexts = (
  merges: readonly Pick<AdaptationCharacterMerge, 'sourceCharacterName' | 'targetCharacterName'>[],
  { adaptationOmittedCharacters = [] }: FusionWorkspaceState,
): string[] =>
  [
    ...adaptationOmittedCharacters.map((name) => `${name}（改编中不使用）`),
    ...merges.map((merge) => `${merge.sourceCharacterName}（已合并至${merge.targetCharacterName}）`),
  ].slice(0, FORBIDDEN_LIMIT)

/** One and the same for every episode without an entry, or their fingerprints would differ. */
const NO_ALLOCATION: FusionEpisodeAllocation = {
  episodeNumber: 0,
  sourceIds: [],
  purpose: '',
  requiredBeats: [],
  sourceChapterRanges: [],
  allocationVersion: '',
}

export function allocationOfEpisode(board: FusionWorkspaceState, episodeNumber: number): FusionEpisodeAllocation {
  const plan = resolveFusionGroup(board, episodeNumber)?.allocationPlan
  return plan?.allocations.find((entry) => entry.episodeNumber === episodeNumber) ?? NO_ALLOCATION
}

const playsOf = cachedFor((group: FusionEpisodeGroup) => {
  const cards = group.macroSources.filter(({ cardId }) => cardId)
  const { allocations } = buildFusionGroupAllocationPlan({ ...group, macroSources: cards })
  return { cards, plays: new Map(allocations.map((entry) => [entry.episodeNumber, entry])) }
})

/**
 * What the episode is told to play, whether its group is planned already or not: its beats of the group's cards, what these
 * cards say beside their beats, and the blocks that lie on the episode alone. Labels do not count.
 */
export function playedIn(board: FusionWorkspaceState, episodeNumber: number): string {
  const group = resolveFusionGroup(board, episodeNumber)
  const { cards = [], plays } = (group && playsOf(group)) ?? {}
  const { sourceIds = [], requiredBeats } = plays?.get(episodeNumber) ?? {}
  const played = cards.filter(({ id }) => sourceIds.includes(id))
  const own = findEpisode(board, episodeNumber)?.sourceBlocks.filter(({ id }) => !sourceIds.includes(id)) ?? []
  return JSON.stringify([
    requiredBeats,
    played.map((card) => [card.id, besideBeats(card)]),
    own.map(({ id, content }) => [id, content]),
  ])
}

/** The blocks that outlines of these episodes are made from. What only lies in the staging area is none. */
export function sourcesOfEpisodes(board: FusionWorkspaceState, start: number, end: number): FusionSourceSnapshot[] {
  const isWithin = ({ cardId, startUnit, endUnit }: FusionSourceSnapshot) =>
    !cardId || (startUnit <= end && endUnit >= start)
  const groups = board.groups.filter(({ startEpisode, endEpisode }) => startEpisode <= end && endEpisode >= start)
  const episodes = board.episodes.filter(({ episodeNumber }) => episodeNumber >= start && episodeNumber <= end)
  const blocks = [
    ...groups.flatMap(({ macroSources }) => macroSources.filter(isWithin)),
    ...episodes.flatMap(({ sourceBlocks }) => sourceBlocks),
  ]
  return uniqueBy(blocks, ({ id }) => id)
}

export const placedSourceIds = (board: FusionWorkspaceState): ReadonlySet<string> =>
  new Set(sourcesOfEpisodes(board, 0, Infinity).map(({ id }) => id))

export const rangeKey = ({ start, end }: ChapterRange): string => `${start}-${end}`

/** `text` is the one that `chapters` were indexed on. */
export function readEpisodeEvidence(
  text: string,
  chapters: readonly AdaptationChapter[],
  ranges: readonly ChapterRange[],
): AdaptationSourceEvidence[] {
  const wanted = ranges.map((range) => ({ ...range, purpose: 'event' }))
  return extractAdaptationSourceEvidence(text, chapters, wanted, EVIDENCE_LENGTH)
}

export function episodeEvidenceOf(
  board: FusionWorkspaceState,
  sourceChapterRanges: ChapterRange[],
  sourceEvidence: AdaptationSourceEvidence[] = [],
  sourceContentHash = board.adaptationSourceContentHash ?? '',
): FusionEpisodeEvidence {
  const merges = board.adaptationCharacterMergeLedger ?? []
  return {
    sourceChapterRanges,
    sourceEvidence,
    sourceDialogueQuotes: sourceEvidence.flatMap(({ dialogueQuotes }) => dialogueQuotes),
    sourceContentHash,
    characterMergeLedger: merges,
    forbiddenCharacters: forbiddenTexts(merges, board),
  }
}

/**
 * Notes the book's present hash. When it was another before, what the group of this episode has was made from another
 * text: its outlines and its scripts are out of date, except for those that are in the project.
 */
export function withSourceHash(
  board: FusionWorkspaceState,
  episodeNumber: number,
  sourceContentHash: string,
): FusionWorkspaceState {
  const before = board.adaptationSourceContentHash
  if (before === sourceContentHash) return board
  if (!before) return { ...board, adaptationSourceContentHash: sourceContentHash }
  const group = resolveFusionGroup(board, episodeNumber)
  const outdated = new Set(group ? groupEpisodes(group, board) : board.episodes)
  return {
    ...board,
    adaptationSourceContentHash: sourceContentHash,
    groups: board.groups.map((entry) => (entry === group ? staleGroup(entry) : entry)),
    episodes: board.episodes.map((slot) =>
      outdated.has(slot)
        ? { ...slot, dirty: slot.dirty || slot.draft !== null, scriptDraft: staleScript(slot.scriptDraft) }
        : slot,
    ),
  }
}

interface ToldSources {
  sources: unknown
  allocation?: FusionEpisodeAllocation
}

/** How older studios noted it: a card's new name, or a beat of another episode, was a difference. */
function formerSources(board: FusionWorkspaceState, episodeNumber: number): ToldSources {
  const blocks = findEpisode(board, episodeNumber)?.sourceBlocks ?? []
  return {
    sources: blocks.map(({ id, content, startUnit: start, endUnit: end }) => ({ id, content, start, end })),
    allocation: allocationOfEpisode(board, episodeNumber),
  }
}

function fingerprintOf(
  board: FusionWorkspaceState,
  episodeNumber: number,
  evidence: FusionEpisodeEvidence,
  draft: FusionEpisodeDraft | null | undefined,
  { sources, allocation }: ToldSources = { sources: playedIn(board, episodeNumber) },
): string {
  const inputs = {
    sourceContentHash: evidence.sourceContentHash,
    adaptationRunId: board.adaptationRunId,
    episodeNumber,
    sources,
    draft,
    allocation,
    merge: evidence.characterMergeLedger,
    tone: board.adaptationToneProfile,
  }
  return `fusion-input-${fnv1a(JSON.stringify(inputs)).toString(16)}`
}

/** An outline stays the same when it is confirmed, so its status does not count. */
export function currentInputFingerprint(
  board: FusionWorkspaceState,
  episodeNumber: number,
  evidence: FusionEpisodeEvidence,
): string {
  const draft = findEpisode(board, episodeNumber)?.draft
  return fingerprintOf(board, episodeNumber, evidence, draft && { ...draft, status: 'candidate' })
}

/** Of the material alone, without the outline that is written from it. */
export const materialFingerprint = (
  board: FusionWorkspaceState,
  episodeNumber: number,
  evidence: FusionEpisodeEvidence,
): string => fingerprintOf(board, episodeNumber, evidence, null)

/** Whether something that was made then still fits. Older fingerprints also hold the status that the outline had. */
export function isInputFingerprintCurrent(
  fingerprint: string,
  board: FusionWorkspaceState,
  episodeNumber: number,
  evidence: FusionEpisodeEvidence,
): boolean {
  if (currentInputFingerprint(board, episodeNumber, evidence) === fingerprint) return true
  const draft = findEpisode(board, episodeNumber)?.draft
  const accepted = draft ? (['candidate', 'confirmed'] as const).map((status) => ({ ...draft, status })) : [draft]
  const former = formerSources(board, episodeNumber)
  return accepted.some((version) => fingerprintOf(board, episodeNumber, evidence, version, former) === fingerprint)
}
