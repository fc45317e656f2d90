// What travels with a card's order. What the mode does not take stays behind, and is called by its name.
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import type { CanvasCard, CardReference } from './card'
import { type CardChoices, modesOf, picturesSent } from './choices'
import { presentReferences } from './new-card'
import { withMarksOf } from './reference-marks'

type Choices = Pick<CardChoices, 'model' | 'mode'>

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
  const isWhole = references.length === card.references.length
  const prompt = isWhole ? card.prompt : withMarksOf(card.prompt, presentReferences(card, assets), references)
  return { ...card, references, prompt }
}
