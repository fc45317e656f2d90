// Models head the shots of a segment in ways of their own, too. Readers know "### 镜头01（0–3秒｜近景）" and "- 0–3秒｜…".
import { unfencedLines } from './markdown'
import { twoDigits } from './segments'
import { parseStoryboardPlanAShots } from './shots'

const CLOCK = String.raw`(?:(\d{1,2})[:：])?(\d+(?:\.\d+)?)[ \t]*(?:秒|s)?[ \t]*`
const TIMES = String.raw`${CLOCK}[-–—~～至到][ \t]*${CLOCK}`
const TIME_RANGE = new RegExp(TIMES, 'i')
/** As a heading, in bold print, in a list or bare, but with a mark or the times behind its number. */
const SHOT_LINE =
  /^[ \t]*(?:#{1,6}|[-*+](?=[ \t]))?[ \t]*(?:\*\*)?镜头?[ \t]*(\d+)[ \t]*(?=[｜|（(：:*]|\d+[:.–-]?\d)(.*)$/
const NODE_LINE = new RegExp(String.raw`^([ \t]*[-*+][ \t]+)(?:\*\*)?${TIMES}(?:\*\*)?[｜|：:，,](?:\*\*)?[ \t]*`, 'i')

function rangeOf([minutes = '0', seconds, endMinutes = '0', endSeconds]: (string | undefined)[]): string {
  const total = (whole: string, rest?: string) => Number((Number(whole) * 60 + Number(rest)).toFixed(3))
  return `${total(minutes, seconds)}–${total(endMinutes, endSeconds)}秒`
}

function readableHeading(line: string): string | undefined {
  const [, number = '', rest = ''] = SHOT_LINE.exec(line) ?? []
  const times = TIME_RANGE.exec(rest)
  if (!times) return undefined
  // Behind the bracket or the bold print that holds the times, the shot itself may begin.
  const end = rest.slice(times.index).search(/[）)*]/)
  const head = end < 0 ? rest : rest.slice(0, times.index + end)
  const body = rest.slice(head.length).replace(/^[）)*：:｜|\s]+/, '')
  const framing = head
    .replace(times[0], '｜')
    .split(/[｜|（(：:，,]/)
    .flatMap((part) => part.replaceAll('*', '').trim() || [])
    .join('，')
  const heading = framing && `### 镜头${twoDigits(Number(number))}（${rangeOf(times.slice(1))}｜${framing}）`
  return heading && body ? `${heading}\n${body}` : heading
}

function readableLine(line: string): string {
  const isHeading = parseStoryboardPlanAShots(`${line}\n正文`)?.malformed === false
  if (isHeading) return line
  return readableHeading(line) || line.replace(NODE_LINE, (_, mark, ...times) => `${mark}${rangeOf(times)}｜`)
}

/** A segment whose shots can be read stays as it is. */
export function withReadableShots(segment: string): string {
  const layout = parseStoryboardPlanAShots(segment)
  const isSound = layout?.shots.every(({ nodes, invalidNode }) => nodes?.length && !invalidNode)
  if (isSound && !layout?.malformed) return segment
  return unfencedLines(segment).reduceRight(
    (text, { text: line, offset }) => text.slice(0, offset) + readableLine(line) + text.slice(offset + line.length),
    segment,
  )
}
