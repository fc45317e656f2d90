// A board writes its outlines into that of the project, where their author goes on writing.

import { isStandIn } from '@shared/stand-ins/texts'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { trimmedText } from '@shared/values'
import type { FusionEpisodeSlot, FusionOutlineText } from './types'

const TEXTS = ['title', 'conflict', 'summary'] as const

/** An older board does not say what it has written there, but a confirmed draft is just that, until another takes its place. */
export function writtenBefore({ written, draft, appliedAt }: FusionEpisodeSlot): FusionEpisodeSlot['written'] {
  if (written || !appliedAt || draft?.status !== 'confirmed') return written
  const { title, wordTarget, conflict, summary } = draft
  return { title, wordTarget, conflict, summary }
}

/** An episode that was only numbered anew has the title that it had. */
const wordsOf = (texts: Partial<FusionOutlineText> | null | undefined, field: (typeof TEXTS)[number]) =>
  field === 'title' ? cleanEpisodeTitleBody(texts?.title) : trimmedText(texts?.[field])

/** The texts that somebody has written there since, and that the board's outline would replace. */
export function contestedTexts(
  { draft, written }: FusionEpisodeSlot,
  item: FusionOutlineText,
): (keyof FusionOutlineText)[] {
  return TEXTS.filter((field) => {
    const text = wordsOf(item, field)
    const isKnown = [draft, draft?.seen, written].some((known) => known && wordsOf(known, field) === text)
    return trimmedText(draft?.[field]) !== '' && !isStandIn(text) && !isKnown
  })
}
