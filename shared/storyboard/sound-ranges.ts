// Dialogue and sound inside a shot, which no automatic repair may touch. In doubt a fragment counts as sound.
import type { StoryboardShot } from './shots'

export interface StoryboardSoundRange {
  /** Offsets into the shot's `row`. */
  start: number
  end: number
  text: string
  /** The seconds of the node whose line holds it. */
  node?: { start: number; end: number }
}

const CLOSERS = new Map(
  ['“”', '‘’', '「」', '『』', '""', '（）', '()', '【】', '[]', '{}', '《》', '<>'].map((pair) => [pair[0], pair[1]]),
)
const BOUNDARIES = '。！？；，!?;,｜|'
const NODE_LEAD = /^[ \t]*[-+*][ \t]+\d[^｜|]*[｜|][ \t]*/

const SOUND_WORDS = '对白|台词|旁白|画外音|独白|心声|音效|环境音|配乐|音乐|BGM|SFX'
/** "对白：", "林晚 OS：", "林晚低声说：", "林晚（冷笑）：" or "【音效】". */
const SOUND_LABEL = new RegExp(
  String.raw`(?:${SOUND_WORDS}|声音?|\b(?:O\.?S|V\.?O)\.?|[说道问答喊）)])[】\]*\s]*[：:]|[【\[](?:${SOUND_WORDS})[】\]]`,
  'i',
)
const HEADING = /^[ \t]*#/
const QUOTED_SPEECH = /[“「『"{]/
const SOUND_CUE = new RegExp(`${SOUND_WORDS}|响起|传来|(?<!无)声(?![色势明望誉])|<[^<>]+>`, 'i')

/** After the first boundary character outside all brackets and quotes, or at the end of the line. */
function fragmentEnd(line: string, from: number): number {
  const expected: string[] = []
  for (let index = from; index < line.length; index++) {
    const character = line.charAt(index)
    const closer = CLOSERS.get(character)
    if (character === expected.at(-1)) expected.pop()
    else if (closer) expected.push(closer)
    else if (!expected.length && BOUNDARIES.includes(character)) return index + 1
  }
  return line.length
}

function protectedStretches(line: string, heading = ''): [start: number, end: number][] {
  if (SOUND_CUE.test(heading)) return [[0, line.length]]
  const stretches: [number, number][] = []
  let start = NODE_LEAD.exec(line)?.[0].length ?? 0
  while (start < line.length) {
    const end = fragmentEnd(line, start)
    const fragment = line.slice(start, end)
    if (SOUND_LABEL.test(fragment)) return [...stretches, [start, line.length]]
    if (QUOTED_SPEECH.test(fragment) || SOUND_CUE.test(fragment)) stretches.push([start, end])
    start = end
  }
  return stretches
}

/** Empty for a table shot, whose sound has a cell of its own. */
export function storyboardSoundRanges({ row, bodyOffset, nodes = [] }: StoryboardShot): StoryboardSoundRange[] {
  if (bodyOffset === undefined) return []
  let heading: string | undefined
  return [...row.slice(bodyOffset).matchAll(/[^\r\n]+/g)].flatMap((line) => {
    const lineStart = bodyOffset + line.index
    if (HEADING.test(line[0])) heading = line[0]
    const node = nodes.findLast(({ offset }) => offset <= lineStart)
    return protectedStretches(line[0], heading).map(([start, end]) => ({
      start: lineStart + start,
      end: lineStart + end,
      text: line[0].slice(start, end),
      ...(node && { node: { start: node.start, end: node.end } }),
    }))
  })
}
