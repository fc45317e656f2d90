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

/**
 * What a model remarks between the members. It reaches to the end of its line, unless the rest of the record has come on
 * the same one. Each way to read it is the only one, so that no reply can hold up the search.
 */
const COMMENT = String.raw`\/\/[^\n"]*(?="[^"\n]*"\s*[:：][^\n]*\})|\/\/[^\n]*(?:\n|$)|\/\*(?:[^*]|\*(?!\/))*\*\/`
const GAP = `(?:\\s|${COMMENT})*`
const COMMENT_HERE = new RegExp(COMMENT, 'y')

const LATIN_NAME = '[A-Za-z_$][\\w$-]*'
const ANY_NAME = '[\\p{L}_$][\\p{L}\\p{N}_$-]*'
const VALUE = `["'“{[\\d-]|(?:true|false|null)\\b`
const barePair = (name: string) => `${name}${GAP}[:：]${GAP}(?:${VALUE})`

/** Brackets in prose, as in "以下是[第3集]：", open no record. */
export const RECORD_START = new RegExp(`(?:\\[${GAP})?\\{\\s*(?:["'“}]|\\/[/*]|${barePair(ANY_NAME)})`, 'u')
const BEGINS_WITH_BARE_NAME = new RegExp(`^[\\s[]*\\{${GAP}${barePair(ANY_NAME)}`, 'u')

/** What follows the quotation mark that really ends a text, by the place of that text. */
const textEnds = (name: string) => ({
  key: new RegExp(`${GAP}[:：]`, 'y'),
  member: new RegExp(
    `${GAP}(?:$|[}\\]]|\\/[/*]|,${GAP}(?:[}]|"[^"\\n]*"${GAP}[:：]|${barePair(name)})|(?:[,，]${GAP})?"[\\w-]+"${GAP}[:：])`,
    'uy',
  ),
  element: new RegExp(`${GAP}(?:$|\\]|,${GAP}(?:["{[\\].…]|-?\\d|true\\b|false\\b|null\\b))`, 'y'),
})

/** In a dialogue, a name and a colon may follow a text in plain marks. */
const USUAL_NAMES = { ends: textEnds(LATIN_NAME), bareName: new RegExp(`${LATIN_NAME}(?=${GAP}[:：])`, 'y') }
const BARE_NAMES = { ends: textEnds(ANY_NAME), bareName: new RegExp(`${ANY_NAME}(?=${GAP}[:：])`, 'uy') }

const ASCII_MARKS: Readonly<Record<string, string>> = { '，': ',', '：': ':' }

function matchAt(pattern: RegExp, text: string, index: number): string {
  pattern.lastIndex = index
  return pattern.exec(text)?.[0] ?? ''
}

/**
 * Escapes the plain quotation marks of a dialogue that a model wrote into a text, drops its remarks and quotes its bare
 * names. Valid JSON stays as it is.
 */
export function mendJsonText(text: string): string {
  const { ends, bareName } = BEGINS_WITH_BARE_NAME.test(text) ? BARE_NAMES : USUAL_NAMES
  const open: string[] = []
  let place: keyof typeof ends = 'element'
  let inString = false
  let result = ''
  let last = ''
  for (let index = 0; index < text.length; index += 1) {
    const character = text.charAt(index)
    if (inString) {
      ends[place].lastIndex = index + 1
      if (character === '\\') result += character + text.charAt(++index)
      else if (character !== '"') result += character
      else {
        inString = !ends[place].test(text)
        result += inString ? '\\"' : '"'
      }
      continue
    }
    const comment = character === '/' ? matchAt(COMMENT_HERE, text, index) : ''
    const name = place === 'key' && '{,'.includes(last) ? matchAt(bareName, text, index) : ''
    if (comment || name) {
      result += name && `"${name}"`
      last = name || last
      index += (comment || name).length - 1
      continue
    }
    const mark = ASCII_MARKS[character] ?? character
    result += mark
    last = mark.trim() || last
    if (mark === '"') inString = true
    else if (mark === ':') place = 'member'
    else if (mark === '}' || mark === ']') open.pop()
    else if (mark === '{' || mark === '[') open.push(mark)
    if ('{[,'.includes(mark)) place = open.at(-1) === '{' ? 'key' : 'element'
  }
  return result
}
