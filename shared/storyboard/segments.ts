import { trimmedText } from '@shared/values'
import { unfencedLines } from '../markdown/lines'

export interface StoryboardVideoBlock {
  video: number
  /** Where the segment's heading starts in the document. */
  offset: number
  block: string
}

export const MAX_VIDEO_NUMBER = 999

const SEGMENT_HEADING = /^##[ \t]+视频编号[ \t]*(\d+)(?!\w)/
const SELF_CHECK_HEADING = /^[ \t]{0,3}#{1,6}[ \t]*(?:[\d一二三四五六七八九十]{1,3}[.．、][ \t]*)?自检/

/** How the last segment ends and the next one begins. Whoever stands there, and what happens, may not be in this one. */
export const TRANSITION = /^[ \t>*-]*←(?:承上|衔接至).*$/gm

export function isVideoNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= MAX_VIDEO_NUMBER
}

/** Reads 12, "012" and "视频编号 12". */
export function parseVideoNumber(value: unknown): number | undefined {
  const number = typeof value === 'number' ? value : Number(/^(?:视频编号\s*)?(\d+)$/.exec(trimmedText(value))?.[1])
  return isVideoNumber(number) ? number : undefined
}

/** Segment, shot and dialogue numbers are written with at least two digits. */
export function twoDigits(number: number): string {
  return String(number).padStart(2, '0')
}

/** The first self-check heading that starts in [start, end); fences opened before `start` are not seen. */
export function findSelfCheckHeading(markdown: string, start = 0, end = markdown.length): number | undefined {
  const heading = unfencedLines(markdown.slice(start)).find(({ text }) => SELF_CHECK_HEADING.test(text))
  return heading && start + heading.offset < end ? start + heading.offset : undefined
}

export function findStoryboardSelfCheckOffset(markdown: string): number | undefined {
  return findSelfCheckHeading(markdown)
}

export function findSegmentHeadings(markdown: string): { video: number; offset: number }[] {
  return unfencedLines(markdown).flatMap(({ text, offset }) => {
    const match = SEGMENT_HEADING.exec(text)
    return match ? [{ video: Number(match[1]), offset }] : []
  })
}

/** The video segments in document order. Nothing after the self-check heading is one. */
export function splitStoryboardVideoBlocks(markdown: string): StoryboardVideoBlock[] {
  const body = markdown.slice(0, findStoryboardSelfCheckOffset(markdown))
  const headings = findSegmentHeadings(body)
  return headings.map(({ video, offset }, index) => ({
    video,
    offset,
    block: body.slice(offset, headings[index + 1]?.offset).trimEnd(),
  }))
}
