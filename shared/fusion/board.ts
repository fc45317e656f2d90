// Changes of a fusion board. Each answers a new board that shares what it did not touch.
import { buildFusionGroupAllocationPlan } from './allocation'
import type {
  FusionEpisodeGroup,
  FusionEpisodeSlot,
  FusionReverseStage,
  FusionScriptDraft,
  FusionSourceSnapshot,
  FusionWorkspaceState,
} from './types'

export type BoardChange = (board: FusionWorkspaceState) => FusionWorkspaceState

const holdsEpisode = ({ startEpisode, endEpisode }: FusionEpisodeGroup, episodeNumber: number) =>
  episodeNumber >= startEpisode && episodeNumber <= endEpisode

export const holdsSource = (sources: readonly FusionSourceSnapshot[], id: string): boolean =>
  sources.some((source) => source.id === id)

export const withoutSource = (sources: FusionSourceSnapshot[], id: string): FusionSourceSnapshot[] =>
  holdsSource(sources, id) ? sources.filter((source) => source.id !== id) : sources

export function resolveFusionGroup(
  { groups }: FusionWorkspaceState,
  episodeNumber: number,
): FusionEpisodeGroup | undefined {
  return groups.find((group) => holdsEpisode(group, episodeNumber))
}

export const findEpisode = ({ episodes }: FusionWorkspaceState, episodeNumber: number): FusionEpisodeSlot | undefined =>
  episodes.find((episode) => episode.episodeNumber === episodeNumber)

/** What stands before an episode, the list alone says: that of a request is in the order of the book. */
export const placeOf = (episodes: readonly FusionEpisodeSlot[], episodeNumber: number): number =>
  episodes.findLastIndex((episode) => episode.episodeNumber === episodeNumber)

export const groupEpisodes = (group: FusionEpisodeGroup, { episodes }: FusionWorkspaceState): FusionEpisodeSlot[] =>
  episodes.filter(({ episodeNumber }) => holdsEpisode(group, episodeNumber))

/** Such an outline stands nowhere else: the project has not got it, and no model would write it again. */
export const hasOwnOutline = ({ draft, appliedAt }: FusionEpisodeSlot): boolean => !!draft?.isEdited && !appliedAt

/** The book that the project retells. An original fusion only borrows from the books that it has chosen. */
export function adaptedWorkId(board: FusionWorkspaceState | null | undefined): string | undefined {
  if (!board?.adaptationRunId || board.adaptationMode !== 'faithful-adaptation') return undefined
  return board.stagedSources.find(({ cardId }) => cardId)?.referenceWorkId ?? board.selectedReferenceWorkIds[0]
}

/** Nobody has said what its episodes are about. */
export const isBlankBoard = ({ adaptationRunId, globalInstruction, groups, episodes }: FusionWorkspaceState): boolean =>
  !adaptationRunId &&
  !globalInstruction.trim() &&
  groups.every(({ instruction, macroSources }) => !instruction.trim() && macroSources.length === 0) &&
  episodes.every(({ draft, sourceBlocks }) => !draft && sourceBlocks.length === 0)

export const lacksOutline = ({ draft, dirty }: FusionEpisodeSlot): boolean => !draft || dirty

/** What is written says what has happened, whatever lies there by now: another outline comes only when asked for by itself. */
export const wantsOutline = ({ draft, dirty, scriptDraft }: FusionEpisodeSlot): boolean =>
  !draft || (dirty && scriptDraft?.status !== 'confirmed')

export const episodesWithin = ({ episodes }: FusionWorkspaceState, start: number, end: number): FusionEpisodeSlot[] =>
  episodes.filter(({ episodeNumber }) => episodeNumber >= start && episodeNumber <= end)

export function changeEpisode(
  board: FusionWorkspaceState,
  episodeNumber: number,
  change: (episode: FusionEpisodeSlot) => FusionEpisodeSlot,
): FusionWorkspaceState {
  const episodes = board.episodes.map((episode) =>
    episode.episodeNumber === episodeNumber ? change(episode) : episode,
  )
  return { ...board, episodes }
}

export function changeGroup(
  board: FusionWorkspaceState,
  groupId: string,
  change: (group: FusionEpisodeGroup) => FusionEpisodeGroup,
): FusionWorkspaceState {
  return { ...board, groups: board.groups.map((group) => (group.id === groupId ? change(group) : group)) }
}

/** A group that is being generated stays busy: its result is checked against its sources when it arrives. */
export const staleGroup = (group: FusionEpisodeGroup): FusionEpisodeGroup =>
  group.reviewStatus === 'running' ? group : { ...group, reviewStatus: 'stale' }

export const staleScript = (script: FusionScriptDraft | null): FusionScriptDraft | null =>
  script && script.status !== 'confirmed' ? { ...script, status: 'stale' } : script

const staleStage = (stage: FusionReverseStage): FusionReverseStage =>
  stage.status === 'draft' || stage.status === 'confirmed' ? { ...stage, status: 'stale' } : stage

/** What was derived from the outlines has to be derived again. */
export const markReverseStagesStale: BoardChange = (board) => ({
  ...board,
  reverseStages: board.reverseStages.map(staleStage),
})

/** What was generated for these episodes is out of date with their sources. */
export function invalidateEpisodes(
  board: FusionWorkspaceState,
  episodeNumbers: readonly number[],
): FusionWorkspaceState {
  const numbers = new Set(episodeNumbers)
  if (!board.episodes.some(({ episodeNumber }) => numbers.has(episodeNumber))) return board
  return markReverseStagesStale({
    ...board,
    episodes: board.episodes.map((episode) =>
      numbers.has(episode.episodeNumber)
        ? {
            ...episode,
            dirty: Boolean(episode.draft || episode.appliedAt),
            scriptDraft: staleScript(episode.scriptDraft),
          }
        : episode,
    ),
    groups: board.groups.map((group) =>
      episodeNumbers.some((number) => holdsEpisode(group, number)) ? staleGroup(group) : group,
    ),
  })
}

/** Whether anything on the board tells what happens in the episode. */
export function hasAdaptationMaterial(board: FusionWorkspaceState, episodeNumber: number): boolean {
  const blocks = resolveFusionGroup(board, episodeNumber)?.macroSources ?? []
  return (
    (findEpisode(board, episodeNumber)?.sourceBlocks.length ?? 0) > 0 ||
    blocks.some(({ startUnit, endUnit }) => episodeNumber >= startUnit && episodeNumber <= endUnit)
  )
}

/**
 * Plans the cards of a group and lays each on the episodes that play it. It makes no result out of date. A block of a
 * reference work counts in units of its book, and tells ten of them in one breath: it serves the outlines of the whole
 * group, and no episode has to play it.
 */
export function ensureGroupAllocation(groupId: string, board: FusionWorkspaceState): FusionWorkspaceState {
  const group = board.groups.find(({ id }) => id === groupId)
  const cards = group?.macroSources.filter(({ cardId }) => cardId) ?? []
  if (!group || cards.length === 0) return board
  const allocationPlan = buildFusionGroupAllocationPlan({ ...group, macroSources: cards })
  const planned = new Map(allocationPlan.allocations.map((entry) => [entry.episodeNumber, entry.sourceIds]))
  return {
    ...changeGroup(board, groupId, (held) => ({ ...held, allocationPlan })),
    episodes: board.episodes.map((episode) => {
      const { episodeNumber, sourceBlocks } = episode
      const added = (planned.get(episodeNumber) ?? []).flatMap((id): FusionSourceSnapshot[] => {
        const source = holdsSource(sourceBlocks, id) ? undefined : cards.find((card) => card.id === id)
        return source ? [{ ...source, granularity: 'single', startUnit: episodeNumber, endUnit: episodeNumber }] : []
      })
      return added.length > 0 ? { ...episode, sourceBlocks: [...sourceBlocks, ...added] } : episode
    }),
  }
}
