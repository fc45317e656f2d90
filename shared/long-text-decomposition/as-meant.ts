// Slips of form in a model's answer. Every answer that is refused for one is paid for a second time.
import { z } from 'zod'
import { readFlag, readLines, readShare, readTags } from '../ai/reply-values'
import { parseUnitNumberToken } from '../text/unit-numbers'
import { finiteNumber, isRecord, parseJson } from '../values'

type Issue = z.core.$ZodIssue

/** Deeper than any schema nests its lists, and one more for a choice that must not stay open. */
const MAX_PASSES = 6
const LONGEST_LIST_IN_ONE_TEXT = 60
/** Of the choices that must be made, these say least. */
const OPEN_CHOICES = ['unknown', 'unspecified', 'other', 'minor']

function listMeantBy(value: unknown): unknown[] {
  if (value === null) return []
  const written = typeof value === 'string' ? parseJson(value) : undefined
  if (Array.isArray(written)) return written
  return typeof value === 'string' && value.length <= LONGEST_LIST_IN_ONE_TEXT ? readTags(value) : [value]
}

/** "0.9", "85%" and 第三章. What says more stays as it is. */
function numberMeant(value: unknown): unknown {
  const [, amount = ''] = (typeof value === 'string' && /^\s*第?\s*([^\s%]+?)\s*[%章集]?\s*$/.exec(value)) || []
  return finiteNumber(amount) ?? parseUnitNumberToken(amount) ?? value
}

const spelling = (value: unknown) =>
  String(value)
    .toLowerCase()
    .replace(/[\s_-]/g, '')

/** A word that none of the choices knows leaves it open. */
function choiceMeant(value: unknown, choices: readonly unknown[]): unknown {
  const isMeant = (option: unknown) =>
    value === undefined
      ? choices.length === 1 || OPEN_CHOICES.some((open) => open === option)
      : spelling(option) === spelling(value)
  return choices.find(isMeant)
}

function valueMeant(value: unknown, issue: Issue): unknown {
  if (issue.code === 'invalid_value') return choiceMeant(value, issue.values)
  if (issue.code === 'unrecognized_keys' && isRecord(value)) {
    return Object.fromEntries(Object.entries(value).filter(([key]) => !issue.keys.includes(key)))
  }
  // 85 of a share is 0.85.
  if (issue.code === 'too_big' && issue.origin === 'number' && issue.maximum === 1) return readShare(value) ?? value
  // What was left out may be half of the answer.
  if (issue.code !== 'invalid_type' || value === undefined) return value
  const written = typeof value === 'string' ? parseJson(value) : undefined
  switch (issue.expected) {
    case 'array':
      return listMeantBy(value)
    case 'string':
      return readLines(value)
    case 'number':
      return numberMeant(value)
    case 'boolean':
      return typeof value === 'string' ? readFlag(value) : value
    default:
      return isRecord(written) ? written : value
  }
}

function mended(data: unknown, issue: Issue, [key, ...rest]: readonly PropertyKey[]): unknown {
  if (key === undefined) return valueMeant(data, issue)
  if (Array.isArray(data)) return data.map((entry, index) => (index === key ? mended(entry, issue, rest) : entry))
  return isRecord(data) ? { ...data, [key]: mended(data[String(key)], issue, rest) } : data
}

/** Where the schema is but a list under its name, models leave the name out. */
function withListName(schema: z.ZodType, given: unknown): unknown {
  const [name = '', ...others] = schema instanceof z.ZodObject ? Object.keys(schema.shape) : []
  const isNameless = Array.isArray(given) || (isRecord(given) && !(name in given))
  return name && others.length === 0 && isNameless ? { [name]: [given].flat() } : given
}

const NAMES_OF_LISTS: Record<string, RegExp> = {
  characters: /^(?:人物|角色|people|persons)$/i,
  scenes: /^(?:场景|地点|locations|places)$/i,
  props: /^(?:道具|物品|物件|items|objects)$/i,
}

/** A list that the schema doesn't know would pass for none. */
function withOwnListNames(schema: z.ZodType, given: unknown): unknown {
  if (schema instanceof z.ZodDefault || schema instanceof z.ZodOptional)
    return withOwnListNames(schema.unwrap() as z.ZodType, given)
  if (schema instanceof z.ZodArray && Array.isArray(given))
    return given.map((entry) => withOwnListNames(schema.element as z.ZodType, entry))
  if (!(schema instanceof z.ZodObject) || !isRecord(given)) return given
  const { shape } = schema
  const nameOf = (key: string) =>
    key in shape ? key : (Object.keys(shape).find((name) => !(name in given) && NAMES_OF_LISTS[name]?.test(key)) ?? key)
  return Object.fromEntries(
    Object.entries(given).map(([key, member]) => {
      const name = nameOf(key)
      return [name, shape[name] ? withOwnListNames(shape[name], member) : member]
    }),
  )
}

/** The answer as the schema has it, as far as its meaning is plain. What is left is for the schema to refuse. */
export function asMeant(schema: z.ZodType, given: unknown): unknown {
  let data = withOwnListNames(schema, withListName(schema, given))
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    const { error } = schema.safeParse(data)
    if (!error) break
    data = error.issues.reduce((whole, issue) => mended(whole, issue, issue.path), data)
  }
  return data
}
