// Segments whose shots stand in no form of their own: as the rows of some table, or as lines that begin with a time.
import { extractGfmTables, type GfmTable, readMarkdownLines, unfencedLines } from '../markdown/lines'
import { twoDigits } from './segments'

interface ListedShot {
  /** 0–3秒 */
  range: string
  framing: string
  picture: string
}

/** The time that a text names, and what is left of it; nothing where it names none. */
type TimeReader = (text: string) => { range: string; rest: string } | undefined

const NUMBER_COLUMN = /^(?:镜头?[号头序]?|分镜号?|序号|编号|shot|#)$/i
const TIME_COLUMN = /时间|时长|时码|秒数|^time|duration/i
const FRAMING_COLUMN = /景别|机位|运镜|运动|镜头语言|景$/
const PICTURE_COLUMN = /画面|内容|动作|描述|剧情/
const SOUND_COLUMN = /台词|对白|对话|旁白|音效|声音|音乐/
const KNOWN_COLUMNS = [TIME_COLUMN, FRAMING_COLUMN, PICTURE_COLUMN, SOUND_COLUMN]
const TOGETHER = /^\**(?:合计|总计|总时长)/
const NOTHING = /^(?:[-–—/]+|无)?$/
const SECONDS = /^约?[ \t]*(\d+(?:\.\d+)?)[ \t]*[秒sS]?$/
const FRAMING = /^([^｜|：:，。“”]{0,10}(?:景|特写|镜头?|视角|机位)[^｜|：:，。“”]{0,8})(?:[ \t]*[｜|：:][ \t]*|$)/

const shotText = ({ range, framing, picture }: ListedShot, index: number) =>
  `### 镜头${twoDigits(index + 1)}（${[range, framing].filter(Boolean).join('｜')}）${picture && `\n- ${range}｜${picture}`}`

function shotsOfTable({ headers, rows, invalid }: GfmTable, timeIn: TimeReader): ListedShot[] {
  const columnOf = (names: RegExp) => headers.findIndex((header) => names.test(header))
  const [number, time, picture] = [NUMBER_COLUMN, TIME_COLUMN, PICTURE_COLUMN].map(columnOf)
  if (invalid || [number, time, picture].includes(-1)) return []
  let start = 0
  const listed = rows.filter((cells) => !TOGETHER.test(cells[number ?? 0] ?? ''))
  const shots = listed.flatMap((cells) => {
    const told = cells[time ?? 0] ?? ''
    const length = Number(SECONDS.exec(told)?.[1])
    const end = Number((start + length).toFixed(3))
    const range = timeIn(told)?.range ?? (length > 0 ? `${start}–${end}秒` : '')
    start = end
    const textsWhere = (isMeant: (header: string) => boolean) =>
      cells.filter((cell, column) => column !== number && isMeant(headers[column] ?? '') && !NOTHING.test(cell))
    const textOf = (names: RegExp) => textsWhere((header) => names.test(header))
    // 人物, 光线, 备注 and the like.
    const others = textsWhere((header) => !KNOWN_COLUMNS.some((names) => names.test(header))).join('；')
    const seen = [...textOf(PICTURE_COLUMN), ...(others ? [`（${others}）`] : []), ...textOf(SOUND_COLUMN)].join(' ')
    return range && seen ? { range, framing: textOf(FRAMING_COLUMN).join('，'), picture: seen } : []
  })
  // A row that cannot be read would be lost.
  return shots.length === listed.length ? shots : []
}

/** The first table that lists shots, in the studio's own form. */
export function withTableShots(block: string, timeIn: TimeReader): string {
  const lines = readMarkdownLines(block)
  for (const table of extractGfmTables(block)) {
    const shots = shotsOfTable(table, timeIn)
    const [from, to] = [lines[table.startLine]?.offset ?? 0, lines[table.endLine - 1]?.end ?? block.length]
    if (shots.length > 0) {
      return `${block.slice(0, from)}${shots.map(shotText).join('\n')}\n${block.slice(to)}`
    }
  }
  return block
}

/** - 0–3秒｜近景｜她推门, each line a shot. What stands below a line belongs to it. */
export function withTimedShots(block: string, timeIn: TimeReader): string {
  const timed = unfencedLines(block).flatMap(({ text, offset }) => {
    const time = timeIn(text.replaceAll('**', ''))
    return time ? { ...time, offset, length: text.length } : []
  })
  return timed.reduceRight((text, { range, rest, offset, length }, index) => {
    const [lead = '', framing = ''] = FRAMING.exec(rest) ?? []
    const shot = shotText({ range, framing: framing.trim(), picture: rest.slice(lead.length).trim() }, index)
    return text.slice(0, offset) + shot + text.slice(offset + length)
  }, block)
}
