import { readTags } from '@shared/ai/reply-values'
import { isRecord, parseJson } from '@shared/values'
import type { z } from 'zod'

type Issue = z.core.$ZodIssue

/** Deeper than any schema nests its lists. */
const MAX_PASSES = 5
const LONGEST_LIST_IN_ONE_TEXT = 60

function listMeantBy(value: unknown): unknown[] {
  const written = typeof value === 'string' ? parseJson(value) : undefined
  if (Array.isArray(written)) return written
  return typeof value === 'string' && value.length <= LONGEST_LIST_IN_ONE_TEXT ? readTags(value) : [value]
}

function valueMeant(value: unknown, issue: Issue): unknown {
  // Every choice may be left open; a word that none of them knows leaves it so.
  if (issue.code === 'invalid_value') return undefined
  if (issue.code !== 'invalid_type' || value === undefined || value === null) return value
  if (issue.expected === 'array') return listMeantBy(value)
  const written = issue.expected === 'object' && typeof value === 'string' ? parseJson(value) : undefined
  return isRecord(written) ? written : value
}

function mended(data: unknown, issue: Issue, [key, ...rest]: readonly PropertyKey[]): unknown {
  if (key === undefined) return valueMeant(data, issue)
  if (Array.isArray(data)) return data.map((entry, index) => (index === key ? mended(entry, issue, rest) : entry))
  return isRecord(data) ? { ...data, [key]: mended(data[String(key)], issue, rest) } : data
}

/** Takes one entry for a list, and JSON in a text for what it says. What is refused all the same is named as it was given. */
export function parseSubmission<T>(schema: z.ZodType<T>, given: unknown): T {
  let data = given
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const parsed = schema.safeParse(data)
    if (parsed.success) return parsed.data
    data = parsed.error.issues.reduce((whole, issue) => mended(whole, issue, issue.path), data)
  }
  return schema.parse(given)
}
