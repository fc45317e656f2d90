import { asRecord, isRecord, trimmedText } from '@shared/values'

/** Fields that nobody writes by hand. */
const MADE_BY_ITSELF =
  /^(?:id|key|avatar|cover|status|mimeType|former(?:Names|Families)|.*(?:Ids?|At|Hash|[Uu]rl|[Pp]aths?|[Ii]mages?))$/

/** What somebody has written in a record, or in the named field of one. */
export function textsIn(value: unknown, field = ''): string[] {
  if (MADE_BY_ITSELF.test(field)) return []
  if (typeof value === 'string') return value.trim() ? [value.trim()] : []
  if (Array.isArray(value)) return value.flatMap((entry) => textsIn(entry, field))
  return isRecord(value) ? Object.entries(value).flatMap(([name, member]) => textsIn(member, name)) : []
}

export function nameOfRecord(payload: unknown): string {
  const { name, title } = asRecord(payload)
  return trimmedText(name, 60) || trimmedText(title, 60)
}
