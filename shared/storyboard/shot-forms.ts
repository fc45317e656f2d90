// Models also set the shots of a segment in ways of their own. Every reader knows one:
//
//   ### 镜头01（0–3秒｜近景）
//   - 0–3秒｜林晚推门。
import { parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { unfencedLines } from './markdown'
import { splitStoryboardVideoBlocks, twoDigits } from './segments'
import { parseStoryboardPlanAShots, parseStoryboardShotLayout } from './shots'

const DASH = String.raw`[ \t]*[-–—~～至到][ \t]*`
const SECONDS = String.raw`\d+(?:\.\d+)?`
/** 0–3秒, 0s-3s or 00:00–00:03. Without a unit or a bar, 2–3 may count people. */
const TIME_RANGE = String.raw`(?:(${SECONDS})[ \t]*[秒sS]?${DASH}(${SECONDS})[ \t]*(?:秒|[sS](?![a-zA-Z])|(?=[｜|]))|(\d+[:：]${SECONDS})${DASH}(\d+[:：]${SECONDS}))`
const SEPARATOR = String.raw`[\s｜|，,、；;：:·/]`

const RANGE = new RegExp(TIME_RANGE)
const HEADING = new RegExp(
  String.raw`^[ \t]*(?:(?:[-*+]|\d{1,3}[.、])[ \t]+)?(?:#{1,6}[ \t]*)?[*【\[]*(?:镜[头号]?|分镜)[ \t]*(${UNIT_NUMBER_TOKEN_PATTERN})(.*)$`,
)
const NODE = new RegExp(String.raw`^[ \t]*(?:[-+*][ \t]+)?[*【\[（(]*${TIME_RANGE}(?:[*】\]）)]|${SEPARATOR})+(?=\S)`)
const THROUGH_BRACKET = /^[^）)]*[）)]+/
const EMPTY_BRACKETS = new RegExp(`[（(]${SEPARATOR}*[）)]`, 'g')
const OUTER_BRACKETS = /^[（(]((?:[^（()）]|[（(][^（()）]*[）)])*)[）)]$/
const OUTER_SEPARATORS = new RegExp(`^${SEPARATOR}+|${SEPARATOR}+$`, 'g')

const trimmed = (text: string) => text.replace(OUTER_SEPARATORS, '')

function secondsOf(time: string): number {
  const [seconds = 0, minutes = 0] = time.split(/[:：]/).map(Number).reverse()
  return minutes * 60 + seconds
}

function rangeOf([, from = '', to = '', clockFrom = from, clockTo = to]: RegExpExecArray): string {
  return `${secondsOf(clockFrom)}–${secondsOf(clockTo)}秒`
}

/** With `isWhole` the line is a whole shot: what stands behind its bracket is the picture. */
function shotLine(line: string, isWhole: boolean): string {
  const [, token = '', marked = ''] = HEADING.exec(line) ?? []
  const text = marked.replace(/[*】\]]/g, '')
  const head = isWhole ? (THROUGH_BRACKET.exec(text)?.[0] ?? '') : text
  const times = RANGE.exec(head)
  const number = parseUnitNumberToken(token)
  const picture = trimmed(text.slice(head.length))
  if (!times || !number || (isWhole && !picture)) return line
  const range = rangeOf(times)
  const facts = head.replace(times[0], '').replace(EMPTY_BRACKETS, '')
  const framing = trimmed(trimmed(facts).replace(OUTER_BRACKETS, '$1'))
  const heading = `### 镜头${twoDigits(number)}（${[range, framing].filter(Boolean).join('｜')}）`
  return isWhole ? `${heading}\n- ${range}｜${picture}` : heading
}

function nodeLine(line: string): string {
  const node = NODE.exec(line)
  return node ? `- ${rangeOf(node)}｜${line.slice(node[0].length)}` : line
}

function withLines(block: string, formOf: (line: string) => string): string {
  return unfencedLines(block).reduceRight(
    (text, { text: line, offset }) => text.slice(0, offset) + formOf(line) + text.slice(offset + line.length),
    block,
  )
}

function hasShots(block: string): boolean {
  const { shots, malformed } = parseStoryboardShotLayout(block)
  return shots.length > 0 && !malformed && shots.every(({ number }, index) => number === index + 1)
}

const hasNodes = (block: string) =>
  parseStoryboardPlanAShots(block)?.shots.every(({ nodes, invalidNode }) => nodes?.length && !invalidNode) ?? true

/** Touches only what cannot be read, and only when it can be read then. */
function withReadableShots(block: string): string {
  const headed = hasShots(block)
    ? block
    : [false, true].map((isWhole) => withLines(block, (line) => shotLine(line, isWhole))).find(hasShots)
  if (!headed || hasNodes(headed)) return headed ?? block
  const timed = withLines(headed, nodeLine)
  return hasNodes(timed) ? timed : headed
}

export function withShotForms(markdown: string): string {
  return splitStoryboardVideoBlocks(markdown).reduceRight(
    (text, { offset, block }) => text.slice(0, offset) + withReadableShots(block) + text.slice(offset + block.length),
    markdown,
  )
}
