// What the author writes into blocks and outlines. Saved as it was, it changes nothing: what was made from it is still good.
import { isSameValue, nowIso } from '@shared/values'
import {
  changeEpisode,
  changeGroup,
  findEpisode,
  markReverseStagesStale,
  resolveFusionGroup,
  staleScript,
} from './board'
import { writtenBefore } from './formal-outline'
import {
  addMacroSource,
  addSingleSource,
  addStagedSource,
  clampAdaptationRange,
  findAdaptationCard,
  placeAdaptationCard,
  placedCards,
  withOutdated,
} from './placement'
import type { FusionOutlineText, FusionSourceSnapshot, FusionWorkspaceState } from './types'
import { normalizeGeneratedTitle } from './words'

/** One copy of a block. */
export type SourceTarget = { blockId: string } & ({ groupId: string } | { episodeNumber: number } | { staged: true })

interface SourceText {
  label: string
  content: string
}

/** Other copies of the block keep their text. */
export function editSource(
  board: FusionWorkspaceState,
  target: SourceTarget,
  { label, content }: SourceText,
): FusionWorkspaceState {
  const edited = (sources: FusionSourceSnapshot[] = []) =>
    sources.flatMap((source) => (source.id === target.blockId ? { ...source, label, content } : []))
  if ('staged' in target) return edited(board.stagedSources).reduce(addStagedSource, board)
  if ('groupId' in target) {
    const { macroSources } = board.groups.find(({ id }) => id === target.groupId) ?? {}
    return edited(macroSources).reduce((held, block) => addMacroSource(held, target.groupId, block), board)
  }
  const { episodeNumber } = target
  const blocks = edited(findEpisode(board, episodeNumber)?.sourceBlocks)
  return blocks.reduce((held, block) => addSingleSource(held, episodeNumber, block), board)
}

/** A card is one thing wherever it stands: text and range change everywhere. */
export function editAdaptationCard(
  board: FusionWorkspaceState,
  cardId: string,
  { start, end, ...text }: SourceText & { start: unknown; end: unknown },
): FusionWorkspaceState {
  const present = findAdaptationCard(board, cardId)
  if (!present) return board
  const updated: FusionSourceSnapshot = {
    ...present,
    ...text,
    ...clampAdaptationRange(start, end, board.targetEpisodeCount),
    granularity: 'ten',
  }
  if (isSameValue(updated, present)) return board
  const isMoved = updated.startUnit !== present.startUnit || updated.endUnit !== present.endUnit
  if (isMoved && placedCards(board, cardId).length > 0) return placeAdaptationCard(board, updated)
  const retold = (sources: FusionSourceSnapshot[]) =>
    sources.map((source) => (source.cardId === cardId ? { ...source, ...text } : source))
  return withOutdated(board, {
    ...board,
    stagedSources: board.stagedSources.map((source) => (source.cardId === cardId ? updated : source)),
    groups: board.groups.map((group) => ({ ...group, macroSources: retold(group.macroSources) })),
    episodes: board.episodes.map((slot) => ({ ...slot, sourceBlocks: retold(slot.sourceBlocks) })),
  })
}

/** An outline that the author wrote is up to date, and waits to be applied again. `seen` is the project's, if he began with it. */
export function editOutline(
  board: FusionWorkspaceState,
  episodeNumber: number,
  { title, conflict, summary }: FusionOutlineText,
  seen?: FusionOutlineText,
): FusionWorkspaceState {
  const { draft, dirty } = findEpisode(board, episodeNumber) ?? {}
  const shown = seen ?? draft
  const isSame = shown?.title === title && shown.conflict === conflict && shown.summary === summary
  if (!draft || (isSame && !dirty)) return board
  const now = nowIso()
  const changed = changeEpisode(board, episodeNumber, (episode) => ({
    ...episode,
    draft: {
      ...draft,
      title: normalizeGeneratedTitle(board.projectKind, episodeNumber, title),
      conflict,
      summary,
      // Nobody shows it, and it is that of the old story.
      endingHook: summary === draft.summary ? draft.endingHook : '',
      generatedAt: now,
      status: 'candidate',
      isEdited: true,
      ...(seen && { seen }),
    },
    written: writtenBefore(episode),
    dirty: false,
    appliedAt: '',
    scriptDraft: staleScript(episode.scriptDraft),
  }))
  const group = resolveFusionGroup(changed, episodeNumber)
  if (!group) return markReverseStagesStale(changed)
  return markReverseStagesStale(
    changeGroup(changed, group.id, (held) => ({
      ...held,
      reviewStatus: held.reviewStatus === 'running' ? 'running' : 'ready',
      error: '',
      updatedAt: now,
    })),
  )
}
