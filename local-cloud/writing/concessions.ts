// "OpenAI-compatible" servers differ in what they accept. A refused request is asked again with less in it.
import { asText, finiteNumber, recordList, type UnknownRecord } from '@shared/values'
import { contentText } from './request'

/** A task can do without any of these. */
const TUNING_FIELDS = ['thinking', 'reasoning_effort', 'response_format', 'temperature', 'top_p']
/** Given up last, since without it no cost is reported. */
const USAGE_FIELD = 'stream_options'
const CAP_FIELDS = ['max_tokens', 'max_completion_tokens']
/** A smaller number in a refusal is a status or a code. */
const LOWEST_NAMED_CAP = 1024

/** Answers the request to send next, or nothing when it has nothing to offer against this refusal. */
type Concession = (request: UnknownRecord, refusal: string) => UnknownRecord | undefined

function without(request: UnknownRecord, fields: string[]): UnknownRecord | undefined {
  if (fields.every((field) => request[field] === undefined)) return undefined
  return Object.fromEntries(Object.entries(request).filter(([field]) => !fields.includes(field)))
}

const dropNamedFields: Concession = (request, refusal) =>
  without(
    request,
    [...TUNING_FIELDS, USAGE_FIELD].filter((field) => refusal.includes(field)),
  )

const renameCap: Concession = ({ max_tokens: cap, ...request }, refusal) =>
  cap !== undefined && /max_completion_tokens\W* instead/i.test(refusal)
    ? { ...request, max_completion_tokens: cap }
    : undefined

/** To the limit that the refusal names. Where the prompt shares that room, the server knows best what is left. */
const lowerCap: Concession = (request, refusal) => {
  const field = CAP_FIELDS.find((name) => request[name] !== undefined)
  if (!field || !/max\w*tokens|context/i.test(refusal)) return undefined
  const cap = finiteNumber(request[field]) ?? 0
  const named = (refusal.match(/\b\d+\b/g) ?? []).map(Number).filter((n) => n >= LOWEST_NAMED_CAP && n < cap)
  if (named.length === 0 || /context/i.test(refusal)) return without(request, CAP_FIELDS)
  return { ...request, [field]: Math.max(...named) }
}

const mergeSystemIntoUser: Concession = (request, refusal) => {
  const [system, user, ...rest] = recordList(request.messages)
  if (system?.role !== 'system' || !asText(user?.content)) return undefined
  if (!/system.{0,20}(role|message)|roles must alternate/i.test(refusal)) return undefined
  const content = `${contentText(system.content)}\n\n${user?.content}`
  return { ...request, messages: [{ role: 'user', content }, ...rest] }
}

/** Some servers do not say what they object to. */
const dropAllOptional: Concession = (request) =>
  without(request, [...TUNING_FIELDS, ...CAP_FIELDS]) ?? without(request, [USAGE_FIELD])

const CONCESSIONS = [dropNamedFields, renameCap, lowerCap, mergeSystemIntoUser, dropAllOptional]

/** Every concession takes something away, so they come to an end. */
export function concede(request: UnknownRecord, refusal: string): UnknownRecord | undefined {
  for (const concession of CONCESSIONS) {
    const next = concession(request, refusal)
    if (next) return next
  }
  return undefined
}
