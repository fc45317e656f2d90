// Whom somebody talks about is not on screen for that.
import { anyOf, escapeRegExp } from '@shared/text/search'
import { findBalancedQuotedSpans } from '../shot-dialogue'

/** What stands before a quotation that is said, or shown as text: a colon, or 林晚低声道. */
const BEFORE_SPEECH = /(?:[：:]|(?<!知)[说道问喊答][，,]?)[\s*]*$/
/** A sign or a title in quotation marks is no sentence. */
const ENDS_SENTENCE = /[。！？!?…，,—～~.]$/
const SPEECH_COLUMN = /^[\s*]*(?:台词|对白|对话|旁白|独白|OS|VO)/i
const VOICE_LABEL = String.raw`(?:对白|台词|旁白|画外音|独白|OS|VO)(?:[ \t]*[/／][ \t]*\p{Script=Han}{1,4})?`
const STATES = String.raw`(?:[ \t]*(?:（[^（）\n]*）|\([^()\n]*\)|OS|VO))*`

function withoutQuotations(line: string): string {
  const said = findBalancedQuotedSpans(line).filter(
    ({ index, content }) => ENDS_SENTENCE.test(content) || BEFORE_SPEECH.test(line.slice(0, index)),
  )
  return said.reduceRight((text, { index, content }) => {
    return text.slice(0, index + 1) + text.slice(index + 1 + content.length)
  }, line)
}

/** The cells of a table that hold lines, as if each said so by itself. */
function withSpeechCells(lines: readonly string[]): string[] {
  let columns: boolean[] = []
  return lines.map((line) => {
    const cells = line.split('|')
    if (cells.length < 3) columns = []
    else if (!columns.length) columns = cells.map((cell) => SPEECH_COLUMN.test(cell))
    else return cells.map((cell, at) => (columns[at] && !/[：:“"「『]/.test(cell) ? ` 台词：${cell}` : cell)).join('|')
    return line
  })
}

/** Those of the names before whose colon somebody speaks. */
export function speakersIn(text: string, names: readonly string[]): string[] {
  if (!names.length) return []
  const speaker = new RegExp(
    `(?<=^|[|｜。；;、\\s*-])(${names.map(escapeRegExp).join('|')})${STATES}\\**[ \\t]*[：:]`,
    'gmu',
  )
  return [...new Set([...text.matchAll(speaker)].map(([, name = '']) => name))]
}

/** The text of a segment with those who speak, but without what they say. */
export function withoutSpeech(text: string, speakers: readonly string[]): string {
  const label = `(?:${[anyOf(speakers), VOICE_LABEL].filter(Boolean).join('|')})${STATES}${String.raw`\**[ \t]*[：:]`}`
  // Up to the next speaker, the end of a table's cell, or a sentence that tells what 她 does and speaks to nobody. Words in
  // quotation marks are gone already.
  const action = String.raw`(?<=[。！？!?…])[他她](?![^。！？!?|｜\n]*[我你您咱])`
  const spoken = new RegExp(
    String.raw`(?<=^|[|｜。；;：:、\s*-])(${label})(?!\**[ \t]*["“「『])(?:(?!${label}|${action})[^|｜\n])*`,
    'gimu',
  )
  return withSpeechCells(text.split('\n')).map(withoutQuotations).join('\n').replace(spoken, '$1')
}
