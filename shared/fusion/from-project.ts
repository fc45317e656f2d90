// What the project has in the place of an episode is the episode's, whoever wrote it there: nobody pays for it again.
import { bookOf } from '@shared/chapters/book'
import { haveTwoNames } from '@shared/chapters/plan-links'
import { ownNameOf, uniqueIndex } from '@shared/chapters/reimport'
import type { ChapterRecord } from '@shared/chapters/types'
import { unitNumberOf } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { writtenText } from '@shared/stand-ins/texts'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { isSameValue, nowIso } from '@shared/values'
import type { FusionEpisodeDraft, FusionEpisodeSlot, FusionWorkspaceState } from './types'

interface Book {
  outlineItems: readonly OutlineItem[]
  chapters: readonly ChapterRecord[]
  isWritten(chapter: ChapterRecord): boolean
}

/** An item of the plan with its chapter, or a written chapter without one, as those of a teammate come. */
interface Unit {
  title: string
  item?: OutlineItem
  chapter?: ChapterRecord
}

/** The board has put none of it there, so another outline replaces it only when its author agrees. */
const NOTHING = { title: '', wordTarget: '', conflict: '', summary: '' }

const numberKey = ({ title }: Unit) => String(unitNumberOf(title) ?? '')

/** What was taken from a chapter alone is read there each time. */
const hasOutline = ({ draft, outlineItemId, appliedAt }: FusionEpisodeSlot) =>
  draft !== null && (outlineItemId !== '' || appliedAt === '')

export const outlineOf = ({ title, wordTarget, conflict, summary }: typeof NOTHING): FusionEpisodeDraft => ({
  ...{ title, wordTarget, conflict: writtenText(conflict), summary: writtenText(summary), endingHook: '' },
  ...{ sourceEvidenceRefs: [], dialogueAnchors: [], sourceEvidence: [] },
  ...{ inputFingerprint: '', generatedAt: '', instruction: '' },
  status: 'confirmed',
})

/** The author has put it between the planned ones. A bare number, as files have it, means the one of that number. */
const isBetween = (chapter: ChapterRecord, draft: FusionEpisodeDraft) =>
  cleanEpisodeTitleBody(chapter.title) === '新分集' || haveTwoNames(chapter, draft)

function unitsOf(book: Book): Unit[] {
  const { chapterOf, unplannedChapters } = bookOf(book)
  return [
    ...book.outlineItems.map((item) => ({ title: item.title, item, chapter: chapterOf(item.id) })),
    ...unplannedChapters()
      .filter(book.isWritten)
      .map((chapter) => ({ title: chapter.title, chapter })),
  ]
}

/**
 * Gives each episode without an outline what stands under its number, which is moved as those of the episodes before it are.
 * An item without a plot waits for the episode's. Where both have an outline, neither is touched.
 */
export function takeFromProject(board: FusionWorkspaceState, book: Book): FusionWorkspaceState {
  const { itemOf, plotOf } = bookOf(book)
  const [units, named] = [numberKey, ownNameOf].map((keyOf) => uniqueIndex(unitsOf(book), keyOf))
  const known = new Set(
    board.episodes.filter(hasOutline).flatMap(({ outlineItemId, chapterId }) => [outlineItemId, chapterId]),
  )

  const isFree = (unit?: Unit) => unit && [unit.item, unit.chapter].every((each) => !each || !known.has(each.id))

  function taken(slot: FusionEpisodeSlot, unit: Unit | undefined): FusionEpisodeSlot {
    const { item, chapter } = unit ?? {}
    const isOwn = hasOutline(slot)
    if (isOwn && (slot.outlineItemId || slot.chapterId)) return slot
    if (isOwn && slot.draft && chapter && book.isWritten(chapter) && isBetween(chapter, slot.draft)) return slot
    const tied = { ...slot, outlineItemId: item?.id ?? '', chapterId: chapter?.id ?? '' }
    if (isOwn) return writtenText(item?.summary ?? '') ? slot : tied
    const summary = item?.summary ?? (chapter ? plotOf(chapter) : '')
    if (!writtenText(summary) && !(chapter && book.isWritten(chapter))) return { ...tied, draft: null, appliedAt: '' }
    const draft = outlineOf({ conflict: '', ...(item ?? chapter ?? NOTHING), summary })
    return { ...tied, dirty: false, appliedAt: slot.appliedAt || nowIso(), written: NOTHING, draft }
  }

  let shift = 0
  const episodes = board.episodes.map((slot) => {
    const name = hasOutline(slot) && slot.draft ? ownNameOf(slot.draft) : ''
    const unit = [named?.get(name), units?.get(String(slot.episodeNumber + shift))].find(isFree)
    const present = taken(slot, unit)
    const number = unitNumberOf(itemOf(present)?.title ?? '')
    if (number) shift = number - slot.episodeNumber
    return isSameValue(present, slot) ? slot : present
  })
  return episodes.some((slot, at) => slot !== board.episodes[at]) ? { ...board, episodes } : board
}
