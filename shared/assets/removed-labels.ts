// The text goes on saying what the author has taken from a card, so each later reading finds it again.
import { uniqueBy } from '@shared/values'
import { normalizeAssetCandidateName as canonical } from './candidate-name'

interface Labelled {
  name: string
  tags: readonly (string | { label: string })[]
  aliases?: readonly string[]
  appearanceVariants?: readonly { name: string }[]
}

export interface WithRemovals {
  /** The tags, aliases and looks that the author has taken away or renamed. No reading brings them back. */
  removedLabels?: string[]
}

const MAX_REMOVED = 60

/** A look may be called like a tag. */
export const lookLabel = (name: string) => `形象：${name}`

const labelsOf = ({ tags, aliases = [], appearanceVariants = [] }: Labelled) => [
  ...tags.map((tag) => (typeof tag === 'string' ? tag : tag.label)),
  ...aliases,
  ...appearanceVariants.map(({ name }) => lookLabel(name)),
]

/** The changed card, with a record of the labels that only `held` has. What the author gives it again is none of them. */
export function rememberingRemovals<Card extends Labelled & WithRemovals>(held: Card, next: Card): Card {
  const given = new Set([next.name, ...labelsOf(next)].map(canonical))
  const removed = uniqueBy([...(held.removedLabels ?? []), ...labelsOf(held)], canonical).filter(
    (label) => !given.has(canonical(label)),
  )
  return removed.length > 0 || next.removedLabels ? { ...next, removedLabels: removed.slice(-MAX_REMOVED) } : next
}

/** What a reading may add to the card. */
export function withoutRemoved(card: WithRemovals, found: readonly string[]): string[] {
  const removed = new Set(card.removedLabels?.map(canonical))
  return found.filter((label) => !removed.has(canonical(label)))
}
