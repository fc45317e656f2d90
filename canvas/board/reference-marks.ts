// A prompt calls its references by number. Whatever becomes of their list, each number goes on meaning the same one.
import type { CanvasAssetReference } from '@shared/canvas/asset-reference'
import { type CanvasCard, type CardReference, withImprovedPrompt } from './card'
import { CARD_KINDS, type CardKind } from './kinds'
import { presentReferences } from './new-card'

type Assets = readonly CanvasAssetReference[]
type References = readonly CardReference[]

/**
 * "@图片2", "@图2" and "图片2"; without its sign the short form is any word that ends so, such as 地图2. In a storyboard
 * 视频2 is the next segment.
 */
const MARKS: Record<CardKind, string> = { image: '@图片?|图片', video: '@视频', audio: '@?音频' }

const nameOf = ({ label }: CardReference) => label.split(' · ').slice(1).join(' · ') || label

export const holds = (references: References, { url }: CardReference) =>
  references.some((reference) => reference.url === url)

/**
 * Whether both show the same person, place or thing: two portraits, or one in another look. A voice or an earlier clip
 * stands in for no picture.
 */
export function showsSame(one: CardReference, other: CardReference, assets: Assets): boolean {
  if (one.kind !== other.kind) return false
  const [ids, otherIds] = [one, other].map(
    ({ url }) => assets.find(({ referenceUrl }) => referenceUrl === url)?.graphEntityIds,
  )
  if (ids && otherIds) return ids.some((id) => otherIds.includes(id))
  const [name, otherName] = [one, other].map(({ label }) => label.split(' · ')[1])
  return name !== undefined && name === otherName
}

/** Among several of one person, the one in the same look. */
export function findSameShown(reference: CardReference, others: References, assets: Assets): CardReference | undefined {
  const same = others.filter((other) => showsSame(reference, other, assets))
  return same.find(({ label }) => label === reference.label) ?? same[0]
}

/** What stands for a reference in another list: itself, or the one that has come in its stead. */
function successorOf(reference: CardReference, from: References, to: References, assets: Assets) {
  const fresh = to.filter((other) => other.kind === reference.kind && !holds(from, other))
  return to.find(({ url }) => url === reference.url) ?? findSameShown(reference, fresh, assets)
}

/** The text that spoke of one list speaks of another. Who is not in it is called by name. */
export function withMarksOf(text: string, from: References, to: References, assets: Assets = []): string {
  function renumbered(marked: string, kind: CardKind): string {
    const [given, taken] = [from, to].map((list) => list.filter((reference) => reference.kind === kind))
    const marks = new RegExp(`(${MARKS[kind]})(\\d+)(?:([：:]\\s*)([^\\n]+))?`, 'g')
    return marked.replace(marks, (whole, mark: string, digits: string, colon = '', rest = '') => {
      const reference = given?.[Number(digits) - 1]
      if (!reference) return whole
      const successor = successorOf(reference, from, to, assets)
      if (successor) return `${mark}${taken!.indexOf(successor) + 1}${colon}${renumbered(rest, kind)}`
      // "@图片2：场景 · 渡口" says the name already.
      return `${rest.startsWith(reference.label) ? '' : nameOf(reference) + colon}${renumbered(rest, kind)}`
    })
  }
  return CARD_KINDS.reduce(renumbered, text)
}

/** The card with other references. All its prompts go on speaking of the same people, places and things. */
export function withReferences(card: CanvasCard, references: CardReference[], assets: Assets = []): CanvasCard {
  const from = presentReferences(card, assets)
  const marked = (text: string) => withMarksOf(text, from, references, assets)
  const { prompt, promptBefore, promptAside, promptImproved, promptSent, frames } = card
  return {
    ...card,
    references,
    prompt: marked(prompt),
    ...(promptBefore !== undefined && { promptBefore: marked(promptBefore) }),
    ...(promptAside !== undefined && { promptAside: marked(promptAside) }),
    ...(promptImproved !== undefined && { promptImproved: marked(promptImproved) }),
    ...(promptSent !== undefined && { promptSent: marked(promptSent) }),
    ...(frames && {
      frames: frames.flatMap((url) => {
        const frame = card.references.find((reference) => reference.url === url)
        return (frame && successorOf(frame, card.references, references, assets)?.url) ?? []
      }),
    }),
  }
}

/** The assistant has answered. Its answer speaks of the references that the card had when it was asked. */
export function withAnswer(card: CanvasCard, improved: string, assets: Assets): CanvasCard {
  const { promptOrder, references } = card
  const prompt = withMarksOf(improved, promptOrder?.references ?? references, references, assets)
  return { ...(prompt ? withImprovedPrompt(card, prompt) : card), promptSent: undefined, promptOrder: undefined }
}
