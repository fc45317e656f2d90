// The pictures that a storyboard has brought follow the project. Those that the author has chosen stay.
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { isSameValue, uniqueBy } from '@shared/values'
import type { CanvasCard, CardReference } from './card'
import { isCalledSo, referenceTo } from './new-card'
import type { CardResult } from './outputs'
import { findSameShown, holds, showsSame, withReferences } from './reference-marks'

type Assets = readonly CanvasAssetReference[]

/**
 * The card with what its segment shows by now. A picture that the project has replaced keeps its place, new ones join at
 * the end. Whoever has left the segment goes, also where the author had chosen the face.
 */
export function withPictures(card: CanvasCard, next: CanvasCard, assets: Assets): CanvasCard {
  const { references: brought } = next
  const { segment, references } = card
  if (!segment) return card
  const before = segment.brought?.references ?? (card.isUntouched ? references : brought)
  const shownIn = (list: readonly CardReference[]) => (reference: CardReference) =>
    list.some((other) => showsSame(other, reference, assets))

  const fresh = brought.filter((reference) => !holds(before, reference))
  const uncalled = before.filter((reference) => !isCalledSo(next.prompt, reference))
  const kept = references.flatMap((reference) => {
    if (!holds(before, reference)) return shownIn(uncalled)(reference) && !shownIn(brought)(reference) ? [] : reference
    const same = brought.find(({ url }) => url === reference.url)
    return same ?? findSameShown(reference, fresh, assets) ?? []
  })
  const others = fresh.filter((reference) => !holds(kept, reference))
  // The author has put another picture in its place, or has taken it off.
  const newer = others.filter(shownIn(kept))
  const joining = others.filter((reference) => !shownIn([...kept, ...before])(reference))
  const waiting = (segment.newer ?? []).filter((reference) => holds(brought, reference))

  // One that has taken another's place has the author's pictures from there.
  const isKept = card.isUntouched === true && isSameValue(references, before)
  const followed = withReferences(card, isKept ? brought : uniqueBy([...kept, ...joining], ({ url }) => url), assets)
  const now = segment.brought && { ...segment.brought, references: brought }
  const unseen = isKept ? [] : [...waiting, ...newer]
  return { ...followed, segment: { ...segment, brought: now, newer: unseen.length ? unseen : undefined } }
}

/** The first picture of the same person in the same look, of the same place or thing. */
function usualPicture({ url }: CardReference, assets: Assets): CardReference | undefined {
  const subjectOf = ({ category, graphEntityIds = [], characterAppearances = [] }: CanvasAssetReference) =>
    [category, graphEntityIds[0], characterAppearances[0]?.appearanceId].join()
  const asset = assets.find(({ referenceUrl }) => referenceUrl === url)
  const subject = asset?.kind === 'image' && subjectOf(asset)
  const first = assets.find((other) => other.kind === 'image' && subjectOf(other) === subject)
  return first && referenceTo(first)
}

/** A picture as the author chooses it for a card, whose prompt may call by a former name whom it shows. */
export function chosenPicture(chosen: CardReference, { prompt, segment }: CanvasCard, assets: Assets): CardReference {
  const isCalled = (one: CardReference) => isCalledSo(prompt, one) && showsSame(one, chosen, assets)
  const [, name] =
    (!isCalledSo(prompt, chosen) && segment?.brought?.references.find(isCalled)?.label.split(' · ')) || []
  const reference = name ? { ...chosen, label: chosen.label.split(' · ').with(1, name).join(' · ') } : chosen
  return usualPicture(chosen, assets)?.url === chosen.url ? { ...reference, wasUsual: true } : reference
}

/** What the project shows by now of those whom the author's own pictures show. */
export function newerPictures({ segment, references }: CanvasCard, assets: Assets): CardReference[] {
  if (!segment) {
    const usual = references.flatMap((reference) => (reference.wasUsual && usualPicture(reference, assets)) || [])
    return usual.filter((picture) => !holds(references, picture))
  }
  const isShown = (picture: CardReference) => references.some((reference) => showsSame(reference, picture, assets))
  return (segment.newer ?? []).filter((picture) => !holds(references, picture) && isShown(picture))
}

/** Whether the clip has somebody or something by a picture or voice in whose place there is another one by now. */
export function hasFormerMedia(
  media: readonly CardReference[],
  { madeWith = [] }: CardResult,
  assets: Assets,
): boolean {
  const fresh = media.filter((reference) => !holds(madeWith, reference))
  const gone = madeWith.filter((reference) => reference.kind !== 'video' && !holds(media, reference))
  return gone.some((reference) => findSameShown(reference, fresh, assets) !== undefined)
}
