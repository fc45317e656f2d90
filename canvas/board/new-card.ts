import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { isOneOf, uniqueId } from '@shared/values'
import type { BoardContent, CanvasCard, CardReference } from './card'
import { CARD_KINDS, type CardKind } from './kinds'

export const EMPTY_BOARD: BoardContent = { cards: [], episodeAssetIds: [], chat: [] }

export function newCard(kind: CardKind, given: Partial<CanvasCard> = {}): CanvasCard {
  const open = { title: '', prompt: '', model: '', mode: '', ratio: '', resolution: '', params: {}, references: [] }
  return { id: uniqueId('card'), kind, ...open, ...given }
}

/** An asset as a reference of a card; nothing for one that the backend does not serve. */
export function referenceTo({ kind, label, referenceUrl: url }: CanvasAssetReference): CardReference | undefined {
  return url && isOneOf(kind, CARD_KINDS) ? { kind, url, label } : undefined
}
