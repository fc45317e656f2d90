import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { isOneOf, uniqueId } from '@shared/values'
import type { BoardContent, CanvasCard, CardReference } from './card'
import { CARD_KINDS, type CardKind } from './kinds'

export const EMPTY_BOARD: BoardContent = { cards: [], removed: [], episodeAssetIds: [], chat: [], draft: '' }

export function newCard(kind: CardKind, given: Partial<CanvasCard> = {}): CanvasCard {
  const open = { title: '', prompt: '', model: '', mode: '', ratio: '', resolution: '', params: {}, references: [] }
  return { id: uniqueId('card'), kind, ...open, ...given }
}

/**
 * "第一集 视频 02 · 退潮": the clips of all episodes lie in one folder, in the order of the film. The clip of an earlier
 * storyboard bears the number of the one in its place, and says so.
 */
export function fileNameOf({ title, segment }: CanvasCard, chapterTitle = ''): string {
  const numbered = title.replace(/^视频 (\d+)/, (_, number: string) => `视频 ${number.padStart(2, '0')}`)
  return [chapterTitle.slice(0, 30), segment?.isReplaced ? `${numbered}（原分镜）` : numbered].filter(Boolean).join(' ')
}

/** Looks of one person share a label, so each gets its own name. */
function labelOf({ kind, label, characterAppearances = [] }: CanvasAssetReference): string {
  const { role, appearanceName } = characterAppearances[0] ?? {}
  const isNamed = kind !== 'image' || role !== 'appearance' || !appearanceName || label.includes(appearanceName)
  return isNamed ? label : `${label} · ${appearanceName}`
}

/** An asset as a reference of a card; nothing for one that the backend does not serve. */
export function referenceTo(asset: CanvasAssetReference): CardReference | undefined {
  const { kind, referenceUrl: url } = asset
  const label = labelOf(asset)
  return url && isOneOf(kind, CARD_KINDS) ? { kind, url, label } : undefined
}

/** Whether the prompt speaks of what a reference shows by the name that its label has. */
export function isCalledSo(prompt: string, { label }: CardReference): boolean {
  const [, name = label] = label.split(' · ')
  return prompt.includes(name)
}

/** What a card works from, as its assets are called by now. A name by which the prompt still speaks of one stays. */
export function presentReferences(
  { prompt, references }: Pick<CanvasCard, 'prompt' | 'references'>,
  assets: readonly CanvasAssetReference[],
): CardReference[] {
  return references.map((reference) => {
    const asset = assets.find(({ referenceUrl }) => referenceUrl === reference.url)
    return (asset && !isCalledSo(prompt, reference) && referenceTo(asset)) || reference
  })
}
