// A board writes its outlines into that of the project, where their author goes on writing.
import { isDefaultSummary } from '@shared/outline/placeholders'
import { trimmedText } from '@shared/values'
import type { FusionEpisodeSlot, FusionOutlineText } from './types'

const TEXTS = ['title', 'conflict', 'summary'] as const

/** The texts that somebody has written there since, and that the board's outline would replace. */
export function contestedTexts(
  { draft, written }: FusionEpisodeSlot,
  item: FusionOutlineText,
): (keyof FusionOutlineText)[] {
  return TEXTS.filter((field) => {
    const text = trimmedText(item[field])
    const isKnown = [draft, draft?.seen, written].some((known) => trimmedText(known?.[field]) === text)
    return trimmedText(draft?.[field]) !== '' && !isDefaultSummary(text) && !isKnown
  })
}
