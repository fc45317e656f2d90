import { isStandIn } from '@shared/stand-ins/texts'
import { asList, groupBy, isSameValue, trimmedText } from '@shared/values'

/** What every candidate of a review has, whatever its kind. */
export interface ReviewRow {
  /** The same in every publication of one run. */
  key: string
  /** As the text has it, whatever the author calls it in the review. A draft of an earlier version doesn't know. */
  foundName?: string
  selected: boolean
  /** The user has set `selected` by hand. */
  selectedEdited: boolean
  /** The user has said into which card it goes. A draft of an earlier version does not tell: there he has. */
  targetEdited?: boolean
  /** The user has said which tags it gets. */
  tagsEdited?: boolean
  /** The author has once deleted its card, so it waits unselected. */
  wasDeleted?: boolean
  /** The id of the asset that is made of it. Given when the row enters a draft. */
  extractionAssetId?: string
}

/** Set on candidates of a long-text job, which tells its own candidates apart, whatever they are called. */
export interface LongTextIdentity {
  longTextIdentityId?: string
  /** The card that it is, though the text calls it otherwise. */
  knownName?: string
}

export const entityKey = (identityId: string | undefined) => (identityId ? `entity:${identityId}` : '')

/** Two that a job has told apart can't both be the one asset of their name: which of them is, the author says. */
export function withoutSharedTargets<Row extends LongTextIdentity & { mergeTargetId: string }>(
  rows: readonly Row[],
  newTarget: Partial<Row>,
): Row[] {
  const bearers = groupBy(rows, ({ mergeTargetId }) => mergeTargetId)
  const isShared = (row: Row) => row.longTextIdentityId && (bearers.get(row.mergeTargetId)?.length ?? 0) > 1
  return rows.map((row) => (isShared(row) ? { ...row, ...newTarget } : row))
}

/** A job weighs no certainty: what it has read about a known asset is never left out unasked. */
export function withKnownSelected<Row extends ReviewRow & LongTextIdentity & { initialMergeTargetId: string }>(
  rows: readonly Row[],
): Row[] {
  return rows.map((row) => (row.longTextIdentityId && row.initialMergeTargetId ? { ...row, selected: true } : row))
}

/** What `preparePropCandidates` and its like propose for a row. */
const TARGET_FIELDS = ['mergeTargetId', 'initialMergeTargetId', 'possibleMatchNames', 'isContested']

/**
 * A review may wait while another reading, the author or a teammate makes the cards that it would add. `prepare` matches
 * the rows with the cards as they are. What the user has chosen stays, and so does a card that is still there.
 */
export function withPresentTargets<Row extends ReviewRow & { mergeTargetId: string }>(
  rows: readonly Row[],
  cards: readonly { id: string }[],
  prepare: (rows: readonly Row[]) => Row[],
): Row[] {
  const ids = new Set(cards.map(({ id }) => id))
  const isOpen = (row: Row) => row.targetEdited === false && !ids.has(row.mergeTargetId)
  if (!rows.some(isOpen)) return [...rows]
  const prepared = new Map(prepare(rows).map((row) => [row.extractionAssetId, row]))
  return rows.map((row) => {
    const now = isOpen(row) && row.extractionAssetId ? prepared.get(row.extractionAssetId) : undefined
    if (!now || now.mergeTargetId === row.mergeTargetId) return row
    const proposed = Object.fromEntries(Object.entries(now).filter(([field]) => TARGET_FIELDS.includes(field)))
    return { ...row, ...proposed, selected: row.selectedEdited ? row.selected : now.selected }
  })
}

export const foundNameOf = ({ foundName, name }: Pick<ReviewRow, 'foundName'> & { name: string }) => foundName ?? name

export const isChosen = (row: ReviewRow & { name: string }) => row.selected && row.name.trim() !== ''

export const vanishedTargetError = (name: string) => new Error(`“${name}”的合并目标已不存在，请重新选择`)

const EXTRACTION_IMPORTANCE_RANK = new Map<unknown, number>([
  ['minor', 0],
  ['supporting', 1],
  ['recurring', 1],
  ['main', 2],
  ['core', 2],
])
const rankOf = (importance: unknown) => EXTRACTION_IMPORTANCE_RANK.get(importance) ?? Number.NaN

export const higherImportance = <Importance>(held: Importance, other: Importance) =>
  rankOf(other) > rankOf(held) ? other : held

interface Weighed {
  importance: string
  confidence: number
}

export const compareByWeight = (a: Weighed, b: Weighed) =>
  rankOf(b.importance) - rankOf(a.importance) || b.confidence - a.confidence

/** A confidence of 0 means that the model named none. */
export const shownConfidence = (reported: number | undefined) => Math.min(1, Math.max(0, reported || 0.6))

const FILLER = /待[补補]充|[暂暫][无無]/
const MAX_LABEL_LENGTH = 4

/** A text of the program's own, or one that says no more than “简介：暂无”. Any other is the author's, however short. */
export function isPlaceholderDescription(description: string): boolean {
  const text = description.trim()
  if (isStandIn(text)) return true
  return FILLER.test(text) && text.replace(FILLER, '').replace(/[\s\p{P}]/gu, '').length <= MAX_LABEL_LENGTH
}

const SUPPLEMENT = '全文提取补充：'
export const hasSupplement = (description: string) => description.includes(SUPPLEMENT)

/** What stands there, and under it what was found. */
export const withFoundDescription = (held: string, found: string) => `${held.trim()}\n\n${SUPPLEMENT}${found}`

/** Of a card, or as it is stored. */
interface Seen {
  firstSeenTitle?: unknown
  chapterTitles?: unknown
}

/** An earlier chapter may be read after a later one. Of one that the card knows already, its author has said otherwise. */
export function firstSeenIn(held: Seen, found: Seen, titles: readonly string[]): string {
  const [first = '', next = ''] = [held, found].map(({ firstSeenTitle }) => trimmedText(firstSeenTitle))
  const isEarlier = titles.includes(next) && titles.indexOf(next) < titles.indexOf(first)
  return isEarlier && !asList(held.chapterTitles).includes(next) ? next : first || next
}

const OWNED_BY_EXTRACTION = new Set(['evidence', 'sourceRefs', 'chapterTitles', 'appearanceCount', 'confidence'])

function withEdits<Row extends ReviewRow>(incoming: Row, edited: Row, baseline: Row | undefined): Row {
  function isKept(field: keyof Row & string): boolean {
    if (TARGET_FIELDS.includes(field) && edited.targetEdited === false) return false
    if (baseline) return !isSameValue(edited[field], baseline[field])
    if (field === 'importance') return rankOf(edited[field]) > rankOf(incoming[field])
    return field !== 'selected' && !OWNED_BY_EXTRACTION.has(field)
  }
  const row = { ...incoming }
  for (const field in edited) if (isKept(field)) row[field] = edited[field]
  // A draft of an earlier version does not say who made the selection: it is taken as the user's.
  const isUsersChoice = edited.selectedEdited ?? !baseline
  return isUsersChoice ? { ...row, selected: edited.selected, selectedEdited: true } : row
}

/**
 * The incoming rows with what the user changed in the previous ones. The baseline is the publication before, unedited;
 * without one, as after a restart, all of a previous row counts as edited but what only the extraction can know.
 */
export function preserveExtractionEdits<Row extends ReviewRow>(
  incoming: readonly Row[],
  previous: readonly Row[] = [],
  baseline: readonly Row[] = [],
): Row[] {
  const edited = new Map(previous.map((row) => [row.key, row]))
  const unedited = new Map(baseline.map((row) => [row.key, row]))
  return incoming.map((row) => {
    const held = edited.get(row.key)
    return held ? withEdits(row, held, unedited.get(row.key)) : row
  })
}
