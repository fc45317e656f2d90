// What the project has in the place of an episode is the episode's, whoever wrote it there: nobody pays for it again.
import { bookOf } from '@shared/chapters/book'
import { ownNameOf, uniqueIndex, uniquePairs } from '@shared/chapters/reimport'
import type { ChapterRecord } from '@shared/chapters/types'
import { nextFree, unitNumberOf, unitNumbers } from '@shared/outline/next-number'
import type { OutlineItem } from '@shared/outline/types'
import { writtenText } from '@shared/stand-ins/texts'
import { cleanEpisodeTitleBody, hasOwnName } from '@shared/text/episode-titles'
import { isClosingUnit } from '@shared/text/unit-names'
import { lettersOf } from '@shared/text/wording'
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

/** What was taken from a chapter alone is read there each time, unless another outline waits for the same plot. */
const hasOutline = ({ draft, outlineItemId, appliedAt }: FusionEpisodeSlot) =>
  draft !== null && (outlineItemId !== '' || appliedAt === '')

export const outlineOf = ({ title, wordTarget, conflict, summary }: typeof NOTHING): FusionEpisodeDraft => ({
  ...{ title, wordTarget, conflict: writtenText(conflict), summary: writtenText(summary), endingHook: '' },
  ...{ sourceEvidenceRefs: [], dialogueAnchors: [], sourceEvidence: [] },
  ...{ inputFingerprint: '', generatedAt: '', instruction: '' },
  status: 'confirmed',
})

/** Nobody types the punctuation of a title as it was planned. */
const nameOf = (unit: Pick<Unit, 'title'> | null) => (unit ? lettersOf(ownNameOf(unit)) : '')

/** The author has put it between the planned ones. A bare number, or half of a name, means the one of that number. */
const isBetween = (chapter: ChapterRecord, [own, planned]: [string, string]) =>
  cleanEpisodeTitleBody(chapter.title) === '新分集' || !(own.startsWith(planned) || planned.startsWith(own))

/**
 * Gives each episode without an outline what stands under its number: the next free one behind that of the episode before it.
 * One with an outline has what bears its name, else an item without a plot. No outline is touched where both have one.
 */
export function takeFromProject(board: FusionWorkspaceState, book: Book): FusionWorkspaceState {
  const { itemOf, chapterOf, plotOf, unplannedChapters } = bookOf(book)
  const unplanned = unplannedChapters()
  const units: Unit[] = [
    ...book.outlineItems.map((item) => ({ title: item.title, item, chapter: chapterOf(item.id) })),
    ...unplanned.filter(book.isWritten).map((chapter) => ({ title: chapter.title, chapter })),
  ]
  const own = board.episodes.filter(hasOutline)
  const known = new Set(own.flatMap(({ outlineItemId, chapterId }) => [outlineItemId, chapterId]))
  const free = units.filter(({ item, chapter }) => ![item, chapter].some((each) => each && known.has(each.id)))
  const pairs = uniquePairs(own, free, ({ draft }) => nameOf(draft), nameOf)
  const named = new Map(pairs.filter(([{ outlineItemId, chapterId }]) => !outlineItemId && !chapterId))
  const taken = new Set(named.values())
  // An author may write 尾声 first. In a drama that has the next number, but no other episode comes behind it.
  const isEnding = (unit: Unit) => unit === units.at(-1) && isClosingUnit(cleanEpisodeTitleBody(unit.title))
  const numbered = uniqueIndex(
    free.filter((unit) => !taken.has(unit)),
    (unit) => (unitNumberOf(unit.title) && isEnding(unit) ? 'last' : String(unitNumberOf(unit.title) ?? '')),
  )

  function withUnit(slot: FusionEpisodeSlot, { item, chapter }: Partial<Unit> = {}): FusionEpisodeSlot {
    const tied = { ...slot, outlineItemId: item?.id ?? '', chapterId: chapter?.id ?? '' }
    if (named.has(slot)) return tied
    if (slot.draft && hasOutline(slot)) {
      const isOther = chapter && book.isWritten(chapter) && isBetween(chapter, [nameOf(chapter), nameOf(slot.draft)])
      return slot.outlineItemId || slot.chapterId || isOther || writtenText(item?.summary ?? '') ? slot : tied
    }
    const summary = item?.summary ?? (chapter ? plotOf(chapter) : '')
    const written = item ? NOTHING : { ...NOTHING, summary }
    if (slot.draft?.status === 'candidate' && isSameValue({ ...tied, written }, slot)) return slot
    // The plot of a chapter that is gone must not pass for known in an outline that tells the same.
    if (!writtenText(summary) && !(chapter && book.isWritten(chapter)))
      return { ...tied, ...(slot.draft && { written }), draft: null, appliedAt: '' }
    const draft = outlineOf({ conflict: '', ...(item ?? chapter ?? NOTHING), summary })
    return { ...tied, dirty: false, appliedAt: slot.appliedAt || nowIso(), written, draft }
  }

  const [story, texts] = board.projectKind === 'novel' ? [book.outlineItems, []] : [book.chapters, unplanned]
  const told = new Set<string>()
  const passed = [0]
  const episodes = board.episodes.map((slot) => {
    const before: { title: string }[] = story.slice(0, story.findLastIndex(({ id }) => told.has(id)) + 1)
    const last = Math.max(passed.at(-1)!, ...unitNumbers(before.slice(-1)))
    // What its author has put before an earlier episode, or has only named, tells none, but may replace a deleted one.
    const isOther = (own: ChapterRecord) => (book.isWritten(own) ? before.includes(own) : hasOwnName(own.title))
    const number = nextFree(slot.outlineItemId ? passed : [...unitNumbers(texts.filter(isOther)), ...passed, last])
    const place = slot === board.episodes.at(-1) && numbered.has('last') ? 'last' : String(number)
    const present = withUnit(slot, named.get(slot) ?? numbered.get(place))
    passed.push(unitNumberOf(itemOf(present)?.title ?? '') ?? number)
    told.add(present.outlineItemId).add(present.chapterId)
    return isSameValue(present, slot) ? slot : present
  })
  return episodes.some((slot, at) => slot !== board.episodes[at]) ? { ...board, episodes } : board
}
