// A repair never rewrites a storyboard: the model names a few replacements, and all are taken or none.
import { findWholeRecord } from '@shared/ai/extract-json'
import type { TextRange } from '@shared/text/flexible-range'
import { asList, asRecord, isSameValue } from '@shared/values'
import {
  isStoryboardIssueAutoRepairable,
  parseStoryboardCheckShots,
  type StoryboardCheckShot,
  storyboardCheckBody,
  storyboardIssueVideos,
} from './check-shots'
import { splitStoryboardVideoBlocks } from './segments'
import { storyboardSoundRanges } from './sound-ranges'
import type { StoryboardSoftCheckIssue } from './types'

/** Places are offsets into the check body. */
type Patch = TextRange & { newText: string }

const MAX_EDITS = 12
const MAX_OLD_LENGTH = 1500
const MAX_NEW_LENGTH = 2000

const isOneLine = (value: unknown, max: number): value is string =>
  typeof value === 'string' && value.length <= max && !/[\r\n]/.test(value)

const liesIn = ({ start, end }: TextRange, offset: number, text: string) =>
  start >= offset && end <= offset + text.length

function isAtIssue(stretch: TextRange, shotIds: string[], body: string, shots: StoryboardCheckShot[]): boolean {
  if (shots.some(({ id, offset, row }) => shotIds.includes(id) && liesIn(stretch, offset, row))) return true
  const lineStart = body.lastIndexOf('\n', stretch.start) + 1
  if (!/^←(?:承上|衔接至)/.test(body.slice(lineStart))) return false
  const videos = storyboardIssueVideos(shotIds)
  return splitStoryboardVideoBlocks(body).some(
    ({ video, offset, block }) => videos.includes(video) && liesIn(stretch, offset, block),
  )
}

/** A quote may end in the middle of a word, so an edit need only overlap it. */
function coversQuote({ start, end }: TextRange, outputQuote: string, body: string): boolean {
  const quote = outputQuote.trim()
  for (let at = body.indexOf(quote); at >= 0; at = body.indexOf(quote, at + 1)) {
    if (at < end && start < at + quote.length) return true
  }
  return false
}

function touchesSound({ start, end }: TextRange, shot: StoryboardCheckShot): boolean {
  return storyboardSoundRanges(shot).some((sound) => start < shot.offset + sound.end && shot.offset + sound.start < end)
}

function readPatch(
  edit: unknown,
  allowed: StoryboardSoftCheckIssue[],
  body: string,
  shots: StoryboardCheckShot[],
): Patch {
  const { oldText, newText, issueIds } = asRecord(edit)
  const ids = asList(issueIds)
  const isBound = ids.length > 0 && ids.every((id) => allowed.some((issue) => issue.id === id))
  if (!isOneLine(oldText, MAX_OLD_LENGTH) || !oldText.trim() || !isOneLine(newText, MAX_NEW_LENGTH) || !isBound) {
    throw new Error('局部修正越界或未绑定有证据的问题，保留原稿。')
  }
  const start = body.indexOf(oldText)
  if (start < 0 || body.includes(oldText, start + 1)) throw new Error('修正位置缺失或不唯一，保留原稿。')

  const patch = { start, end: start + oldText.length, newText }
  const cited = allowed.filter(({ id }) => ids.includes(id))
  if (!cited.some(({ outputQuote }) => coversQuote(patch, outputQuote, body))) {
    throw new Error('修正未覆盖该问题的实际证据，保留原稿。')
  }
  if (!cited.some(({ shotIds }) => isAtIssue(patch, shotIds, body, shots))) {
    throw new Error('修正超出问题对应镜头或相邻承接句，保留原稿。')
  }
  if (shots.some((shot) => touchesSound(patch, shot))) {
    throw new Error('局部修正触及受保护的对白或声音，保留原稿，需人工复核。')
  }
  return patch
}

/** What no patch may change about a shot. */
function fixedPart(shot: StoryboardCheckShot) {
  const { id, duration, start, end } = shot
  const sound = start === undefined ? shot.sound : storyboardSoundRanges(shot).map(({ text, node }) => ({ text, node }))
  return { id, duration, start, end, sound }
}

/** The whole patched storyboard. Throws the reason when any edit of the reply is refused. */
export function applyStoryboardSoftPatches(
  replyText: string,
  storyboard: string,
  issues: readonly StoryboardSoftCheckIssue[],
): string {
  const edits = asList(asRecord(findWholeRecord(replyText)?.data).edits)
  if (!edits.length || edits.length > MAX_EDITS) throw new Error('未提供1–12处可定位的局部修正，保留原稿。')
  const shots = parseStoryboardCheckShots(storyboard)
  const allowed = issues.filter((issue) => isStoryboardIssueAutoRepairable(issue, storyboard).repairable)
  const body = storyboardCheckBody(storyboard)
  const bodyStart = splitStoryboardVideoBlocks(storyboard)[0]?.offset ?? 0
  const lastFirst = edits.map((edit) => readPatch(edit, allowed, body, shots)).sort((a, b) => b.start - a.start)

  let patched = storyboard
  let limit = body.length
  for (const { start, end, newText } of lastFirst) {
    if (end > limit) throw new Error('局部修正相互重叠，保留原稿。')
    patched = patched.slice(0, bodyStart + start) + newText + patched.slice(bodyStart + end)
    limit = start
  }
  if (!isSameValue(parseStoryboardCheckShots(patched).map(fixedPart), shots.map(fixedPart))) {
    throw new Error('修正改变镜头结构、时长或对白声音，保留原稿，需人工复核。')
  }
  return patched
}
