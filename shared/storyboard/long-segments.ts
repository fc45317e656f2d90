// The stricter layout of storyboards with 45-second segments.
import { readMarkdownLines } from '../markdown/lines'
import { parseStoryboardPromptHeader } from './segment-header'
import type { StoryboardShot } from './shots'
import { parseStoryboardTimeline, storyboardDuration } from './timeline'

/** Some models number it, as the rules of their skill are numbered. */
const OUTLINE_HEADING = /^###?[ \t]+(?:[\d一二三四五六七八九十]{1,3}[.．、][ \t]*)?分镜大纲[ \t]*$/
const SECTION_HEADING = /^##[ \t]/
/** | 01 |, | 视频编号 01 |, | 第1段 | or | 视频 01｜雨夜 | */
const OUTLINE_ROW = /^[ \t]*\|[ \t]*(?:视频(?:编号)?[ \t]*|第[ \t]*)?(\d+)[ \t]*段?[ \t]*(?:[｜：:][^|]*)?\|/

function outlineSection(markdown: string) {
  const lines = readMarkdownLines(markdown)
  const start = lines.findIndex(({ text }) => OUTLINE_HEADING.test(text))
  if (start < 0) return []
  const end = lines.findIndex(({ text }, index) => index > start && SECTION_HEADING.test(text))
  return lines.slice(start, end < 0 ? undefined : end)
}

const listedIn = (section: readonly { text: string }[]) =>
  section.flatMap(({ text }) => OUTLINE_ROW.exec(text)?.[1] ?? []).map(Number)

/** The segments that the outline promises. */
export const storyboard45OutlineVideos = (markdown: string): number[] => listedIn(outlineSection(markdown))

/** Throws unless the outline lists exactly these segments in order; `delivery` names them in the message. */
export function assertStoryboard45OutlineMatches(
  markdown: string,
  videoNumbers: readonly number[],
  delivery: string,
): void {
  const section = outlineSection(markdown)
  if (section.some(({ fenced }) => fenced)) throw new Error('45秒自动分镜大纲标题和表格不得放入 Markdown 代码围栏。')
  const listed = listedIn(section)
  if (listed.length !== videoNumbers.length || listed.some((video, index) => video !== videoNumbers[index])) {
    throw new Error(`45秒自动分镜大纲须逐段列出视频编号，并与${delivery}的数量、编号和顺序一致。`)
  }
}

export function storyboard45SecondLayoutIssue(block: string, shots: readonly StoryboardShot[]): string | undefined {
  const { totalDuration } = parseStoryboardPromptHeader(block)
  if (storyboardDuration(totalDuration) !== 45) return '每个45秒分镜段必须声明总时长45秒。'
  if (shots[0]?.start === undefined) return '45秒分镜必须使用带镜头时间码及镜内节点的方案 A。'
  return parseStoryboardTimeline(block, totalDuration)?.reason
}
