// What the agents of an asset job hand in. It is made from their material, so it passes the checks of a real answer.
import {
  asList,
  asRecord,
  asText,
  choice,
  groupBy,
  recordList,
  slicesOf,
  trimmedList,
  type UnknownRecord,
} from '@shared/values'
import type { RecordedRequest } from '../../recorder'
import { materialOf, SAMPLE_NAMES, sampleText, workOf } from './material'

const MAX_ITEMS = 20

const asset = (name: unknown, sources: unknown) => ({ name, description: sampleText(asText(name)), sources })

/** Only the target, and only where a paragraph names it. A word that stands in quotation marks there is its alias. */
function targetedLists(paragraphs: UnknownRecord[], { targetedAsset, targetTopic, searchedAliases }: UnknownRecord) {
  const { name, aliases } = asRecord(targetedAsset)
  const terms = trimmedList([name, ...asList(aliases), ...asList(searchedAliases)])
  const naming = paragraphs.find(({ text }) => terms.some((term) => asText(text).includes(term)))
  if (!naming) return {}
  const quoted = asText(naming.text).match(/(?<=[“「])[^”」\p{P}]{2,6}(?=[”」])/gu) ?? []
  const topic = choice(targetTopic, Object.keys(SAMPLE_NAMES), 'characters')
  return { [topic]: [{ ...asset(name, [naming.id]), aliases: quoted.filter((alias) => alias !== name) }] }
}

function readingCard(chunk: UnknownRecord, material: UnknownRecord) {
  const paragraphs = recordList(chunk.paragraphs).filter(({ text }) => asText(text).trim())
  const [first] = paragraphs
  const lists = Object.entries(SAMPLE_NAMES).map(([topic, name]) => [topic, first ? [asset(name, [first.id])] : []])
  const found = material.targetedAsset ? targetedLists(paragraphs, material) : Object.fromEntries(lists)
  return { chunkId: chunk.chunkId, ...found }
}

/** A checkpoint is named after its chunk. Any other unit reads all its chunks at once. */
function reading(material: UnknownRecord, unitId: string) {
  const chunks = recordList(material.chunks)
  const own = chunks.filter(({ chunkId }) => unitId.endsWith(`:${chunkId}`))
  return { cards: (own.length ? own : chunks).map((chunk) => readingCard(chunk, material)) }
}

/** Sets that share a number make one group: a number may stand only once. */
function registrar({ candidateSets }: UnknownRecord) {
  let groups: string[][] = []
  for (const refs of recordList(candidateSets).map((set) => trimmedList(set.refs))) {
    const touched = groups.filter((group) => group.some((ref) => refs.includes(ref)))
    groups = [...groups.filter((group) => !touched.includes(group)), [...new Set([...touched.flat(), ...refs])]]
  }
  return { groups: groups.map((refs) => ({ refs })) }
}

function integration({ entityGroups, observations, candidates }: UnknownRecord) {
  const entityOf = new Map(recordList(entityGroups).map(({ id, entityId }) => [id, entityId]))
  const groups = groupBy(recordList(candidates ?? observations), (row) => row.entityId ?? entityOf.get(row.id))
  const sourcesOf = (rows: UnknownRecord[]) => rows.map(({ id }) => id)
  return { assets: [...groups.values()].map((rows) => asset(rows[0]?.name, sourcesOf(rows))) }
}

const SUBMISSIONS = new Map<string, (material: UnknownRecord, unitId: string) => unknown>([
  ['long-text-asset-reading', reading],
  ['long-text-registrar', registrar],
  ['long-text-asset-integration', integration],
])

export function sampleLongTextCalls({ taskType, body }: Pick<RecordedRequest, 'taskType' | 'body'>) {
  const request = asRecord(body.requestBody)
  if (taskType === 'long-text-coordinator') {
    const tasks = recordList(workOf(request).units).map(({ id, role }) => ({ unitId: id, subagent_id: role }))
    return [{ name: 'spawn_subagent', arguments: { tasks } }]
  }
  const submission = SUBMISSIONS.get(taskType)
  if (!submission) return []
  const material = materialOf(request)
  const items = trimmedList(workOf(request).unitIds).map((unitId) => ({ unitId, data: submission(material, unitId) }))
  return slicesOf(items, MAX_ITEMS).map((part) => ({ name: 'submit_decomposition', arguments: { items: part } }))
}
