// Writes outlines of the board into the project's own outline. The board learns which items and chapters they became.
import type { AppStore } from '@renderer/store'
import { createNumberedItem } from '@renderer/store/numbered-items'
import { extractShortDramaEpisodeNumber } from '@shared/chapters/episode-titles'
import {
  type BoardChange,
  changeEpisode,
  findEpisode,
  groupEpisodes,
  markReverseStagesStale,
  resolveFusionGroup,
} from '@shared/fusion/board'
import { findGroupVolume } from '@shared/fusion/outline-volumes'
import type { FusionEpisodeGroup, FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import { fusionWords } from '@shared/fusion/words'
import { buildOutlineCollection } from '@shared/outline/collection'
import { nowIso } from '@shared/values'

/** Why an episode was left out. */
type Warn = (text: string) => unknown

/**
 * Answers what the board has to note, or nothing for an episode that cannot be applied. An item that the author wrote for
 * the same episode is kept.
 */
export function applyEpisodeToFormal(
  store: AppStore,
  board: FusionWorkspaceState,
  episodeNumber: number,
  warn: Warn,
): BoardChange | undefined {
  const episode = findEpisode(board, episodeNumber)
  const draft = episode?.draft
  if (!draft) return undefined
  const { unit } = fusionWords(board.projectKind)
  const isLinked = store.outlineItems.some(({ id }) => id === episode.outlineItemId)
  if (!isLinked && store.outlineItems.some(({ title }) => extractShortDramaEpisodeNumber(title) === episodeNumber)) {
    warn(`第${episodeNumber}${unit}已有未关联的大纲节点，已跳过以避免覆盖。`)
    return undefined
  }

  const group = resolveFusionGroup(board, episodeNumber)
  const volume = group ? findGroupVolume(store.outlineVolumes, group, unit) : store.outlineVolumes[0]
  const { title, wordTarget, conflict, summary } = draft
  const fields = { volumeId: volume?.id ?? '', title, wordTarget, conflict, summary, status: 'planned' } as const
  let { outlineItemId } = episode
  // What the project already has of the board may have been edited there since.
  const isApplied = isLinked && episode.appliedAt !== '' && draft.status === 'confirmed'
  if (isLinked) {
    if (!isApplied) store.updateOutlineItem(outlineItemId, fields)
  } else {
    outlineItemId = createNumberedItem(store, fields, episodeNumber)
  }
  const chapter = store.chapters.find((each) => each.outlineItemId === outlineItemId)
  if (chapter && !isApplied) {
    const { volumeId } = fields
    store.updateChapter(chapter.id, { outlineItemId, volumeId, title, summary, wordTarget })
    void store.followTitle(chapter.id, chapter.title)
  }
  const appliedAt = nowIso()
  return (present) =>
    changeEpisode(present, episodeNumber, (held) => ({
      ...held,
      outlineItemId,
      chapterId: chapter?.id ?? held.chapterId,
      appliedAt,
      // An earlier board may have had another outline.
      ...(held.draft?.summary === summary && { dirty: false, draft: { ...held.draft, status: 'confirmed' as const } }),
    }))
}

/** The summary of a group's volume tells all of its plots. */
function syncGroupCollectionToFormal(store: AppStore, board: FusionWorkspaceState, group: FusionEpisodeGroup): void {
  const { unit } = fusionWords(board.projectKind)
  const volume = findGroupVolume(store.outlineVolumes, group, unit)
  const items = new Map(store.outlineItems.map((item) => [item.id, item]))
  const summary = buildOutlineCollection({
    startUnit: group.startEpisode,
    endUnit: group.endEpisode,
    unitLabel: unit,
    units: groupEpisodes(group, board).flatMap(({ episodeNumber, draft, appliedAt, outlineItemId }) =>
      draft && appliedAt ? { unitNumber: episodeNumber, ...(items.get(outlineItemId) ?? draft) } : [],
    ),
  })
  if (volume && summary) store.updateOutlineVolume(volume.id, { summary })
}

/** Nothing when none of the episodes could be applied. */
export function applyEpisodes(
  store: AppStore,
  board: FusionWorkspaceState,
  episodes: readonly FusionEpisodeSlot[],
  warn: Warn,
): FusionWorkspaceState | undefined {
  const applied = episodes.reduce(
    (held, { episodeNumber }) => applyEpisodeToFormal(store, held, episodeNumber, warn)?.(held) ?? held,
    board,
  )
  const group = episodes[0] && resolveFusionGroup(applied, episodes[0].episodeNumber)
  if (applied === board) return undefined
  if (group) syncGroupCollectionToFormal(store, applied, group)
  return markReverseStagesStale(applied)
}
