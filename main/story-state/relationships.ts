// A relationship is what the chapters have told of it, one after the other. Its row says where it stands after the last.
import { cellText, type Row } from '@main/workspace/rows/codec'
import type { RelationshipUpdate } from '@shared/story-state/delta'
import type { RelationshipState } from '@shared/story-state/types'
import { exchangeTexts } from '@shared/story-state/wordings'
import {
  asRecord,
  asText,
  finiteNumber,
  groupBy,
  isSameValue,
  parseJson,
  scalarTextList,
  uniqueId,
  uniqueTrimmedList,
} from '@shared/values'
import { RELATIONSHIPS, type Rows, storedList, storedTexts } from './rows'

interface RelationshipStep {
  /** 0 for what no known chapter has told. */
  chapter: number
  /** Empty when the chapter leaves it as it is. */
  status: string
  tensions: string[]
  /** Of earlier chapters, in the words of this one. */
  resolved: string[]
}

/** A chapter may tell of a relationship twice, under two names or keys. */
function withStep(steps: readonly RelationshipStep[], step: RelationshipStep): RelationshipStep[] {
  const told = steps.find(({ chapter }) => chapter === step.chapter)
  if (!told) return [...steps, step]
  const joined = {
    chapter: step.chapter,
    status: uniqueTrimmedList([told.status, step.status]).join('、'),
    tensions: uniqueTrimmedList([...told.tensions, ...step.tensions]),
    resolved: uniqueTrimmedList([...told.resolved, ...step.resolved]),
  }
  return steps.map((other) => (other === told ? joined : other))
}

const inOrderOf = (steps: readonly RelationshipStep[]) =>
  steps.toSorted((first, second) => first.chapter - second.chapter)

/** Stands in the row until a chapter tells of a change. Mother and son have not met just now. */
const UNTOLD_STATUS = '初识'

/** Empty where the chapters have told of a quarrel, but not of how the two stand. */
export const toldStatus = (steps: readonly RelationshipStep[]): string =>
  inOrderOf(steps).findLast(({ status }) => status)?.status ?? ''

/** Those whose own words still say where the two stand. */
export const stepsThatHold = (
  steps: readonly RelationshipStep[],
  { currentStatus, tensionPoints }: Pick<RelationshipState, 'currentStatus' | 'tensionPoints'>,
): RelationshipStep[] =>
  steps.filter(
    ({ status, tensions }) =>
      (status && status === currentStatus) || tensions.some((tension) => tensionPoints.includes(tension)),
  )

/** The cells of the row that follow from its steps. */
export function relationshipAfter(steps: readonly RelationshipStep[]) {
  const inOrder = inOrderOf(steps)
  return {
    current_status: toldStatus(steps) || UNTOLD_STATUS,
    tension_points_json: JSON.stringify(
      inOrder.reduce<string[]>((held, { tensions, resolved }) => exchangeTexts(held, resolved, tensions), []),
    ),
    last_interaction_chapter: inOrder.at(-1)?.chapter || null,
    steps_json: JSON.stringify(inOrder),
  }
}

export function relationshipSteps(row: Row): RelationshipStep[] {
  const steps = storedList(row.steps_json)
    .map(asRecord)
    .map(({ chapter, status, tensions, resolved }) => ({
      chapter: finiteNumber(chapter) ?? 0,
      status: asText(status),
      tensions: scalarTextList(tensions),
      resolved: scalarTextList(resolved),
    }))
  const { current_status, tension_points_json } = relationshipAfter(steps)
  const tensions = storedTexts(row.tension_points_json)
  const leadThere = current_status === row.current_status && isSameValue(parseJson(tension_points_json), tensions)
  if (steps.length > 0 && leadThere) return steps
  // Another machine sends where a relationship stands, and not how it got there.
  const status = cellText(row.current_status)
  return [{ chapter: 0, status: status === UNTOLD_STATUS ? '' : status, tensions, resolved: [] }]
}

const isBetween = ({ participant_a, participant_b }: Row, people: readonly unknown[]) =>
  people.includes(participant_a) && people.includes(participant_b)

const pairsOf = (people: readonly string[]) =>
  people.flatMap((one, at) => people.slice(at + 1).map((other) => [one, other]))

/** Models give one key to several relationships, or another one each time: they are not shown the keys. */
function tell(rows: Rows, chapter: number, update: RelationshipUpdate): void {
  const { relationship_id, participants, status_change, new_tension_points, resolved_tension_points } = update
  const named = rows.find(RELATIONSHIPS, { relationship_id })
  const isMeant = participants?.length !== 2 || (named && isBetween(named, participants))
  const stored = isMeant ? named : rows.all(RELATIONSHIPS).find((row) => isBetween(row, participants))
  const step = {
    chapter,
    status: status_change?.to ?? '',
    tensions: new_tension_points,
    resolved: resolved_tension_points,
  }
  const row = relationshipAfter(withStep(stored ? relationshipSteps(stored) : [], step))
  if (stored) {
    rows.update(RELATIONSHIPS, { relationship_id: stored.relationship_id, ...row })
  } else if (participants) {
    const [participant_a, participant_b] = participants
    const key = named ? uniqueId('relationship') : relationship_id
    rows.insert(RELATIONSHIPS, { relationship_id: key, ...row, participant_a, participant_b })
  }
}

export function tellRelationships(
  rows: Rows,
  chapter: number,
  updates: readonly RelationshipUpdate[],
  personOf: (name: string) => string,
): void {
  const isOfMany = ({ participants = [] }: RelationshipUpdate) => participants.length > 2
  for (const update of updates.filter((told) => !isOfMany(told))) tell(rows, chapter, update)
  // What holds for three says little of two who have a story of their own.
  for (const update of updates.filter(isOfMany)) {
    const people = [...new Set(update.participants?.map(personOf))]
    const known = rows.all(RELATIONSHIPS).map(({ participant_a, participant_b }) => ({
      participant_a: personOf(cellText(participant_a)),
      participant_b: personOf(cellText(participant_b)),
    }))
    for (const participants of pairsOf(people)) {
      if (known.some((row) => isBetween(row, participants))) continue
      tell(rows, chapter, { ...update, relationship_id: uniqueId('relationship'), participants })
    }
  }
}

/** Whom a name means there. */
export interface Self {
  /** 鬼医, but 林晚 for her 小晚. */
  name: string
  /** By the name on the card. */
  person: string
}

/**
 * The relationships as they are known by now: names that turn out to mean one have one relationship, and there is none
 * between two names of one person. The rows keep the names that the chapters use, since a card can lose an alias again.
 */
export function knownRelationships(rows: readonly Row[], selfOf: (name: string) => Self) {
  const told = rows.map((row) => ({
    row,
    selves: [row.participant_a, row.participant_b].map((name) => selfOf(cellText(name))),
  }))
  const isOfTwo = ({ selves: [one, other] }: (typeof told)[number]) => one?.person !== other?.person
  const ties = groupBy(told.filter(isOfTwo), ({ selves }) =>
    selves
      .map(({ name }) => name)
      .sort()
      .join('\n'),
  )
  return [...ties.values()].flatMap((joined) => {
    const [first] = joined
    if (!first) return []
    const steps = joined.flatMap(({ row }) => relationshipSteps(row))
    return { ...first, steps: joined.length > 1 ? steps.reduce(withStep, []) : steps, isJoined: joined.length > 1 }
  })
}
