// What the project must keep while its author works on the board.
import { isDeletedThere } from '@renderer/fusion/project/outlines'
import { bookOf } from '@shared/chapters/book'
import type { ChapterRecord } from '@shared/chapters/types'
import type { FusionEpisodeSlot } from '@shared/fusion/types'
import { Fault } from '../author'
import { numberOf } from '../marks'
import { cardOf, type Planner } from './planner'

/** The numbers that two have, those that none has, and whether all follow each other. */
function count({ chapters, store }: Planner) {
  const groupOf = ({ volumeId }: ChapterRecord) => store.outlineVolumes.findIndex(({ id }) => id === volumeId)
  /** Who writes the next episode behind a group that is still to come has put it out of order. */
  const isBehind = (chapter: ChapterRecord, former?: ChapterRecord) =>
    !former || numberOf(chapter.title) > numberOf(former.title) + (groupOf(chapter) - groupOf(former) > 1 ? 1 : 0)
  const [numbers, planned] = [chapters, store.outlineItems].map((list) => list.map(({ title }) => numberOf(title)))
  const doubles = [numbers!, planned!].flatMap((list) =>
    list.filter((number, at) => number && list.indexOf(number) < at),
  )
  const all = [...numbers!, ...planned!]
  const gaps = Array.from({ length: Math.max(0, ...all) }, (_, at) => at + 1).filter((number) => !all.includes(number))
  return { doubles, gaps, isInOrder: chapters.every((chapter, at) => isBehind(chapter, chapters[at - 1])) }
}

/** Call it before the author does something on the board; what it answers, after it. */
export function watchProject(planner: Planner) {
  const { store } = planner
  const tell = () =>
    planner.chapters.map((chapter, place) => {
      const item = bookOf(store).itemOf(chapter)
      const isWritten = planner.textOf(chapter.id).length > 0
      return { ...chapter, place, isWritten, itemId: item?.id, plot: item?.summary }
    })
  const before = tell()
  const former = count(planner)

  return () => {
    const after = new Map(tell().map((chapter) => [chapter.id, chapter]))
    const asked = (about: string) => planner.questions.some((title) => title.includes(about))
    const added = [...after.values()].filter(({ id }) => !before.some((chapter) => chapter.id === id))
    const titles = [...after.values()].map(({ title }) => title).join('、')
    let last = -1
    for (const { id, title, isWritten, plot, itemId } of before) {
      const now = after.get(id)
      if (!now) throw new Fault('chapter-gone', title)
      if (!itemId) continue
      // A text without a plan joins the group of its episode.
      if (now.itemId !== itemId) throw new Fault('tie', `${title} tells another plan`)
      if (now.place < last) throw new Fault('order', `${title} stands before another one now: ${titles}`)
      last = now.place
      const slot = planner.board.episodes.find(({ outlineItemId }) => outlineItemId === itemId)
      const isOrdered = slot && planner.ordered.has(slot.episodeNumber)
      if (isWritten && now.plot !== plot && !isOrdered && !asked('大纲里有'))
        throw new Fault('outline', `${title} told ${plot}, and now ${now.plot}`)
    }
    for (const { id, title, isWritten } of before) {
      const now = after.get(id)!
      const makesRoom = added.some((each) => numberOf(each.title) <= numberOf(title))
      if (numberOf(now.title) !== numberOf(title) && !(isWritten ? asked('往后移') : makesRoom))
        throw new Fault('own-number', `${title} became ${now.title}: ${titles}`)
    }
    // While two have one number, nobody makes room.
    if (former.doubles.length > 0) return
    const { doubles, gaps, isInOrder } = count(planner)
    if (doubles.length > 0) throw new Fault('double-number', `${doubles} in ${titles}`)
    if (former.isInOrder && !isInOrder) throw new Fault('number-order', titles)
    // Those which the board has still to bring keep their numbers, and one that was deleted before them leaves its own.
    const { episodes } = planner.board
    const isToCome = ({ outlineItemId, chapterId }: FusionEpisodeSlot) => !outlineItemId && !chapterId
    const first = episodes.findIndex(isToCome)
    const isInTurn = first < 0 || episodes.slice(first).every(isToCome)
    const toCome = episodes.filter((slot) => isToCome(slot) || (!isInTurn && isDeletedThere(store, slot))).length
    const newGaps = gaps.filter((number) => !former.gaps.includes(number))
    if (newGaps.length > 0 && gaps.length > toCome) throw new Fault('number-gap', `${newGaps} in ${titles}`)
  }
}

/** Whatever he takes back around them, new outlines stay, and so do scripts on the card that they were written from. */
export function checkPaid({ board, paid, hasOtherWindow }: Planner): void {
  // Each window has its own steps back.
  if (hasOtherWindow) return
  for (const slot of board.episodes) {
    const { episodeNumber, draft, scriptDraft } = slot
    if (paid.has(episodeNumber) && !draft) throw new Fault('outline-lost', `${episodeNumber}`)
    if (paid.has(cardOf(slot)) && (!scriptDraft || scriptDraft.status === 'stale'))
      throw new Fault('script-lost', `${cardOf(slot)} has ${scriptDraft?.screenplay}`)
  }
}
