// Where plot blocks may lie: in the staging area, on groups of ten, and in single episodes.
import { clamp, finiteNumber } from '@shared/values'
import {
  changeEpisode,
  changeGroup,
  findEpisode,
  holdsSource,
  invalidateEpisodes,
  resolveFusionGroup,
  staleGroup,
  withoutSource,
} from './board'
import { playedIn, sourcesOfEpisodes } from './source-material'
import { emptyAllocationPlan } from './state'
import type { FusionEpisodeGroup, FusionSourceSnapshot, FusionWorkspaceState } from './types'

/** What is being dragged: a block from a list, or one that is taken out of an episode. */
export type FusionDrag = { block: FusionSourceSnapshot } | { episodeNumber: number; blockId: string }

interface EpisodeRange {
  startUnit: number
  endUnit: number
}

const rounded = (value: unknown, fallback: number) => Math.round(finiteNumber(value) ?? 0) || fallback

export function clampAdaptationRange(start: unknown, end: unknown, count: number): EpisodeRange {
  const last = Math.max(1, count)
  const startUnit = clamp(rounded(start, 1), 1, last)
  return { startUnit, endUnit: clamp(rounded(end, startUnit), startUnit, last) }
}

/** The card keeps its length, and begins earlier where it would run past the last episode. */
export function rebaseAdaptationRange(block: EpisodeRange, targetStart: unknown, count: number): EpisodeRange {
  const length = Math.max(1, block.endUnit - block.startUnit + 1)
  const startUnit = clamp(rounded(targetStart, 1), 1, Math.max(1, count - length + 1))
  return { startUnit, endUnit: Math.min(count, startUnit + length - 1) }
}

export const placedCards = (board: FusionWorkspaceState, id: string): FusionSourceSnapshot[] =>
  sourcesOfEpisodes(board, 0, Infinity).filter(({ cardId }) => cardId === id)

/** The card with its whole range; its copies in episodes cover one episode each. */
export function findAdaptationCard(board: FusionWorkspaceState, cardId: string): FusionSourceSnapshot | undefined {
  return board.stagedSources.find((source) => source.cardId === cardId) ?? placedCards(board, cardId)[0]
}

const blockInEpisode = (board: FusionWorkspaceState, episodeNumber: number, blockId: string) =>
  findEpisode(board, episodeNumber)?.sourceBlocks.find(({ id }) => id === blockId)

/** A card is dragged as a whole, also by its copy in an episode. */
export function draggedBlock(board: FusionWorkspaceState, drag: FusionDrag): FusionSourceSnapshot | undefined {
  if ('block' in drag) return drag.block
  const block = blockInEpisode(board, drag.episodeNumber, drag.blockId)
  return (block?.cardId && findAdaptationCard(board, block.cardId)) || block
}

const put = (sources: FusionSourceSnapshot[], block: FusionSourceSnapshot): FusionSourceSnapshot[] =>
  holdsSource(sources, block.id)
    ? sources.map((source) => (source.id === block.id ? block : source))
    : [...sources, block]

/** One that is there with another text gives way: its book has been analysed anew, or the author has rewritten a copy. */
const withSource = (sources: FusionSourceSnapshot[], block: FusionSourceSnapshot): FusionSourceSnapshot[] =>
  sources.some(({ id, label, content }) => id === block.id && label === block.label && content === block.content)
    ? sources
    : put(sources, block)

export function addStagedSource(board: FusionWorkspaceState, block: FusionSourceSnapshot): FusionWorkspaceState {
  const stagedSources = withSource(board.stagedSources, block)
  if (stagedSources === board.stagedSources) return board
  return {
    ...board,
    stagedSources,
    selectedReferenceWorkIds: [...new Set([...board.selectedReferenceWorkIds, block.referenceWorkId])],
  }
}

export const removeStagedSource = (board: FusionWorkspaceState, blockId: string): FusionWorkspaceState => ({
  ...board,
  stagedSources: withoutSource(board.stagedSources, blockId),
})

export function addSingleSource(
  board: FusionWorkspaceState,
  episodeNumber: number,
  block: FusionSourceSnapshot,
): FusionWorkspaceState {
  const episode = findEpisode(board, episodeNumber)
  const sourceBlocks = episode && withSource(episode.sourceBlocks, block)
  if (!sourceBlocks || sourceBlocks === episode.sourceBlocks) return board
  const placed = changeEpisode(board, episodeNumber, (held) => ({ ...held, sourceBlocks }))
  return invalidateEpisodes(placed, [episodeNumber])
}

export function removeSource(
  board: FusionWorkspaceState,
  episodeNumber: number,
  blockId: string,
): FusionWorkspaceState {
  const removed = changeEpisode(board, episodeNumber, (episode) => ({
    ...episode,
    sourceBlocks: withoutSource(episode.sourceBlocks, blockId),
  }))
  return invalidateEpisodes(removed, [episodeNumber])
}

export function episodeNumbersOfGroup(board: FusionWorkspaceState, groupId: string): number[] {
  const group = board.groups.find(({ id }) => id === groupId)
  if (!group) return []
  return Array.from({ length: group.endEpisode - group.startEpisode + 1 }, (_, index) => group.startEpisode + index)
}

/** An outline is out of date when its episode is told other things to play than before, and only then. */
export function withOutdated(before: FusionWorkspaceState, board: FusionWorkspaceState): FusionWorkspaceState {
  const numbers = board.episodes.map(({ episodeNumber }) => episodeNumber)
  return invalidateEpisodes(
    board,
    numbers.filter((number) => playedIn(before, number) !== playedIn(board, number)),
  )
}

/** What was planned with the block is planned anew, or it would go on telling the outlines what happens. */
function withoutMacroSource(group: FusionEpisodeGroup, blockId: string): FusionEpisodeGroup {
  if (!holdsSource(group.macroSources, blockId)) return group
  return { ...group, macroSources: withoutSource(group.macroSources, blockId), allocationPlan: emptyAllocationPlan() }
}

/** A card takes along the copies of it that the plan has put into the group's episodes. */
export function removeMacroSource(board: FusionWorkspaceState, groupId: string, blockId: string): FusionWorkspaceState {
  const numbers = episodeNumbersOfGroup(board, groupId)
  const isCopy = ({ id, cardId }: FusionSourceSnapshot) => id === blockId && Boolean(cardId)
  const removed = changeGroup(board, groupId, (group) => withoutMacroSource(group, blockId))
  const episodes = removed.episodes.map((episode) =>
    numbers.includes(episode.episodeNumber) && episode.sourceBlocks.some(isCopy)
      ? { ...episode, sourceBlocks: withoutSource(episode.sourceBlocks, blockId) }
      : episode,
  )
  const isCard = board.groups.some(({ macroSources }) => macroSources.some(isCopy))
  return isCard ? withOutdated(board, { ...removed, episodes }) : invalidateEpisodes({ ...removed, episodes }, numbers)
}

/** A card stands on every group that its episodes touch, and nowhere else. Without a target it keeps its range. */
export function placeAdaptationCard(
  board: FusionWorkspaceState,
  block: FusionSourceSnapshot,
  targetStart?: number,
): FusionWorkspaceState {
  const count = board.targetEpisodeCount
  const range =
    targetStart === undefined
      ? clampAdaptationRange(block.startUnit, block.endUnit, count)
      : rebaseAdaptationRange(block, targetStart, count)
  const placed: FusionSourceSnapshot = { ...block, ...range, granularity: 'ten' }
  const holders = board.episodes.filter(({ sourceBlocks }) => holdsSource(sourceBlocks, block.id))
  const cleared: FusionWorkspaceState = {
    ...board,
    stagedSources: board.stagedSources.map((staged) => (staged.id === block.id ? { ...staged, ...placed } : staged)),
    episodes: board.episodes.map((episode) =>
      holders.includes(episode) ? { ...episode, sourceBlocks: withoutSource(episode.sourceBlocks, block.id) } : episode,
    ),
    groups: board.groups.map((group) => {
      const isCovered = group.endEpisode >= range.startUnit && group.startEpisode <= range.endUnit
      if (!isCovered) return withoutMacroSource(group, block.id)
      // The order of the cards says where in the group each is played.
      return { ...group, macroSources: put(group.macroSources, placed) }
    }),
  }
  return withOutdated(board, cleared)
}

export function addMacroSource(
  board: FusionWorkspaceState,
  groupId: string,
  block: FusionSourceSnapshot,
): FusionWorkspaceState {
  const held = board.groups.find(({ id }) => id === groupId)?.macroSources ?? []
  const macroSources = withSource(held, block)
  if (macroSources === held) return board
  const placed = changeGroup(board, groupId, (group) => staleGroup({ ...group, macroSources }))
  return holdsSource(held, block.id) ? invalidateEpisodes(placed, episodeNumbersOfGroup(board, groupId)) : placed
}

/** The block lies on the group of its first episode; its `singles` fill one episode each, also beyond that group. */
export function placeTenBlock(
  board: FusionWorkspaceState,
  block: FusionSourceSnapshot,
  singles: readonly FusionSourceSnapshot[],
  targetStart: number,
): FusionWorkspaceState {
  const group = resolveFusionGroup(board, targetStart)
  return singles.reduce(
    (held, single, index) => addSingleSource(held, targetStart + index, single),
    group ? addMacroSource(board, group.id, block) : board,
  )
}

/** A card whose episodes begin in the group keeps them. */
export function dropOnGroup(board: FusionWorkspaceState, groupId: string, drag: FusionDrag): FusionWorkspaceState {
  const block = draggedBlock(board, drag)
  const group = board.groups.find(({ id }) => id === groupId)
  if (!block || !group) return board
  if (block.cardId) {
    const isAtHome = block.startUnit >= group.startEpisode && block.startUnit <= group.endEpisode
    return placeAdaptationCard(board, block, isAtHome ? undefined : group.startEpisode)
  }
  if (withSource(group.macroSources, block) === group.macroSources) return board
  const left = 'block' in drag ? board : removeSource(board, drag.episodeNumber, drag.blockId)
  return addMacroSource(left, groupId, block)
}

/** A block that the target already holds only leaves its old episode. */
export function moveBetweenEpisodes(
  board: FusionWorkspaceState,
  from: { episodeNumber: number; blockId: string },
  episodeNumber: number,
): FusionWorkspaceState {
  const block = blockInEpisode(board, from.episodeNumber, from.blockId)
  if (!block || from.episodeNumber === episodeNumber || !findEpisode(board, episodeNumber)) return board
  return addSingleSource(removeSource(board, from.episodeNumber, from.blockId), episodeNumber, block)
}
