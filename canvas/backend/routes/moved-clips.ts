import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import { asRecord, asText, uniqueId } from '@shared/values'
import type { CanvasCard } from '../../board/card'
import type { CardResult } from '../../board/outputs'
import { storyboardOf } from '../../board/storyboard-import'
import { findSegments, hasTextOf, segmentsOf } from '../../board/storyboard-segments'
import type { Backend } from '../backend'
import { type Exchange, readJson, writeJson } from '../http/exchange'

/**
 * What other episodes have filmed of segments that are new here, since their scenes were moved to this one. It stays there,
 * too.
 */
export async function bringMovedClips(backend: Backend, exchange: Exchange): Promise<void> {
  const { boards, gateway, session, settings } = backend
  const { storyboard, ...place } = asRecord(await readJson(exchange))
  const [chapterId, documentId] = [asText(place.chapterId), asText(place.documentId)]
  const { cards, removed } = boards.read(chapterId).content
  const segments = segmentsOf(documentId, storyboard as CanvasStoryboardContext)
  const { open } = findSegments(segments, [[[...cards, ...removed], hasTextOf]])
  const filmed = new Map<CanvasCard, CardResult[]>()
  for (const { content, outputs } of open.length > 0 ? boards.others(settings.projectId, [chapterId]) : []) {
    const made = [...content.cards, ...content.removed].flatMap((card) => {
      // What still lies in the cloud arrives where it was ordered.
      const results = outputs[card.id]?.results.filter(({ arrival }) => !arrival) ?? []
      const isOpen = card.segment && results.length > 0 && open.some((next) => hasTextOf(card, next))
      return isOpen ? [[card, results] as const] : []
    })
    if (made.length === 0) continue
    const other = storyboardOf(content) ?? ''
    const path = `/api/v2/vq/storyboard-context?${new URLSearchParams({ documentId: other })}`
    const there = segmentsOf(other, await gateway.getJson(path)).filter(
      ({ card }) => !['here', 'gone'].includes(card.segment?.scriptChange ?? ''),
    )
    // Two episodes may have scenes of the same wording. One that stands here as a whole has been joined to this one.
    const isJoined = there.every(({ told }) => segments.some((next) => next.told === told))
    for (const [card, results] of made)
      if (isJoined || !there.some((own) => hasTextOf(card, own))) filmed.set(card, results)
  }
  const { found } = findSegments(open, [[[...filmed.keys()], hasTextOf]])
  const moved = [...filmed].flatMap(([card, results]): CanvasCard[] => {
    const next = found.get(card.id)
    if (!next) return []
    const id = uniqueId('card')
    boards.saveOutput(chapterId, id, { results })
    session.publish({ type: 'output', chapterId, cardId: id, output: { results } })
    const segment = { ...card.segment!, documentId, video: next.segment!.video, isReplaced: undefined }
    return [{ ...card, id, segment, removedAt: undefined }]
  })
  writeJson(exchange, moved)
}
