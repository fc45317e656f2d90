import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import { asRecord, asText, trimmedList } from '@shared/values'
import type { CanvasCard } from '../../board/card'
import { hasMade } from '../../board/outputs'
import { isUnwritten, storyboardOf } from '../../board/storyboard-import'
import { findSegments, hasTextOf, segmentsOf } from '../../board/storyboard-segments'
import type { Backend } from '../backend'
import { type Exchange, readJson, writeJson } from '../http/exchange'

/**
 * The cards with which other episodes film segments that are new here, or to be ordered now, since their scenes were moved
 * to this one. They stay there, too, and what they make from now on is on both boards.
 */
export async function bringMovedClips(backend: Backend, exchange: Exchange): Promise<void> {
  const { boards, gateway, settings } = backend
  const { storyboard, ...place } = asRecord(await readJson(exchange))
  const [chapterId, documentId] = [asText(place.chapterId), asText(place.documentId)]
  const { content, outputs } = boards.read(chapterId)
  const segments = segmentsOf(documentId, storyboard as CanvasStoryboardContext)
  const busy = trimmedList(place.busy)
  const isOwn = (card: CanvasCard) => !busy.includes(card.id) || hasMade(outputs[card.id]) || !isUnwritten(card)
  const own = [...content.cards.filter(isOwn), ...content.removed]
  const { open } = findSegments(segments, [[own, hasTextOf]])
  const filmed = new Map<string, { card: CanvasCard; from: string }>()
  for (const board of open.length > 0 ? boards.others(settings.projectId, [chapterId]) : []) {
    const isHere = ({ id }: CanvasCard) => filmed.has(id) || own.some((card) => card.id === id)
    const made = [...board.content.cards, ...board.content.removed].filter(
      (card) =>
        card.segment && hasMade(board.outputs[card.id]) && !isHere(card) && open.some((next) => hasTextOf(card, next)),
    )
    if (made.length === 0) continue
    const other = storyboardOf(board.content) ?? ''
    const path = `/api/v2/vq/storyboard-context?${new URLSearchParams({ documentId: other })}`
    const there = segmentsOf(other, await gateway.getJson(path)).filter(
      ({ card }) => !['here', 'gone'].includes(card.segment?.scriptChange ?? ''),
    )
    // Two episodes may have scenes of the same wording. One that stands here as a whole has been joined to this one.
    const isJoined = there.every(({ told }) => segments.some((next) => next.told === told))
    for (const card of made)
      if (isJoined || !there.some((next) => hasTextOf(card, next))) filmed.set(card.id, { card, from: board.id })
  }
  const { found } = findSegments(open, [[[...filmed.values()].map(({ card }) => card), hasTextOf]])
  const moved = [...found].map(([id, next]): CanvasCard => {
    const { card, from } = filmed.get(id)!
    boards.saveOutput(chapterId, id, boards.read(from).outputs[id]!)
    const segment = { ...card.segment!, documentId, video: next.segment!.video, isReplaced: undefined }
    return { ...card, segment, removedAt: undefined }
  })
  writeJson(exchange, moved)
}
