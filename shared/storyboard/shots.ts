// A segment lists its shots as plan A or, in older documents, as a five-column table. Plan A reads:
//
//   ### 镜头01（0–3秒｜近景）
//   - 0–1.5秒｜林晚推门。
//   - 1.5–3秒｜她停住，对白：“你回来了？”
import { extractGfmTables, maskMarkdownFencedCode } from '../markdown/lines'

interface StoryboardShotNode {
  start: number
  end: number
  /** From the start of the shot's `row`. */
  offset: number
}

export interface StoryboardShot {
  number: number
  duration: number
  framing: string
  /** In plan A both are the whole body. */
  picture: string
  sound: string
  /** The shot's whole text, and where it starts in the segment. */
  row: string
  offset: number
  // Plan A only.
  start?: number
  end?: number
  bodyOffset?: number
  nodes?: StoryboardShotNode[]
  /** A list item begins with a digit but holds no readable timecode. */
  invalidNode?: boolean
}

export interface StoryboardShotLayout {
  shots: StoryboardShot[]
  malformed: boolean
  /** Plan A only: where the first shot heading starts. */
  offset?: number
}

export const STORYBOARD_SHOT_TABLE_HEADERS = [
  '镜号',
  '时长',
  '景别 / 机位 / 运动',
  '画面与动作',
  '对白 / 音效',
] as const

/** Pattern source; its group is the shot number. */
export const SHOT_HEADING_START = String.raw`^[ \t]*(?:#{1,6}[ \t]*)?镜头[ \t]*(\d+)[ \t]*[（(]`

const SECONDS = String.raw`(\d+(?:\.\d+)?)[ \t]*(?:[秒sS][ \t]*)?`
const TIME_RANGE = String.raw`${SECONDS}[-–—~～至到][ \t]*${SECONDS}`

const HEADING_LINE = new RegExp(String.raw`${SHOT_HEADING_START}(.*)(?:\r\n|\r|\n)?`, 'gm')
const HEADING_CONTENT = new RegExp(String.raw`^[ \t]*${TIME_RANGE}[｜|，,、；;·/]?(.*)`)
/** Its group is a heading's marks. */
const BODY_LIMIT = /^[ \t]*(?:←衔接至|←承上|(#{1,6})[ \t]|(?:-{3,}|\*{3,}|_{3,})[ \t]*$)/gm
const NUMBERED_ITEM = /^[ \t]*[-+*][ \t]+\d/gm
const NODE = new RegExp(String.raw`^[ \t]*[-+*][ \t]+${TIME_RANGE}[｜|]`, 'gm')
const ANY_LEGACY_ROW = /^[ \t]*\|[ \t]*\d+[ \t]*\|/m
const LEGACY_ROW = /^\|[ \t]*\d+[ \t]*\|.*/gm

export function containsStoryboardShotTable(markdown: string): boolean {
  return extractGfmTables(markdown).some(
    ({ headers, rows, invalid }) =>
      !invalid &&
      headers.length === STORYBOARD_SHOT_TABLE_HEADERS.length &&
      STORYBOARD_SHOT_TABLE_HEADERS.every((header, column) => headers[column] === header) &&
      rows.some(([number = '']) => /^\d+$/.test(number)),
  )
}

/** Empty when the parenthesis is never closed. */
function beforeLastParenthesis(text: string): string {
  return text.slice(0, Math.max(0, text.lastIndexOf('）'), text.lastIndexOf(')')))
}

/**
 * Where a shot's timed nodes end, and where its text does. Some models set the dialogue under a heading of its own
 * below the shot's: it still belongs to the shot.
 */
function limitsOfBody(stretch: string, shotHeading: string): { nodesEnd?: number; end?: number } {
  const level = /^[ \t]*(#+)/.exec(shotHeading)?.[1]?.length ?? 6
  const limits = [...stretch.matchAll(BODY_LIMIT)]
  const end = limits.find(([, marks]) => !marks || marks.length <= level)
  return { nodesEnd: limits[0]?.index, end: end?.index }
}

/** `limit` is where the next shot heading starts. Structure is searched in `masked`, texts come from `block`. */
function readTimedShot(
  block: string,
  masked: string,
  heading: RegExpExecArray,
  limit: number,
): StoryboardShot | undefined {
  const content = HEADING_CONTENT.exec(beforeLastParenthesis(heading[2] ?? ''))
  const [start, end] = [Number(content?.[1]), Number(content?.[2])]
  const framing = content?.[3]?.trim() ?? ''
  const bodyOffset = heading[0].length
  const bodyStart = heading.index + bodyOffset
  const stretch = masked.slice(bodyStart, limit)
  const { nodesEnd, end: stretchEnd = stretch.length } = limitsOfBody(stretch, heading[0])
  const timed = stretch.slice(0, nodesEnd)
  const bodyEnd = bodyStart + stretchEnd
  const body = block.slice(bodyStart, bodyEnd).trim()
  if (!body || !Number.isFinite(start) || !Number.isFinite(end)) return undefined

  const nodes = [...timed.matchAll(NODE)].map((node) => ({
    start: Number(node[1]),
    end: Number(node[2]),
    offset: bodyOffset + node.index,
  }))
  return {
    number: Number(heading[1]),
    start,
    end,
    // Rounded, or 6.1 − 4.1 would fall short of a two-second minimum.
    duration: Number((end - start).toFixed(6)),
    framing,
    picture: body,
    sound: body,
    row: block.slice(heading.index, bodyEnd).trimEnd(),
    offset: heading.index,
    bodyOffset,
    nodes,
    invalidNode: (timed.match(NUMBERED_ITEM)?.length ?? 0) !== nodes.length,
  }
}

/** Nothing when the segment has no shot heading. */
export function parseStoryboardPlanAShots(block: string): StoryboardShotLayout | undefined {
  const masked = maskMarkdownFencedCode(block)
  const headings = [...masked.matchAll(HEADING_LINE)]
  if (!headings[0]) return undefined
  const shots = headings.flatMap(
    (heading, index) => readTimedShot(block, masked, heading, headings[index + 1]?.index ?? block.length) ?? [],
  )
  const malformed = shots.length < headings.length || ANY_LEGACY_ROW.test(masked) || containsStoryboardShotTable(block)
  return { shots, malformed, offset: headings[0].index }
}

function readLegacyShot(line: RegExpExecArray): StoryboardShot | undefined {
  const row = line[0].trimEnd()
  const cells = row
    .split(/(?<!\\)\|/)
    .slice(1, -1)
    .map((cell) => cell.trim())
  const [number, duration = '', framing = '', picture = '', sound = ''] = cells
  if (cells.length !== STORYBOARD_SHOT_TABLE_HEADERS.length || !/^\d+(?:\.\d+)?\s*秒$/.test(duration)) return undefined
  return {
    number: Number(number),
    duration: Number.parseFloat(duration),
    framing,
    picture,
    sound,
    row,
    offset: line.index,
  }
}

export function parseStoryboardShotLayout(block: string): StoryboardShotLayout {
  const planA = parseStoryboardPlanAShots(block)
  if (planA) return planA
  // Older documents may hold their table in a code fence, so the rows are searched unmasked.
  const lines = [...block.matchAll(LEGACY_ROW)]
  const shots = lines.flatMap((line) => readLegacyShot(line) ?? [])
  return { shots, malformed: shots.length < lines.length }
}
