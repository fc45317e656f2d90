// One segment of a storyboard, taken out and put back so that every other character stays as it was.
import { uniqueBy } from '@shared/values'
import { readMarkdownLines, unfencedLines } from '../markdown/lines'
import { tableCells } from '../markdown/tables'
import { findSegmentHeadings, findSelfCheckHeading, parseVideoNumber, twoDigits } from './segments'
import { parseStoryboardShotLayout } from './shots'
import { STORYBOARD_CHECK_LIMIT } from './soft-check-report'
import { stripClosingLines } from './split-notices'
import { collectStoryboardStaticIssues } from './static-check'
import type { StoryboardOptions } from './types'

interface StoryboardVideoRange {
  video: number
  start: number
  end: number
  /** The text from `start` to `end`, not trimmed. */
  block: string
}

export interface StoryboardSegmentEntry {
  videoNumber: number
  title?: string
}

/** Unlike `splitStoryboardVideoBlocks` it also finds the segments behind a self-check. */
export function storyboardVideoBlocks(storyboard: string): StoryboardVideoRange[] {
  if (storyboard.length > STORYBOARD_CHECK_LIMIT) throw new Error('分镜超过单章修正容量，保留原稿。')
  return findSegmentHeadings(storyboard).map(({ video, offset }, index, headings) => {
    const stretch = storyboard.slice(offset, headings[index + 1]?.offset)
    const block = stretch.slice(0, findSelfCheckHeading(stretch))
    return { video, start: offset, end: offset + block.length, block }
  })
}

/** Nothing unless exactly one segment has the number. */
export function extractStoryboardVideoBlock(storyboard: string, video: number): StoryboardVideoRange | undefined {
  const found = storyboardVideoBlocks(storyboard).filter((range) => range.video === video)
  return video >= 1 && found.length === 1 ? found[0] : undefined
}

/** The text stands in its place, but breaks a rule. Whether it is used is for the author to say. */
export class DoubtfulSegmentError extends Error {
  constructor(
    message: string,
    /** The whole storyboard with it. */
    readonly output: string,
    readonly segment: string,
  ) {
    super(message)
  }
}

/** Without a heading it can only be the one that was asked for. One under another number may be its neighbour. */
function rewrittenBlocks(repaired: string, { video, block }: StoryboardVideoRange): { text: string; fault?: string }[] {
  const found = storyboardVideoBlocks(repaired)
  const own = found.filter((one) => one.video === video)
  const [other] = found
  if (own.length > 0 || found.length > 1) return own.map((one) => ({ text: one.block }))
  const [heading = ''] = block.split('\n', 1)
  const body = other?.block.replace(/^.*\n?/, '') ?? repaired.slice(0, findSelfCheckHeading(repaired))
  if (parseStoryboardShotLayout(body).shots.length === 0) return []
  return [{ text: `${heading}\n${body}`, fault: other && `模型写的是视频${twoDigits(other.video)}。` }]
}

/** Throws the reason when the rewritten text is refused. What it says around the segment is dropped. */
export function replaceStoryboardVideoBlock(
  storyboard: string,
  video: number,
  repaired: string,
  options: StoryboardOptions,
): { output: string; replacedBlock: string } {
  const target = extractStoryboardVideoBlock(storyboard, video)
  if (!target) throw new Error('原稿未能唯一定位目标视频段。')
  const [rewritten, ...others] = rewrittenBlocks(stripClosingLines(repaired), target)
  if (!rewritten || others.length) throw new Error('重修结果里没有目标视频段，或不止一份。')
  const replacement = rewritten.text.replace(/(?<!\s)(?:\s+-{3,})?\s*$/, '')
  const issue = collectStoryboardStaticIssues(replacement, { ...options, segmentCount: 1 }).find(
    ({ category, confidence }) => category === 'structure' && confidence === 'high',
  )
  const fault = rewritten.fault ?? issue?.message
  // An open fence would swallow all the segments that follow.
  if (findSelfCheckHeading(`${replacement}\n## 自检`) === undefined) {
    throw new Error('重修结果未通过结构检查：这一段没有写完整，原稿没有改动。')
  }

  const rest = storyboard.slice(target.start + target.block.trimEnd().length)
  const output = storyboard.slice(0, target.start) + replacement + rest
  if (fault) throw new DoubtfulSegmentError(`重修结果未通过结构检查：${fault}`, output, replacement)
  return { output, replacedBlock: target.block }
}

/** It stands in the place of a title: （15秒）. */
const LENGTH = /^[（(]?约?\s*\d+(?:\.\d+)?\s*(?:秒|s)[）)]?$/i

/** Reads the text of a heading such as "视频编号 03｜重逢". */
export function parseStoryboardSegmentHeading(heading: string): StoryboardSegmentEntry | undefined {
  const [, number, title] = /^视频编号\s*(\d+)(?!\w)\s*[｜|：:—–·-]?\s*(.*)/.exec(heading.trim()) ?? []
  return Number(number) > 0
    ? { videoNumber: Number(number), ...(title && !LENGTH.test(title) && { title }) }
    : undefined
}

/** The segments to navigate by, each number once. */
export function extractStoryboardSegments(storyboard: string): StoryboardSegmentEntry[] {
  const entries = unfencedLines(storyboard)
    .filter(({ text }) => /^##\s/.test(text))
    .flatMap(({ text }) => parseStoryboardSegmentHeading(text.slice(2).replace(/(?<![\s#])[\s#]+$/, '')) ?? [])
  return uniqueBy(entries, ({ videoNumber }) => videoNumber)
}

/** Once a segment was made anew or taken out, its plan and the self-check tell no more of it than its title. */
export function withPresentPlan(storyboard: string, video: number): string {
  const [heading = ''] = extractStoryboardVideoBlock(storyboard, video)?.block.split('\n') ?? []
  const title = parseStoryboardSegmentHeading(heading.replace(/^#+/, ''))?.title
  const first = findSegmentHeadings(storyboard)[0]?.offset ?? 0
  const selfCheck = findSelfCheckHeading(storyboard) ?? storyboard.length
  const ofVideo = new RegExp(`视频(?:编号)?[ \\t]*0*${video}(?!\\d)`)
  const lines = readMarkdownLines(storyboard).map(({ text, offset, end }) => {
    const cells = offset < first ? tableCells(text) : []
    const isPlan = cells.slice(0, -1).some((cell) => parseVideoNumber(cell) === video)
    if (isPlan) return title ? `| ${cells.with(-1, title).join(' | ')} |\n` : ''
    return offset > selfCheck && ofVideo.test(text) ? '' : storyboard.slice(offset, end)
  })
  return lines.join('')
}
