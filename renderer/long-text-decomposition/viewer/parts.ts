// The parts into which the viewer divides a result.
import { asRecord, asText, groupBy, isRecord, recordList, trimmedList, type UnknownRecord } from '@shared/values'
import { EVIDENCE_KEYS, holdsObjects, labelOf, titleOf } from './fields'
import { INTERNAL_KEYS } from './vocabulary'

const MAX_GROUP_ITEMS = 100
export const MAX_PREVIEW_LENGTH = 120_000

export const structuredText = (data: unknown) => (JSON.stringify(data, null, 2) ?? '').slice(0, MAX_PREVIEW_LENGTH)

export function readingCardsOf(data: unknown) {
  const { type, cards } = asRecord(data)
  const titled = (type === 'reading-batch' ? recordList(cards) : []).map((card) => ({
    card,
    title: asText(card.chapterTitle) || '正文',
  }))
  const namesakes = groupBy(titled, ({ title }) => title)
  return titled.map(({ card, title }, index) => ({
    card,
    value: `${index}`,
    label: namesakes.get(title)?.length === 1 ? title : `${title} · 范围 ${index + 1}`,
  }))
}

/** An integration keeps its content one level down, in the most finished form that it has. */
function contentOf(data: UnknownRecord): UnknownRecord {
  const { output, analysis, assetPayload } = data
  return { ...data, ...asRecord(output), ...asRecord(assetPayload), ...asRecord(analysis) }
}

function identityWarnings(data: UnknownRecord, names: ReadonlyMap<string, string>): string[] {
  return recordList(asRecord(data.assetReviewSidecar).unresolvedClusters).map(({ entityIds, reason }) => {
    const who = new Set(trimmedList(entityIds).flatMap((id) => names.get(id) ?? []))
    return [[...who].join('、'), asText(reason)].filter(Boolean).join('：')
  })
}

function namesIn(content: UnknownRecord): Map<string, string> {
  const listed = Object.values(content).flatMap(recordList)
  const names = new Map(listed.map((item) => [asText(item.id), titleOf(item, '')]))
  for (const { path, entityId } of recordList(asRecord(content.assetReviewSidecar).candidateIdentities)) {
    const [group = '', index] = asText(path).split('.')
    names.set(asText(entityId), titleOf(recordList(content[group])[Number(index)], ''))
  }
  return new Map([...names].filter(([id, name]) => id && name))
}

export function resultParts(data: unknown) {
  const content = contentOf(asRecord(data))
  const names = namesIn(content)
  const isPackage = content.type === 'coordinator' || content.type === 'reading-block'
  const nameOf = (id: unknown, fallback = '关联待核实') => names.get(asText(id)) ?? fallback
  return {
    overview: isPackage ? '这一批已完成，内容在它的各个步骤里。' : isRecord(data) ? content : data,
    names,
    evidence: new Map(recordList(content.evidence).map((item) => [asText(item.id), item])),
    reviewNotes: trimmedList(content.reviewNotes),
    warnings: identityWarnings(content, names),
    rejected: recordList(content.rejectedDecisions).map(({ decision, message }) => {
      const { fromMentionId, toMentionId } = asRecord(decision)
      return `${nameOf(fromMentionId)} → ${nameOf(toMentionId)}：${asText(message)}`
    }),
    groups: Object.entries(content).flatMap(([key, list]) => {
      if (!holdsObjects(list) || INTERNAL_KEYS.has(key) || EVIDENCE_KEYS.has(key)) return []
      const label = labelOf(key)
      const count = list.length >= MAX_GROUP_ITEMS ? `前 ${MAX_GROUP_ITEMS}` : list.length
      const items = list
        .slice(0, MAX_GROUP_ITEMS)
        .map((item, at) => ({ item, title: titleOf(item, `${label} ${at + 1}`) }))
      return { key, title: `${label} ${count} 条`, items }
    }),
    excluded: recordList(content.excludedEntities).map(
      ({ entityId, name, reason }, at) => `${asText(name) || nameOf(entityId, `条目 ${at + 1}`)}：${asText(reason)}`,
    ),
  }
}
