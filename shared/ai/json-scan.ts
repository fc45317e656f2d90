/**
 * Calls `visit` for each brace, bracket and comma outside strings, until it answers "stop".
 * Tells whether the text ended inside a string.
 */
export function scanJsonMarks(
  text: string,
  visit: (mark: string, index: number) => 'stop' | undefined,
): { endedInString: boolean } {
  let inString = false
  for (let index = 0; index < text.length; index += 1) {
    const character = text.charAt(index)
    if (inString) {
      if (character === '\\') index += 1
      else if (character === '"') inString = false
    } else if (character === '"') {
      inString = true
    } else if ('{}[],'.includes(character) && visit(character, index) === 'stop') {
      break
    }
  }
  return { endedInString: inString }
}

export function closerOf(mark: string): string | undefined {
  if (mark === '{') return '}'
  return mark === '[' ? ']' : undefined
}

const STRING_OR_TRAILING_COMMA = /"[^"\\]*(?:\\[\s\S][^"\\]*)*"?|,(?=\s*[}\]])/g
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what JSON forbids inside strings
const CONTROL_CHARACTER = /[\u0000-\u001f]/g

/** Drops commas before closers and escapes raw line breaks and tabs inside strings. Valid JSON stays as it is. */
export function sanitizeJsonText(text: string): string {
  return text.replace(STRING_OR_TRAILING_COMMA, (match) =>
    match === ',' ? '' : match.replace(CONTROL_CHARACTER, (control) => JSON.stringify(control).slice(1, -1)),
  )
}

/** What follows the quotation mark that really ends a text, by the place of that text. */
const TEXT_ENDS = {
  key: /\s*[:：]/y,
  member: /\s*(?:$|[}\]]|\/[/*]|,\s*(?:[}]|"[^"\n]*"\s*[:：])|(?:[,，]\s*)?"[\w-]+"\s*[:：])/y,
  element: /\s*(?:$|\]|,\s*(?:["{[\].…]|-?\d|true\b|false\b|null\b))/y,
}

const ASCII_MARKS: Readonly<Record<string, string>> = { '，': ',', '：': ':' }

/** Escapes the plain quotation marks of a dialogue that a model wrote into a text. Valid JSON stays as it is. */
export function escapeInnerQuotes(text: string): string {
  const open: string[] = []
  let place: keyof typeof TEXT_ENDS = 'element'
  let inString = false
  let result = ''
  for (let index = 0; index < text.length; index += 1) {
    const character = text.charAt(index)
    if (inString) {
      TEXT_ENDS[place].lastIndex = index + 1
      if (character === '\\') result += character + text.charAt(++index)
      else if (character !== '"') result += character
      else {
        inString = !TEXT_ENDS[place].test(text)
        result += inString ? '\\"' : '"'
      }
      continue
    }
    const mark = ASCII_MARKS[character] ?? character
    result += mark
    if (mark === '"') inString = true
    else if (mark === ':') place = 'member'
    else if (mark === '}' || mark === ']') open.pop()
    else if (mark === '{' || mark === '[') open.push(mark)
    if ('{[,'.includes(mark)) place = open.at(-1) === '{' ? 'key' : 'element'
  }
  return result
}
