// "OpenAI-compatible" servers differ in what they accept. A refused request is asked again with less in it.
import { asText, finiteNumber, recordList, type UnknownRecord, uniqueTrimmedList } from '@shared/values'
import { contentText, toolName } from './request'

/** A task can do without any of these. */
const TUNING_FIELDS = ['thinking', 'reasoning_effort', 'response_format', 'temperature', 'top_p', 'tool_choice']
/** Given up last, since without it no cost is reported. */
const USAGE_FIELD = 'stream_options'
const CAP_FIELDS = ['max_tokens', 'max_completion_tokens']
/** A smaller number in a refusal is a status or a code. */
const LOWEST_NAMED_CAP = 1024
/** Whether a request is too long depends on what is in it. Everything else a server will refuse again. */
const ABOUT_LENGTH = /context/i

/** Answers the request to send in the place of this one, or nothing where it has nothing to change. */
export type Rule = (request: UnknownRecord) => UnknownRecord | undefined

/** Answers what may help against this refusal, if it has anything. */
type Concession = (refusal: string, request: UnknownRecord) => Rule | undefined

const without =
  (fields: string[]): Rule =>
  (request) =>
    fields.every((field) => request[field] === undefined)
      ? undefined
      : Object.fromEntries(Object.entries(request).filter(([field]) => !fields.includes(field)))

const messagesOf = ({ messages }: UnknownRecord) => recordList(messages)

const against =
  (refusal: RegExp, rule: Rule): Concession =>
  (said) =>
    refusal.test(said) ? rule : undefined

const lacksThoughts = (message: UnknownRecord) => Boolean(message.tool_calls && !message.reasoning_content)

/** Of calls whose thoughts are lost, or that another model has made. */
const fillThoughts: Rule = (request) => {
  if (!messagesOf(request).some(lacksThoughts)) return undefined
  const fill = (message: UnknownRecord) =>
    lacksThoughts(message) ? { ...message, reasoning_content: '（略）' } : message
  return { ...request, messages: messagesOf(request).map(fill) }
}

const dropThoughts: Rule = (request) => {
  if (messagesOf(request).every((message) => message.reasoning_content === undefined)) return undefined
  return { ...request, messages: messagesOf(request).map(({ reasoning_content: thoughts, ...message }) => message) }
}

const dropNamedFields: Concession = (refusal) =>
  without([...TUNING_FIELDS, USAGE_FIELD].filter((field) => refusal.includes(field)))

/** Some relays want to know the tools that the history tells of, though none may be called any more. */
const nameToolsOfHistory: Rule = (request) => {
  const names = messagesOf(request).flatMap((message) => recordList(message.tool_calls).map(toolName))
  if (request.tools || names.length === 0) return undefined
  const parameters = { type: 'object', properties: {} }
  const tools = uniqueTrimmedList(names).map((name) => ({ type: 'function', function: { name, parameters } }))
  return { ...request, tools, tool_choice: 'none' }
}

const renameCap: Rule = ({ max_tokens: cap, ...request }) =>
  cap === undefined ? undefined : { ...request, max_completion_tokens: cap }

const capFieldOf = (request: UnknownRecord) => CAP_FIELDS.find((field) => request[field] !== undefined) ?? ''

/** To the limit that the refusal names. */
const lowerCap: Concession = (refusal, refused) => {
  if (!/max\w*tokens/i.test(refusal) || ABOUT_LENGTH.test(refusal)) return undefined
  const cap = finiteNumber(refused[capFieldOf(refused)]) ?? 0
  const named = (refusal.match(/\b\d+\b/g) ?? []).map(Number).filter((n) => n >= LOWEST_NAMED_CAP && n < cap)
  const limit = Math.max(...named)
  return (request) => {
    const field = capFieldOf(request)
    return named.length > 0 && Number(request[field]) > limit ? { ...request, [field]: limit } : undefined
  }
}

const mergeSystemIntoUser: Rule = (request) => {
  const [system, user, ...rest] = messagesOf(request)
  if (system?.role !== 'system' || !asText(user?.content)) return undefined
  const content = `${contentText(system.content)}\n\n${user?.content}`
  return { ...request, messages: [{ role: 'user', content }, ...rest] }
}

const askInOnePiece: Rule = ({ stream_options: usage, ...request }) =>
  request.stream ? { ...request, stream: false } : undefined

const CONCESSIONS: Concession[] = [
  against(/reasoning_content.*(?:passed back|required|missing)/i, fillThoughts),
  against(/reasoning_content(?!.*(?:passed back|required|missing))/i, dropThoughts),
  dropNamedFields,
  against(/tools/i, nameToolsOfHistory),
  against(/max_completion_tokens\W* instead/i, renameCap),
  lowerCap,
  // Where the prompt shares the room with the answer, the server knows best what is left.
  against(/max\w*tokens|context/i, without(CAP_FIELDS)),
  against(/system.{0,20}(?:role|message)|roles must alternate|developer instruction/i, mergeSystemIntoUser),
  against(/\bstream/i, askInOnePiece),
  // Some servers do not say what they object to.
  against(/^/, without([...TUNING_FIELDS, ...CAP_FIELDS])),
  against(/^/, without([USAGE_FIELD])),
]

/** What a server is known to refuse, by model. */
export function createConcessions() {
  const learned = new Map<unknown, Rule[]>()

  return {
    apply: (request: UnknownRecord): UnknownRecord =>
      (learned.get(request.model) ?? []).reduce((plainer, rule) => rule(plainer) ?? plainer, request),

    /** Answers the request to send next, or nothing when there is nothing to offer against this refusal. */
    concede(request: UnknownRecord, refusal: string) {
      for (const concession of CONCESSIONS) {
        const rule = concession(refusal, request)
        const plainer = rule?.(request)
        if (rule && plainer) return { plainer, rules: ABOUT_LENGTH.test(refusal) ? [] : [rule] }
      }
      return undefined
    },

    /** Called once the server has accepted a request: only then was it what the rules have changed. */
    learn(model: unknown, rules: Rule[]): void {
      if (rules.length > 0) learned.set(model, [...(learned.get(model) ?? []), ...rules])
    },
  }
}
