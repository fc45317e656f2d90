// Which episodes of a range still want their outline or script. What a range was to write anew and has not is among them.
import { findUnrenewed, noteUnrenewed } from '@renderer/ai/unrenewed'
import { lacksOutline } from '@shared/fusion/board'
import type { FusionEpisodeSlot } from '@shared/fusion/types'

const LISTS = {
  outline: { draftOf: ({ draft }: FusionEpisodeSlot) => draft, isLacking: lacksOutline },
  script: {
    draftOf: ({ scriptDraft }: FusionEpisodeSlot) => scriptDraft,
    isLacking: ({ scriptDraft }: FusionEpisodeSlot) => !scriptDraft || scriptDraft.status === 'stale',
  },
}
type Wanted = keyof typeof LISTS

const markOf = (projectId: string, wanted: Wanted, slot: FusionEpisodeSlot) =>
  [`fusion-${wanted}:${projectId}:${slot.episodeNumber}`, LISTS[wanted].draftOf(slot)?.generatedAt ?? ''] as const

export const noteAnew = (projectId: string, wanted: Wanted, slots: readonly FusionEpisodeSlot[]): void =>
  noteUnrenewed(
    projectId,
    slots.map((slot) => markOf(projectId, wanted, slot)),
  )

/** Answers for many at once. */
export function wants(projectId: string, wanted: Wanted): (slot: FusionEpisodeSlot) => boolean {
  const isUnrenewed = findUnrenewed()
  return (slot) => LISTS[wanted].isLacking(slot) || isUnrenewed(...markOf(projectId, wanted, slot))
}
