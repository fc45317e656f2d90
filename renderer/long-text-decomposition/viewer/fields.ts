// Turns any saved value into labelled texts. All of it is a model's text, and is only ever shown as text.
import { resolveKnowledgeSourceTypeLabel } from '@shared/knowledge/labels'
import { asText, isRecord, type UnknownRecord } from '@shared/values'
import { FIELD_LABELS, INTERNAL_KEYS, VALUE_LABELS } from './vocabulary'

const EVIDENCE = '原文证据'
export const EVIDENCE_KEYS = new Set(['evidence', 'evidences', 'sourceRefs', 'quotes'])

interface ResultField {
  key: string
  label: string
  value: string
  /** Set for evidence, which is shown folded. */
  evidenceTitle?: string
}

export interface FieldContext {
  /** Of entities and of evidence, by id. */
  names: ReadonlyMap<string, string>
  evidence: ReadonlyMap<string, UnknownRecord>
  hideConfidence?: boolean
  compactReading?: boolean
}

export const labelOf = (key: string) => FIELD_LABELS.get(key) ?? key
export const holdsObjects = (value: unknown): value is unknown[] => Array.isArray(value) && value.some(isRecord)
const plainText = (value: unknown) => String(value ?? '')
const indented = (lines: string[]) => lines.map((line) => `  ${line}`)

export function titleOf(item: unknown, fallback: string): string {
  if (!isRecord(item)) return fallback
  return [item.name, item.title, item.label, item.question].map((text) => asText(text)).find(Boolean) ?? fallback
}

const isUnspecified = (value: unknown) =>
  isRecord(value) && value.basis === 'unspecified' && !value.description && !value.name

function isHidden(key: string, value: unknown, { hideConfidence, compactReading }: FieldContext): boolean {
  if (value === null || value === undefined || value === '' || (Array.isArray(value) && !value.length)) return true
  // A scene's or a prop's type is a word of the story; a record's own type is a code.
  if (INTERNAL_KEYS.has(key)) return key !== 'type' || /^[\w-]+$/.test(plainText(value))
  if (key === 'confidence' && hideConfidence) return true
  if (!compactReading) return false
  return (
    /^(importance|assetEligible|basis|confidence)$/.test(key) || (/^(age|voice)$/.test(key) && isUnspecified(value))
  )
}

function readable(key: string, value: unknown, { names }: FieldContext): string {
  if (key === 'assetEligible') return value === true ? '可作为入库候选，仍需审核' : '本卡暂不推荐入库，待人工判断'
  if (key === 'complete') return value === true ? '已完成' : '尚未完成'
  if (key === 'confidence' && typeof value === 'number') return `${Math.round(value * 100)}%`
  if (typeof value === 'boolean') return value ? '是' : '否'
  if (typeof value !== 'string') return plainText(value)
  if (key === 'sourceType') return resolveKnowledgeSourceTypeLabel(value)
  if (/Ids?$/.test(key)) return names.get(value) ?? '关联待核实'
  return VALUE_LABELS.get(key === 'narrativeLayer' ? 'layer' : key)?.get(value) ?? value
}

function evidenceText(item: unknown): string {
  return isRecord(item) ? asText(item.quote ?? item.snippet ?? item.excerpt ?? item.text ?? item.reason) : asText(item)
}

/** With `skipGroups`, lists of objects are left to the viewer's groups. Evidence comes last, each piece once. */
export function resultFields(data: unknown, context: FieldContext, skipGroups = false): ResultField[] {
  if (!isRecord(data)) return [{ key: 'text', label: '', value: plainText(data) }]
  const evidence = new Map<string, ResultField>()

  function addEvidence(key: string, item: unknown): void {
    const value = evidenceText(item)
    const { id, chapterTitle } = isRecord(item) ? item : ({} as UnknownRecord)
    const identity = asText(id) || value
    if (value && !evidence.has(identity))
      evidence.set(identity, { key, label: EVIDENCE, value, evidenceTitle: asText(chapterTitle) || EVIDENCE })
  }

  /** Takes the evidence out on the way. */
  function shownEntries(record: UnknownRecord, path: string): [string, unknown][] {
    return Object.entries(record).filter(([key, value]) => {
      if (isHidden(key, value, context)) return false
      if (/evidenceIds$/i.test(key) && Array.isArray(value))
        for (const id of value) addEvidence(`evidence-${id}`, context.evidence.get(id))
      else if (EVIDENCE_KEYS.has(key))
        for (const [index, item] of [value].flat().entries()) addEvidence(`${path}${key}-${index}`, item)
      else return true
      return false
    })
  }

  const simpleText = (key: string, value: unknown) =>
    [value]
      .flat()
      .map((one) => readable(key, one, context))
      .join('；')
  const itemLabel = (key: string, item: unknown, index: number) => `${labelOf(key)} · ${titleOf(item, `${index + 1}`)}`

  function lines(key: string, item: unknown, path: string): string[] {
    if (!isRecord(item)) return [readable(key, item, context)]
    if (isUnspecified(item)) return ['原文未明确，待核实']
    return shownEntries(item, path).flatMap(([inner, value]) => {
      if (holdsObjects(value))
        return value.flatMap((one, index) => [
          itemLabel(inner, one, index),
          ...indented(lines(inner, one, `${path}${inner}.${index}.`)),
        ])
      if (isRecord(value)) return [`${labelOf(inner)}：`, ...indented(lines(inner, value, `${path}${inner}.`))]
      return `${labelOf(inner)}：${simpleText(inner, value)}`
    })
  }

  function fieldsOf([key, value]: [string, unknown]): ResultField[] {
    const label = labelOf(key)
    if (holdsObjects(value))
      return (skipGroups ? [] : value).map((item, index) => ({
        key: `${key}-${index}`,
        label: itemLabel(key, item, index),
        value: lines(key, item, `${key}.${index}.`).join('\n'),
      }))
    if (isRecord(value)) return [{ key, label, value: lines(key, value, `${key}.`).join('\n') }]
    const isQuote = !Array.isArray(value) && /quote|excerpt|snippet|evidence/i.test(key)
    return [{ key, label, value: simpleText(key, value), ...(isQuote && { evidenceTitle: EVIDENCE }) }]
  }

  const fields = shownEntries(data, '').flatMap(fieldsOf)
  return [...fields.filter(({ value }) => value), ...evidence.values()]
}
