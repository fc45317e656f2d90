// Which episodes of a range still want their outline or script. What a range was to write anew and has not is among them.
import { findUnrenewed, noteRenewed, noteUnrenewed } from '@renderer/ai/unrenewed'
import { type AppStore, useAppStore } from '@renderer/store'
import type { Book } from '@shared/chapters/book'
import { episodesWithin, lacksOutline, wantsOutline } from '@shared/fusion/board'
import type { FusionEpisodeSlot } from '@shared/fusion/types'
import { asInProject } from '../formal-texts'
import { isDeletedThere } from '../project/outlines'

export const LACKS = {
  outline: wantsOutline,
  script: ({ scriptDraft }: FusionEpisodeSlot) => !scriptDraft || scriptDraft.status === 'stale',
}
type Wanted = keyof typeof LACKS

function markOf(projectId: string, wanted: Wanted, { episodeNumber, draft, scriptDraft }: FusionEpisodeSlot) {
  const made = wanted === 'outline' ? draft : scriptDraft
  return [`fusion-${wanted}:${projectId}:${episodeNumber}`, made?.generatedAt ?? ''] as const
}

export function noteAnew(projectId: string, wanted: Wanted, slots: readonly FusionEpisodeSlot[]): void {
  const marks = slots.map((slot) => markOf(projectId, wanted, slot))
  noteUnrenewed(projectId, marks)
}

/** Whoever takes the new ones back has not asked for yet others. */
export const noteMade = (projectId: string, wanted: Wanted, slot: FusionEpisodeSlot) =>
  noteRenewed(markOf(projectId, wanted, slot)[0])

/** Answers for many at once. */
export function wants(projectId: string, wanted: Wanted): (slot: FusionEpisodeSlot) => boolean {
  const store = useAppStore()
  const isUnrenewed = findUnrenewed()
  return (slot) => LACKS[wanted](asInProject(store, slot, projectId)) || isUnrenewed(...markOf(projectId, wanted, slot))
}

/** Whose outlines an author gets anew where nothing is missing: those out of date, else all. What is deleted has its own button. */
export function rewritable(book: Book, episodes: readonly FusionEpisodeSlot[]): FusionEpisodeSlot[] {
  const present = episodes.filter((slot) => !isDeletedThere(book, slot))
  const outdated = present.filter(lacksOutline)
  return outdated.length > 0 ? outdated : present
}

/** Of a range, whose deleted outlines are written only by their own buttons. A rewriting wants all others. */
export function scriptsWanted(store: AppStore, projectId: string, start: number, end: number, isRewrite = false) {
  const { fusionWorkspace: board, ...book } = store.getProjectWorkspace(projectId)
  const isWanted = wants(projectId, 'script')
  const episodes = board ? episodesWithin(board, start, end).filter((slot) => !isDeletedThere(book, slot)) : []
  return episodes.filter((slot) => isRewrite || isWanted(slot))
}
