// A board writes its outlines into that of the project, where their author goes on writing.
import { isBlank } from '@shared/opening/merge-records'
import { trimmedText } from '@shared/values'
import type { FusionEpisodeSlot, FusionOutlineText } from './types'

const TEXTS = ['title', 'conflict', 'summary'] as const

/** An older board does not say what it has written there, but a confirmed draft is just that, until another takes its place. */
export function writtenBefore({ written, draft, appliedAt }: FusionEpisodeSlot): FusionEpisodeSlot['written'] {
  if (written || !appliedAt || draft?.status !== 'confirmed') return written
  const { title, wordTarget, conflict, summary } = draft
  return { title, wordTarget, conflict, summary }
}

/** The texts that somebody has written there since, and that the board's outline would replace. */
export function contestedTexts(
  { draft, written }: FusionEpisodeSlot,
  item: FusionOutlineText,
): (keyof FusionOutlineText)[] {
  return TEXTS.filter((field) => {
    const text = trimmedText(item[field])
    const isKnown = [draft, draft?.seen, written].some((known) => trimmedText(known?.[field]) === text)
    return trimmedText(draft?.[field]) !== '' && !isBlank(text) && !isKnown
  })
}
