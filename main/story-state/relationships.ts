// A relationship is what the chapters have told of it, one after the other. Its row says where it stands after the last.
import { cellText, type Row } from '@main/workspace/rows/codec'
import type { RelationshipUpdate } from '@shared/story-state/delta'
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

export interface RelationshipStep {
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

/** The cells of the row that follow from its steps. */
export function relationshipAfter(steps: readonly RelationshipStep[]) {
  const inOrder = steps.toSorted((first, second) => first.chapter - second.chapter)
  return {
    current_status: inOrder.findLast(({ status }) => status)?.status ?? '初识',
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
  // Another machine sends where a relationship stands, and not how it got there.
  return steps.length > 0 && leadThere
    ? steps
    : [{ chapter: 0, status: cellText(row.current_status), tensions, resolved: [] }]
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

export function tellRelationships(rows: Rows, chapter: number, updates: readonly RelationshipUpdate[]): void {
  const isOfMany = ({ participants = [] }: RelationshipUpdate) => participants.length > 2
  for (const update of updates.filter((told) => !isOfMany(told))) tell(rows, chapter, update)
  // What holds for three says little of two who have a story of their own.
  for (const update of updates.filter(isOfMany)) {
    const known = rows.all(RELATIONSHIPS)
    for (const participants of pairsOf(update.participants ?? [])) {
      if (known.some((row) => isBetween(row, participants))) continue
      tell(rows, chapter, { ...update, relationship_id: uniqueId('relationship'), participants })
    }
  }
}

/** Two names may turn out to mean one person: then two relationships are one, and there is none between them. */
export function renameInRelationships(rows: Rows, nameOf: (name: string) => string): void {
  const peopleOf = ({ participant_a, participant_b }: Row) =>
    [participant_a, participant_b].map((name) => nameOf(cellText(name)))
  for (const [, ties] of groupBy(rows.all(RELATIONSHIPS), (row) => peopleOf(row).sort().join('\n'))) {
    const [first, ...others] = ties
    if (!first) continue
    const [participant_a, participant_b] = peopleOf(first)
    const gone = participant_a === participant_b ? ties : others
    for (const { relationship_id } of gone) rows.remove(RELATIONSHIPS, { relationship_id })
    if (participant_a === participant_b) continue
    const after = others.length > 0 && relationshipAfter(ties.flatMap(relationshipSteps).reduce(withStep, []))
    rows.update(RELATIONSHIPS, { relationship_id: first.relationship_id, ...after, participant_a, participant_b })
  }
}
