// The answers of the long-text requests that have no tools.
import { UNKNOWN_AGE, UNKNOWN_VOICE } from '@shared/long-text-decomposition/reading/card'
import { asList, asRecord, asText, groupBy, recordList, type UnknownRecord } from '@shared/values'
import type { RecordedRequest } from '../../recorder'
import { sampleIntegration } from './integration'
import { materialOf, SAMPLE_NAMES, sampleText } from './material'

/**
 * Builds a card whose parts refer to one another by fixed ids: characters, scenes, props and the
 * event cite evidence e1, and the event names c1, s1 and p1. Changing an id in one place means
 * changing it wherever it is cited.
 */
function readingCard({ chunk, sourceSegments }: UnknownRecord) {
  const summary = sampleText(`第${asRecord(chunk).chapterNumber}章梗概`)
  const card = { type: 'reading-card', schemaVersion: 1, complete: true, summary }
  // Only the first segment decides: if its text is missing or blank, the card keeps its summary
  // but has nothing in its lists.
  if (!asText(recordList(sourceSegments)[0]?.text).trim()) {
    return { ...card, evidence: [], characters: [], scenes: [], props: [] }
  }
  const grounds = { evidenceIds: ['e1'], layer: 'present', basis: 'explicit', confidence: 0.9 }
  const eligible = { assetEligible: true, exclusionReason: '' }
  const entry = (id: string, name: string) => ({ id, name, aliases: [], description: sampleText(name), ...grounds })
  const thing = { type: '示例', visualDescription: '', importance: 'core', ...eligible }
  const looks = { form: 'human', assetKind: 'individual', age: UNKNOWN_AGE, voice: UNKNOWN_VOICE, appearances: [] }
  const part = { role: '示例：主角', tags: ['示例'], importance: 'main', ...eligible }
  const place = { familyId: '', familyRole: '', stateLabel: '', timeState: '', spatialArrangement: '' }
  const object = { physicalIdentity: '', holderId: '', sceneId: '', state: '', storyFunction: '' }
  const event = { id: 'v1', title: '示例事件', description: sampleText('示例事件'), cause: '', result: '' }
  return {
    ...card,
    evidence: [{ id: 'e1', sourceIds: ['p0001'] }],
    characters: [{ ...entry('c1', SAMPLE_NAMES.characters), ...looks, ...part }],
    scenes: [{ ...entry('s1', SAMPLE_NAMES.scenes), ...thing, ...place }],
    props: [{ ...entry('p1', SAMPLE_NAMES.props), ...thing, ...object }],
    events: [{ ...event, characterIds: ['c1'], sceneIds: ['s1'], propIds: ['p1'], ...grounds }],
  }
}

/** Joins each mention with the one before it that has the same name. */
function registryDecisions({ mentions }: UnknownRecord) {
  // The kind is part of the key, so a character and a prop of the same name stay apart.
  const namesakes = groupBy(recordList(mentions), ({ kind, name }) => `${kind}:${name}`)
  // Dropping the first member shifts the index by one, so members[at] is the mention just before
  // "to". Mentions m1, m2 and m3 of one name give m1 to m2 and m2 to m3; a name that occurs once
  // gives no decision.
  const decisions = [...namesakes.values()].flatMap((members) =>
    members.slice(1).map((to, at) => ({
      fromMentionId: members[at]?.id,
      toMentionId: to.id,
      relation: 'same',
      evidenceIds: [asList(members[at]?.evidenceIds)[0], asList(to.evidenceIds)[0]],
      reason: '【示例】同名',
    })),
  )
  return { decisions }
}

const ANSWERS = new Map<string, (material: UnknownRecord) => unknown>([
  ['long-text-reading', readingCard],
  ['long-text-registry', registryDecisions],
  ['long-text-integration', sampleIntegration],
])

/**
 * Answers undefined for a task outside long text, which leaves it to the caller. A long-text task
 * without an entry in the map gets the fixed sentence instead of JSON, and its request body is
 * then not read at all.
 */
export function sampleLongTextAnswer({ taskType, body }: Pick<RecordedRequest, 'taskType' | 'body'>) {
  if (!taskType.startsWith('long-text-')) return undefined
  const answer = ANSWERS.get(taskType)?.(materialOf(asRecord(body.requestBody)))
  return answer ? JSON.stringify(answer) : '【示例】已提交。'
}
