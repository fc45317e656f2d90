import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { CanvasCard } from './card'
import type { CardChoices } from './choices'

const withWish = (text: string, wish?: string) => (wish && wish !== text ? `${text}（分镜 ${wish}）` : text)

/**
 * What a storyboard's card will be ordered with, and where that falls short of the storyboard:
 * "9:16 · 15 秒（分镜 30 秒）· 3 人缺图". Empty for other cards.
 */
export function describeOrder(
  { segment, references }: CanvasCard,
  { ratio, duration }: CardChoices,
  assets: readonly CanvasAssetReference[],
): string {
  if (!segment) return ''
  const shown = assets
    .filter(({ kind }) => kind === 'image')
    .flatMap(({ characterAppearances = [] }) => characterAppearances)
  // Somebody who is noted by name may be called otherwise by now, and still be on a picture of the card.
  const attached = references.map(({ label }) => label.split(' · ')[1])
  const pictured = new Set([...shown.flatMap((look) => [look.characterId, look.characterName]), ...attached])
  const unpictured = segment.people?.filter((person) => !pictured.has(person)).length
  const parts = [
    ratio && withWish(ratio, segment.ratio),
    duration && withWish(`${duration} 秒`, segment.duration ? `${segment.duration} 秒` : undefined),
    unpictured && `${unpictured} 人缺图`,
  ]
  // The full-width bracket has its own blank.
  return parts.filter(Boolean).join(' · ').replaceAll('） ·', '）·')
}
