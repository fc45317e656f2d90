// Who stands where in a segment, as its text says it:
//   站位坐标：林岚（0.30，0.45，朝右）、周叔（0.7，0.5，朝左）
//   家具坐标：桌子（0.2，0.2，0.4，0.35）
import type { MarkPoint } from '@shared/images/annotations'

const MAX_TEXT_LENGTH = 16_384
export const MAX_BLOCKING_FURNITURE = 24
const DIAGONAL = Math.SQRT1_2

/** One for each person, light enough for a dark ground. */
export const BLOCKING_CHARACTER_COLORS = [
  '#ff6b6b',
  '#4dd4ff',
  '#ffd43b',
  '#69db7c',
  '#d0a2ff',
  '#ffa94d',
  '#ff9ecd',
  '#63e6be',
  '#91a7ff',
  '#d8f56e',
  '#f1d6b8',
  '#f8f9fa',
] as const

/** y grows downward. */
export const BLOCKING_DIRECTIONS = {
  上: { x: 0, y: -1 },
  下: { x: 0, y: 1 },
  左: { x: -1, y: 0 },
  右: { x: 1, y: 0 },
  左上: { x: -DIAGONAL, y: -DIAGONAL },
  右上: { x: DIAGONAL, y: -DIAGONAL },
  左下: { x: -DIAGONAL, y: DIAGONAL },
  右下: { x: DIAGONAL, y: DIAGONAL },
}

type BlockingFacing = keyof typeof BLOCKING_DIRECTIONS

export interface BlockingMapLayout {
  characters: (MarkPoint & { name: string; facing: BlockingFacing })[]
  furniture: { name: string; min: MarkPoint; max: MarkPoint }[]
}

const NUMBER = String.raw`(0(?:\.\d+)?|1(?:\.0+)?|\.\d+)`
const FACING = `(?:朝|面向)?(${Object.keys(BLOCKING_DIRECTIONS).join('|')})`

const entryPattern = (...values: string[]) =>
  new RegExp(String.raw`^([^()（）]*)[(（]\s*${values.join(String.raw`\s*[,，]\s*`)}\s*[)）][\s、;；,，]*`)

const POSITION = entryPattern(NUMBER, NUMBER, FACING)
const FURNITURE = entryPattern(NUMBER, NUMBER, NUMBER, NUMBER)

/** A model writes 无 for a bare room, and closes a line with a full stop. */
function readField(text: string, label: string): string {
  const value = new RegExp(String.raw`${label}\*{0,2}[ \t]*[:：](.*)`).exec(text)?.[1] ?? ''
  return value
    .replaceAll('*', '')
    .trim()
    .replace(/^无?。?$|。$/, '')
}

export function readEntries(value: string, pattern: RegExp, label: string, limit: number) {
  const entries: { name: string; values: string[] }[] = []
  for (let rest = value; rest; ) {
    const [entry = '', name = '', ...values] = pattern.exec(rest) ?? []
    if (!name.trim()) throw new Error(`${label}格式无效`)
    if (entries.push({ name: name.trim(), values }) > limit) throw new Error(`${label}最多支持 ${limit} 项`)
    rest = rest.slice(entry.length)
  }
  return entries
}

export function parseStoryboardBlockingMap(text: unknown): BlockingMapLayout {
  if (typeof text !== 'string' || text.length > MAX_TEXT_LENGTH) throw new Error('站位图文本无效或过长')
  const entriesOf = (label: string, pattern: RegExp, limit: number) =>
    readEntries(readField(text, label), pattern, label, limit)

  const characters = entriesOf('站位坐标', POSITION, BLOCKING_CHARACTER_COLORS.length).map(
    ({ name, values: [x, y, facing] }) => ({
      name,
      x: Number(x),
      y: Number(y),
      facing: facing as BlockingFacing,
    }),
  )
  if (!characters.length) throw new Error('缺少站位坐标')
  if (new Set(characters.map(({ name }) => name)).size < characters.length) throw new Error('站位坐标包含重复人物')

  const furniture = entriesOf('家具坐标', FURNITURE, MAX_BLOCKING_FURNITURE).map(({ name, values }) => {
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = values.map(Number)
    if (x1 === x2 || y1 === y2) throw new Error(`家具「${name}」的矩形面积必须大于零`)
    return {
      name,
      min: { x: Math.min(x1, x2), y: Math.min(y1, y2) },
      max: { x: Math.max(x1, x2), y: Math.max(y1, y2) },
    }
  })
  return { characters, furniture }
}
