// What travels with a card's order. What the mode does not take stays behind, and is called by its name.
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { CanvasCard, CardReference } from './card'
import { type CardChoices, modesOf, picturesSent } from './choices'
import { CARD_KIND_NAMES, type CardKind } from './kinds'
import { presentReferences } from './new-card'

type Choices = Pick<CardChoices, 'model' | 'mode'>

/** "@图片2", "@图2" and "图片2"; without its sign the short form is any word that ends so, such as 地图2. */
const PICTURE_MARK = '(?:@图片?|图片)'
const markOf = (kind: CardKind) => (kind === 'image' ? PICTURE_MARK : `@?${CARD_KIND_NAMES[kind]}`)

const nameOf = ({ label }: CardReference) => label.split(' · ').slice(1).join(' · ') || label

/** In the order in which they are sent. A mode that names no limits takes all. */
export function referencesSent(card: CanvasCard, { model, mode }: Choices): CardReference[] {
  const inputs = modesOf(card.kind, model).find(({ value }) => value === mode)?.allowedInputs
  const pictures = picturesSent(card, mode)
  const ordered = [
    ...pictures.flatMap((url) => card.references.find((reference) => reference.url === url) ?? []),
    ...card.references.filter(({ kind }) => kind !== 'image'),
  ]
  const counts = { image: 0, video: 0, audio: 0 }
  return inputs ? ordered.filter(({ kind }) => ++counts[kind] <= (inputs[kind] ?? 0)) : ordered
}

/** The card as its order leaves: with the references that go along, and a prompt that numbers no others. */
export function asSent(card: CanvasCard, choices: Choices, assets: readonly CanvasAssetReference[]): CanvasCard {
  const references = referencesSent(card, choices)
  const present = presentReferences(card, assets)
  const numberOf = (list: readonly CardReference[], { kind, url }: CardReference) =>
    list.filter((reference) => reference.kind === kind).findIndex((reference) => reference.url === url) + 1

  function renamed(prompt: string, kind: CardKind): string {
    const given = present.filter((reference) => reference.kind === kind)
    return prompt.replace(
      new RegExp(`${markOf(kind)}(\\d+)(?:[：:]\\s*([^\\n]+))?`, 'g'),
      (mark, digits, rest = '') => {
        const reference = given[Number(digits) - 1]
        if (!reference) return mark
        const number = numberOf(references, reference)
        const colon = rest && '：'
        if (number) return `@${CARD_KIND_NAMES[kind]}${number}${colon}${rest}`
        // "@图片2：场景 · 渡口" says the name already.
        return rest.startsWith(reference.label) ? rest : `${nameOf(reference)}${colon}${rest}`
      },
    )
  }

  const isWhole = references.length === card.references.length
  const prompt = isWhole ? card.prompt : (['image', 'video', 'audio'] as const).reduce(renamed, card.prompt)
  return { ...card, references, prompt }
}
