import { maskMarkdownFencedCode } from '../markdown/lines'
import { SHOT_HEADING_START } from './shots'

export interface StoryboardPromptHeader {
  scene: string
  characters: string
  props: string
  totalDuration: string
  lighting: string
  topology: string
  core: string
  redLines: string
  overhead: string
  references: string
  /** Of a segment that was made anew, in place of what the storyboard had fixed for an earlier script. */
  locks: string
}

/** The first one with a value wins. */
const DURATION_LABELS = ['总时长', '本段总时长', '目标时长', '本段目标时长', '时长', '本段时长']
const LABELS = [
  '场景',
  '人物',
  '道具',
  '光影与摄像',
  '空间拓扑',
  '人物内核',
  '表演与声音红线',
  '俯视站位参考',
  '指代',
  '固定状态',
]

const BOLD = String.raw`(?:\*\*|__)`
const FIELD_LINE = new RegExp(
  String.raw`^[ \t]*(?:[-*+>][ \t]+)?(${BOLD})?【?(${[...LABELS, ...DURATION_LABELS].join('|')})(?:】[：:]?|(${BOLD})?[ \t]*[：:])[ \t]*`,
  'gm',
)
const HEADER_END = new RegExp(String.raw`${SHOT_HEADING_START}|^[ \t]*(?:\||←衔接至)|^.*\|[ \t]*时长[ \t]*\|`, 'm')

const headerEndOf = (masked: string) => HEADER_END.exec(masked)?.index ?? masked.length

function readFields(block: string): Map<string, string> {
  const masked = maskMarkdownFencedCode(block)
  const headerEnd = headerEndOf(masked)
  const fields = [...masked.slice(0, headerEnd).matchAll(FIELD_LINE)]
  return new Map(
    fields.map((field, index) => {
      const [lead, boldStart, label = '', boldEnd] = field
      const value = block.slice(field.index + lead.length, fields[index + 1]?.index ?? headerEnd)
      // In "**场景：** 客厅" the label's bold marks close after the colon, and in "**场景：客厅**" after the value.
      return [label, (boldStart && !boldEnd ? value.replace(boldStart, '') : value).trim()]
    }),
  )
}

/** The fields that stand before a segment's first shot. */
export function parseStoryboardPromptHeader(block: string): StoryboardPromptHeader {
  const fields = readFields(block)
  const allLines = (label: string) => fields.get(label) ?? ''
  const firstLine = (label: string) => (allLines(label).split(/[\r\n]/, 1)[0] ?? '').trim()
  return {
    scene: firstLine('场景'),
    characters: firstLine('人物'),
    props: firstLine('道具'),
    totalDuration: DURATION_LABELS.map(firstLine).find(Boolean) ?? '',
    lighting: allLines('光影与摄像'),
    topology: allLines('空间拓扑'),
    core: allLines('人物内核'),
    redLines: allLines('表演与声音红线'),
    overhead: allLines('俯视站位参考'),
    references: allLines('指代'),
    locks: allLines('固定状态'),
  }
}

/** What the storyboard had fixed for an earlier script no longer binds the segment. */
export function withOwnLocks(block: string): string {
  if (parseStoryboardPromptHeader(block).locks) return block
  const end = headerEndOf(maskMarkdownFencedCode(block))
  return `${block.slice(0, end).trimEnd()}\n固定状态：以本段所写为准\n\n${block.slice(end)}`
}
