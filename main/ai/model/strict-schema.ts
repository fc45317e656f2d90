import type { StructuredSchema } from '@shared/ai/generation'
import { isRecord, type UnknownRecord } from '@shared/values'
import { toJSONSchema } from 'zod'

/** Lines that enforce a schema take only one in which every member is required and no other is allowed. */
export function makeDeepSeekStrictResponsesJsonSchema(schema: UnknownRecord): UnknownRecord {
  const members = Object.entries(schema).filter(([name]) => name !== '$schema')
  const copy = Object.fromEntries(members.map(([name, value]) => [name, makeStrict(value)]))
  if (!isRecord(copy.properties)) return copy
  return { ...copy, required: Object.keys(copy.properties), additionalProperties: false }
}

function makeStrict(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(makeStrict)
  return isRecord(value) ? makeDeepSeekStrictResponsesJsonSchema(value) : value
}

export function toStrictJsonSchema(schema: StructuredSchema): UnknownRecord {
  return makeDeepSeekStrictResponsesJsonSchema(toJSONSchema(schema, { target: 'draft-7', io: 'input' }))
}
