// What the author has rewritten in the project counts for all that is written next, not what the board once handed over.
import type { AppStore } from '@renderer/store'
import { changeEpisode } from '@shared/fusion/board'
import { buildFusionContinuitySnapshot } from '@shared/fusion/continuity'
import type { FusionEpisodeSlot, FusionWorkspaceState } from '@shared/fusion/types'
import type { OutlineItem } from '@shared/outline/types'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'

/** The episode with its outline as it stands in the project. A newer one on the board waits to be applied, and stays. */
export function withFormalOutline(slot: FusionEpisodeSlot, items: readonly OutlineItem[]): FusionEpisodeSlot {
  const { draft, appliedAt, outlineItemId } = slot
  if (!appliedAt || draft?.status !== 'confirmed') return slot
  const item = items.find(({ id }) => id === outlineItemId)
  if (!item?.summary.trim()) return slot
  const { title, wordTarget, conflict, summary } = item
  const isRetold = summary !== draft.summary
  if (!isRetold && title === draft.title && wordTarget === draft.wordTarget && conflict === draft.conflict) return slot
  // The hook is that of the old story, and the project has no field in which its author could have changed it.
  const endingHook = isRetold ? '' : draft.endingHook
  return { ...slot, draft: { ...draft, title, wordTarget, conflict, summary, endingHook } }
}

/** For requests only: the board itself keeps what its candidates were made from. */
export async function withFormalTexts(
  store: AppStore,
  board: FusionWorkspaceState,
  projectId: string,
): Promise<FusionWorkspaceState> {
  const { outlineItems, chapters } = store.getProjectWorkspace(projectId)
  const episodes = board.episodes.map((slot) => withFormalOutline(slot, outlineItems))
  let present: FusionWorkspaceState = { ...board, episodes }
  let isChanged = episodes.some((slot, index) => slot !== board.episodes[index])

  for (const { episodeNumber, outlineItemId, scriptDraft } of episodes) {
    if (scriptDraft?.status !== 'confirmed') continue
    const chapter = chapters.find((each) => each.outlineItemId === outlineItemId)
    const body = chapter && (await store.peekChapterBody(chapter, projectId))
    if (body === undefined || body === serializePlainTextToHtml(scriptDraft.screenplay)) continue
    const screenplay = getPlainTextFromEditorContent(body)
    present = changeEpisode(present, episodeNumber, (slot) => ({
      ...slot,
      scriptDraft: { ...scriptDraft, screenplay },
    }))
    isChanged = true
  }
  const snapshot = board.activeContinuitySnapshot
  if (!isChanged || !snapshot) return present
  return { ...present, activeContinuitySnapshot: buildFusionContinuitySnapshot(present, snapshot.throughEpisode) }
}
