/*
 * Turns schema validation issues into short JSON strings, at most eight of them. Each issue is
 * first reduced to a few capped fields; if its JSON is still over 240 characters, lists lose
 * entries from the end, and then the remaining texts are cut harder.
 */
import { asList, asRecord, asText, type UnknownRecord } from '../values'

const MAX_ISSUES = 8
const MAX_LISTED = 8
const MAX_LENGTH = 240
const LISTS = ['values', 'keys']

const cut = (value: unknown, max: number) => (typeof value === 'string' ? value.slice(0, max) : value)
const isScalar = (value: unknown) => value === null || ['string', 'number', 'boolean'].includes(typeof value)

function detailOf(issue: UnknownRecord): UnknownRecord {
  const detail: UnknownRecord = {
    path: cut(asList(issue.path).map(String).join('.') || '(root)', 72),
    code: cut(asText(issue.code) || 'custom', 48),
  }
  if (typeof issue.expected === 'string') detail.expected = cut(issue.expected, 48)
  for (const name of LISTS.filter((name) => Array.isArray(issue[name]))) {
    // Nested objects and arrays are dropped before counting, so the count covers scalars only.
    const scalars = asList(issue[name]).filter(isScalar)
    detail[name] = scalars.slice(0, MAX_LISTED).map((value) => cut(value, 48))
    if (scalars.length > MAX_LISTED) detail[`${name}Count`] = scalars.length
  }
  for (const name of ['minimum', 'maximum', 'inclusive']) {
    if (typeof issue[name] === 'boolean' || Number.isFinite(issue[name])) detail[name] = issue[name]
  }
  // Path and code are always set, so two keys mean that nothing more specific was found.
  if (Object.keys(detail).length === 2) detail.message = cut(asText(issue.message) || '字段校验失败', 96)
  return detail
}

function formatIssue(issue: unknown): string {
  const detail = detailOf(asRecord(issue))
  const isLong = () => JSON.stringify(detail).length > MAX_LENGTH
  for (const name of LISTS) {
    for (let list = asList(detail[name]); list.length > 1 && isLong(); list = asList(detail[name])) {
      // Keeps the first total: 20 values arrive as 8 with a count of 20, and dropping more leaves
      // it at 20.
      detail[`${name}Count`] ??= list.length
      detail[name] = list.slice(0, -1)
    }
  }
  if (!isLong()) return JSON.stringify(detail)
  const shorter = (value: unknown) => (Array.isArray(value) ? value.map((entry) => cut(entry, 16)) : cut(value, 24))
  return JSON.stringify(Object.fromEntries(Object.entries(detail).map(([key, value]) => [key, shorter(value)])))
}

/** Short enough for the details of a diagnostic. */
export function formatLongTextSchemaIssues(issues: readonly unknown[]): string[] {
  return issues.slice(0, MAX_ISSUES).map(formatIssue)
}
