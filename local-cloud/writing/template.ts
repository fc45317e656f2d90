// Finds the form in which a request wants its JSON answer.
import { asList, asRecord, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import { contentText, messagesOf } from './request'

/**
 * The lookahead keeps the brace out of the match, so the match's index plus its length is where
 * the object opens.
 */
const FORMAT_HEADING =
  /(?:返回|输出|JSON ?)(?:格式|结构|模板|必须完整包含)[^\n{]{0,40}[：:]\s*(?:```(?:json)?\s*)?(?=\{)/gi

/** Where the object that opens at `start` closes, one past its brace; 0 when it never does. */
function objectEnd(text: string, start: number): number {
  // A quoted text is one token, so braces inside it do not count: in {"a":"}"} the depth is back
  // at 0 only after the ninth character.
  const tokens = /"(?:\\.|[^"\\\n])*"|[{}]/g
  tokens.lastIndex = start
  let depth = 0
  for (let token = tokens.exec(text); token; token = tokens.exec(text)) {
    if (token[0] === '{') depth++
    if (token[0] === '}' && --depth === 0) return tokens.lastIndex
  }
  return 0
}

/**
 * An object that never closes has the end 0, which leaves an empty slice and so no template. A
 * choice written as true|false is not JSON and has to become true before parsing.
 */
function objectAt(text: string, start: number): unknown {
  return parseJson(text.slice(start, objectEnd(text, start)).replaceAll('true|false', 'true'))
}

function announcedTemplate(text: string): unknown {
  const heading = [...text.matchAll(FORMAT_HEADING)].at(-1)
  return heading && objectAt(text, heading.index + heading[0].length)
}

function closingTemplate(message: string): unknown {
  const text = message
    .trimEnd()
    .replace(/(```|。)$/, '')
    .trimEnd()
  if (!text.endsWith('}')) return undefined
  // Going from left to right finds the outermost object first. In {"a":1} {"b":{"c":2}} the first
  // closes too early, the second reaches the end and is taken, and the inner one is never tried.
  for (const { index } of text.matchAll(/\{\s*"/g)) {
    if (objectEnd(text, index) === text.length) return objectAt(text, index)
  }
  return undefined
}

/**
 * Follows the first alternative, type or enum value at each level: an array of integers with
 * minimum 1 gives [1], and the types string and null give an empty text.
 */
function templateOfSchema(value: unknown): unknown {
  const schema = asRecord(value)
  const [alternative] = asList(schema.anyOf ?? schema.oneOf)
  if (alternative) return templateOfSchema(alternative)
  const fixed = schema.const ?? asList(schema.enum)[0]
  if (fixed !== undefined) return fixed
  switch ([schema.type].flat()[0]) {
    case 'object':
      return Object.fromEntries(
        Object.entries(asRecord(schema.properties)).map(([key, member]) => [key, templateOfSchema(member)]),
      )
    case 'array':
      return [templateOfSchema(schema.items)]
    case 'number':
    case 'integer':
      return schema.minimum ?? 0
    case 'boolean':
      return false
    default:
      return ''
  }
}

/** The template that the prompt ends with or announces, else one made from the schema; nothing for plain text. */
export function findTemplate(request: UnknownRecord): unknown {
  const texts = messagesOf(request)
    .filter(({ role }) => role === 'user' || role === 'system' || role === 'developer')
    .map(({ content }) => contentText(content))
    .reverse()
  // What did not parse into a record is passed over, so an earlier message can still supply the
  // template.
  const template = [closingTemplate(texts[0] ?? ''), ...texts.map(announcedTemplate)].find(isRecord)
  if (template) return template
  const format = asRecord(request.response_format ?? asRecord(request.text).format)
  const { schema } = asRecord(format.json_schema ?? format)
  if (schema) return templateOfSchema(schema)
  return format.type === 'json_object' ? { content: '' } : undefined
}
