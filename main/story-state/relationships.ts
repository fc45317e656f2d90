// A relationship is what the chapters have told of it, one after the other. Its row says where it stands after the last.
import { cellText, type Row } from '@main/workspace/rows/codec'
import { asRecord, asText, finiteNumber, isSameValue, parseJson, scalarTextList } from '@shared/values'
import { storedList, storedTexts } from './rows'

export interface RelationshipStep {
  /** 0 for what no known chapter has told. */
  chapter: number
  /** Empty when the chapter leaves it as it is. */
  status: string
  tensions: string[]
}

/** The cells of the row that follow from its steps. */
export function relationshipAfter(steps: readonly RelationshipStep[]) {
  const inOrder = steps.toSorted((first, second) => first.chapter - second.chapter)
  return {
    current_status: inOrder.findLast(({ status }) => status)?.status ?? '初识',
    tension_points_json: JSON.stringify([...new Set(inOrder.flatMap(({ tensions }) => tensions))]),
    last_interaction_chapter: inOrder.at(-1)?.chapter || null,
    steps_json: JSON.stringify(inOrder),
  }
}

export function relationshipSteps(row: Row): RelationshipStep[] {
  const steps = storedList(row.steps_json)
    .map(asRecord)
    .map(({ chapter, status, tensions }) => ({
      chapter: finiteNumber(chapter) ?? 0,
      status: asText(status),
      tensions: scalarTextList(tensions),
    }))
  const { current_status, tension_points_json } = relationshipAfter(steps)
  const tensions = storedTexts(row.tension_points_json)
  const leadThere = current_status === row.current_status && isSameValue(parseJson(tension_points_json), tensions)
  // Another machine sends where a relationship stands, and not how it got there.
  return steps.length > 0 && leadThere ? steps : [{ chapter: 0, status: cellText(row.current_status), tensions }]
}
