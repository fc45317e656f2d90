// Models also set the shots of a segment in ways of their own. Every reader knows one:
//
//   ### 镜头01（0–3秒｜近景）
//   - 0–3秒｜林晚推门。
import { parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { unfencedLines } from '../markdown/lines'
import { splitStoryboardVideoBlocks, twoDigits } from './segments'
import { withTableShots, withTimedShots } from './shot-listings'
import { parseStoryboardPlanAShots, parseStoryboardShotLayout } from './shots'

const DASH = String.raw`[ \t]*[-–—~～至到][ \t]*`
const SECONDS = String.raw`\d+(?:\.\d+)?`
/** 0–3秒, 0s-3s or 00:00–00:03. Without a unit or a bar, 2–3 may count people. */
const TIME_RANGE = String.raw`(?:(${SECONDS})[ \t]*[秒sS]?${DASH}(${SECONDS})[ \t]*(?:秒|[sS](?![a-zA-Z])|(?=[｜|]))|((?:\d+[:：]){1,2}${SECONDS})${DASH}((?:\d+[:：]){1,2}${SECONDS}))`
const SEPARATOR = String.raw`[\s｜|，,、；;：:·/]`

/** Never from the middle of a number, or an endless one would be read from each of its digits. */
const RANGE = new RegExp(`(?<!\\d)${TIME_RANGE}`)
const HEADING = new RegExp(
  String.raw`^[ \t]*(?:(?:[-*+]|\d{1,3}[.、])[ \t]+)?(?:#{1,6}[ \t]*)?[*【\[]*(?:镜[头号]?|分镜|Shot|第(?=[^镜]{1,4}镜))[ \t]*(${UNIT_NUMBER_TOKEN_PATTERN})(?:[ \t]*个?镜头?)?(.*)$`,
)
const NODE = new RegExp(
  String.raw`^[ \t]*(?:(?:[-+*]|\d{1,3}[.、])[ \t]+)?[*【\[（(]*${TIME_RANGE}(?:[*】\]）)]|${SEPARATOR})+(?=\S)`,
)
/** Of a shot that names no range. */
const LENGTH = new RegExp(
  String.raw`^([ \t]*(?:[-*+][ \t]+)?(?:#{1,6}[ \t]*)?[*【\[]*镜头[ \t]*\d[^\n“"「]*?[（(｜|：:，, \t])(?:时长[ \t]*[：:]?[ \t]*)?(${SECONDS})[ \t]*[秒sS](?![ \t]*[-–—~～至到]|[\w\u4e00-\u9fff])`,
  'gm',
)
const THROUGH_BRACKET = /^[^）)]*[）)]+/
const EMPTY_BRACKETS = new RegExp(`[（(]${SEPARATOR}*[）)]`, 'g')
const OUTER_BRACKETS = /^[（(]((?:[^（()）]|[（(][^（()）]*[）)])*)[）)]$/
const OUTER_SEPARATORS = new RegExp(`^${SEPARATOR}+|(?<!${SEPARATOR})${SEPARATOR}+$`, 'g')

const trimmed = (text: string) => text.replace(OUTER_SEPARATORS, '')

function secondsOf(time: string): number {
  return time.split(/[:：]/).reduce((seconds, part) => seconds * 60 + Number(part), 0)
}

function rangeOf([, from = '', to = '', clockFrom = from, clockTo = to]: RegExpExecArray): string {
  return `${secondsOf(clockFrom)}–${secondsOf(clockTo)}秒`
}

/** With `isWhole` the line is a whole shot: what stands behind its bracket is the picture. */
function shotLine(line: string, isWhole: boolean): string {
  const [, token = '', marked = ''] = HEADING.exec(line) ?? []
  const text = marked.replace(/[*【】[\]]/g, '')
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

/** 镜头01（3秒｜近景）: each begins where the one before it has ended. */
function withTimes(block: string): string {
  let start = 0
  return block.replace(LENGTH, (line, before: string, seconds: string) => {
    const end = Number((start + Number(seconds)).toFixed(3))
    const range = `${start}–${end}秒`
    start = end
    return HEADING.test(line) ? before + range : line
  })
}

/** | 01 | 3s | … */
const tableRow = (line: string) =>
  line.replace(/^([ \t]*\|[ \t]*)(?:镜头[ \t]*)?(\d+[ \t]*\|[ \t]*\d+(?:\.\d+)?)[ \t]*[sS]?(?=[ \t]*\|)/, '$1$2秒')

function nodeLine(line: string): string {
  const node = NODE.exec(line)
  return node ? `- ${rangeOf(node)}｜${line.slice(node[0].length)}` : line
}

/** Of a table's cell, which holds little else. */
function timeInCell(cell: string) {
  const times = RANGE.exec(cell)
  return times ? { range: rangeOf(times), rest: '' } : undefined
}

function timeOfLine(line: string) {
  const node = NODE.exec(line)
  return node ? { range: rangeOf(node), rest: line.slice(node[0].length) } : undefined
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
    : [block, withTimes(block)]
        .flatMap((text) => [false, true].map((isWhole) => withLines(text, (line) => shotLine(line, isWhole))))
        .concat(withLines(block, tableRow), withTableShots(block, timeInCell))
        .concat(unfencedLines(block).some(({ text }) => HEADING.test(text)) ? [] : withTimedShots(block, timeOfLine))
        .find(hasShots)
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
