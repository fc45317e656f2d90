import { isVideoNumber, splitStoryboardVideoBlocks, twoDigits } from './segments'
import { parseStoryboardShotLayout, type StoryboardShot } from './shots'
import { STORYBOARD_CHECK_LIMIT } from './soft-check-report'
import { storyboardSoundRanges } from './sound-ranges'
import type { StoryboardSoftCheckIssue } from './types'

/** Its `offset` counts from the start of the check body. */
export interface StoryboardCheckShot extends StoryboardShot {
  video: number
  /** Segment and shot number, such as 03-07. */
  id: string
}

type StoryboardAutoRepairVerdict = { repairable: true } | { repairable: false; reason: string }

const REPAIRABLE_CATEGORIES = ['source', 'continuity', 'emotion', 'modules']

/** What a soft check reads: the segments, without the preamble and the model's own self-check. */
export function storyboardCheckBody(text: string): string {
  const segments = splitStoryboardVideoBlocks(text)
  const last = segments.at(-1)
  return last ? text.slice(segments[0]?.offset, last.offset + last.block.length) : text
}

/** Throws for a storyboard over capacity: a check of its first part must not pass for a check of the whole. */
export function assertStoryboardCheckable(text: string): void {
  if (text.length > STORYBOARD_CHECK_LIMIT) {
    throw new Error('分镜超过软校验单次容量；保留原稿并标为待复核，不截断后宣称通过。')
  }
}

export const storyboardShotId = (video: number, shot: number) => `${twoDigits(video)}-${twoDigits(shot)}`

export function parseStoryboardCheckShots(text: string): StoryboardCheckShot[] {
  assertStoryboardCheckable(text)
  return splitStoryboardVideoBlocks(storyboardCheckBody(text)).flatMap(({ video, offset, block }) =>
    parseStoryboardShotLayout(block).shots.map((shot) => ({
      ...shot,
      video,
      id: storyboardShotId(video, shot.number),
      offset: offset + shot.offset,
    })),
  )
}

function touchesProtectedSound(shot: StoryboardShot, quote: string): boolean {
  const ranges = storyboardSoundRanges(shot)
  for (let at = shot.row.indexOf(quote); at >= 0; at = shot.row.indexOf(quote, at + 1)) {
    if (ranges.some(({ start, end }) => at < end && start < at + quote.length)) return true
  }
  return false
}

export function isStoryboardIssueAutoRepairable(
  issue: Pick<StoryboardSoftCheckIssue, 'origin' | 'category' | 'shotIds' | 'outputQuote'>,
  outputText: string,
): StoryboardAutoRepairVerdict {
  const manual = { repairable: false, reason: '需人工核对整段结构' } as const
  if (issue.origin === 'static' && issue.category === 'modules') {
    return { repairable: false, reason: '服装外观纪律请通过段级重修处理' }
  }
  const quote = issue.outputQuote.trim()
  const shotIds = new Set(issue.shotIds)
  if (!shotIds.size || !quote || outputText.length > STORYBOARD_CHECK_LIMIT) return manual
  const shots = parseStoryboardCheckShots(outputText).filter(({ id }) => shotIds.has(id))
  if (shots.length !== shotIds.size) return manual

  const inPicture = shots.some(({ picture }) => picture.includes(quote))
  const inSound = shots.some(({ sound }) => sound.includes(quote))
  if ((inSound && !inPicture) || shots.some((shot) => touchesProtectedSound(shot, quote))) {
    return { repairable: false, reason: '对白/声音栏受保护，请手动调整' }
  }
  if (!REPAIRABLE_CATEGORIES.includes(issue.category)) return manual
  const isTransition = /^←(?:承上|衔接至)/.test(quote) && storyboardCheckBody(outputText).includes(quote)
  return inPicture || isTransition ? { repairable: true } : manual
}

/** The segments that shot ids cite, each once. */
export function storyboardIssueVideos(shotIds: readonly string[]): number[] {
  return [...new Set(shotIds.map((id) => Number.parseInt(id, 10)).filter(isVideoNumber))]
}
