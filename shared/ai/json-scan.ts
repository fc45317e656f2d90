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
