// Models head the segments of a storyboard in ways of their own. Every reader knows one: "## 视频编号 01｜雨夜".
import { parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { unfencedLines, withPlainLabels } from '../markdown/lines'
import { findSegmentHeadings, findStoryboardSelfCheckOffset, isVideoNumber, twoDigits } from './segments'
import { withShotForms } from './shot-forms'

/** Groups are number and title. In 视频 1–3 it names no segment, and in 视频3一刀两断 the title begins with 一. */
const heading = (before: string, after = '') =>
  new RegExp(
    String.raw`^(?:第[^ 集]{1,4}集[ ｜|：:·-]*)?(?:[\d一二三四五六七八九十]{1,3}[.．、] ?)?${before} ?(\d+|${UNIT_NUMBER_TOKEN_PATTERN})` +
      String.raw`(?! ?[–—~至到-] ?\d|\w) ?${after}(.*)`,
  )
const ENDS_HERE = '(?=[ ｜|：:—–·（(-]|$)'
/** On a screen of the story stands 视频三天破亿 or 视频 10 秒后删除. The title may follow closely on 01 alone. */
const NAMES_VIDEO = `(?! (?:[万亿次个条秒]|分钟|小时|天[后内]))(?:${ENDS_HERE}|(?<=0[1-9]))`
const VIDEO = '(?:[视視][频頻]|V(?:ideo|IDEO))(?:[编編][号號]|段)? ?[：:]?'
/** Of a heading above all others, such as ## 视频1雨夜, if it has shots. */
const CLOSE_TITLE = heading(VIDEO)
/** The first that the storyboard uses counts: where a video is named, 第2段 is a part of it. */
const FORMS = [
  heading(VIDEO, NAMES_VIDEO),
  heading('(?:视频 ?)?第', `(?:段(?:视频|分镜)?|个视频)${ENDS_HERE}`),
  heading('(?:片段|段落)(?:编号)? ?[：:]?', ENDS_HERE),
]
/** These storyboards are tables. */
const LISTS = /^## (?:分镜图生成列表|视频提示词基础列表)/m

/** Without any Markdown. */
const BARE = /^[视視][频頻][编編][号號] ?\d+ ?(?:[｜|]|$)/
/** So begins a segment as well, if it has shots and no other is headed better: 视频 1：雨夜 or 【视频1】雨夜 */
const LOOSE = /^(?:\*\*|【)|^[视視][频頻] ?\d+ ?[：:｜|]/

/** The words of a heading of any level. A line that stands out in another way ranks below them all. */
function readHeading(line: string): { level: number; words: string } | undefined {
  const [, marks = '', text = ''] =
    /^[ \t]{0,3}(#{0,6})[ \t]*(?:\p{Extended_Pictographic}\uFE0F?[ \t]*)*(.*)/u.exec(line) ?? []
  const words = text.replace(/(?:\*\*|[\s【】])+/g, ' ').trim()
  if (marks) return { level: marks.length, words }
  if (/^\*\*.*\*\*[ \t]*$/.test(text) || BARE.test(words)) return { level: 7, words }
  if (/^【.*】[ \t]*$/.test(text)) return { level: 8, words }
  return LOOSE.test(text) ? { level: 9, words } : undefined
}

interface FoundHeading {
  video: number
  /** It may be a word of the story, and counts only with a first shot below it. */
  isDoubtful: boolean
  title: string
  level: number
  offset: number
  end: number
}

const SHOT = /镜头[ \t]*\d/
/** Also as the row of a table. Somebody may speak of 镜头1, too. */
const FIRST_SHOT = /^(?:[^“"「\n]*(?:镜[头号]|分镜)[ \t]*0*1(?!\d)|[ \t]*\|[ \t]*0*1[ \t]*\|)/m

function findHeadings(markdown: string, form: RegExp): FoundHeading[] {
  const held = new Set(findSegmentHeadings(markdown).map(({ video }) => video))
  const text = markdown.slice(0, findStoryboardSelfCheckOffset(markdown))
  const isTop = /^##[ \t]/m.test(text) ? /^##?[ \t]/ : /^#{1,3}[ \t]/
  const found = unfencedLines(text).flatMap(({ text: line, offset }): FoundHeading[] => {
    const { level = 0, words = '' } = readHeading(line) ?? {}
    const plain = form.exec(words)
    const [, token = '', rest = ''] = plain ?? (isTop.test(line) ? CLOSE_TITLE.exec(words) : null) ?? []
    const video = parseUnitNumberToken(token)
    if (!isVideoNumber(video) || held.has(video)) return []
    const title = rest.replace(/^[\s｜|：:—–·.．、，-]+/, '')
    // Beside headings, 【视频 3】 may stand on a telephone.
    const isDoubtful = !plain || level > 8 || (level > 6 && held.size > 0)
    return [{ video, title, level, isDoubtful, offset, end: offset + line.length }]
  })
  const best = held.size ? 1 : Math.min(...found.map(({ level }) => level))
  // Parts of a segment may repeat its number under headings of their own.
  const levels = new Map<number, number>()
  for (const { video, level } of found) levels.set(video, Math.min(level, levels.get(video) ?? level))
  const own = found.filter(({ video, level }) => level === levels.get(video) && (level < 8 || level === best))
  // So may an outline before them. Two segments that are numbered alike both have shots.
  const last = new Map(own.map((heading) => [heading.video, heading]))
  return own.filter((heading, at) => {
    const [block = ''] = markdown.slice(heading.end, own[at + 1]?.offset).split(/^##?[ \t]/m, 1)
    if (heading.isDoubtful) return FIRST_SHOT.test(block)
    return last.get(heading.video) === heading || SHOT.test(block)
  })
}

const withHeadings = (markdown: string, form: RegExp) =>
  findHeadings(markdown, form).reduceRight((text, { video, title, offset, end }) => {
    const own = `## 视频编号 ${twoDigits(video)}${title && `｜${title}`}`
    return text.slice(0, offset) + own + text.slice(end)
  }, markdown)

const CLOSE_DIGITS = /^[ \t]{0,3}(#{1,6})[ \t]*([视視][频頻][^\d\n]{0,5})(\d+)(?=(\p{Script=Han})?)/gmu

/** Where 视频23天后 follows 视频1, the 3 is the title's, as in 视频013天后. */
function withPartedNumbers(markdown: string): string {
  let [level, last] = [6, 0]
  return markdown.replace(CLOSE_DIGITS, (line, marks: string, words: string, digits: string, title?: string) => {
    if (marks.length > level) return line
    const own = title && new RegExp(`^0${last ? '*' : '+'}${last + 1}(?=\\d)`).exec(digits)?.[0]
    const isParted = own && Number(digits) !== last + 1
    level = marks.length
    last = isParted ? last + 1 : Number(digits)
    return isParted ? `${marks} ${words}${own}｜${digits.slice(own.length)}` : line
  })
}

/** An automatic storyboard with the headings, labels and times that it means. */
export function inStoryboardForm(reply: string): string {
  const markdown = withPartedNumbers(withPlainLabels(reply))
  if (LISTS.test(markdown)) return markdown
  const headed = FORMS.reduce(
    (text, form, at) => (at && findSegmentHeadings(text).length ? text : withHeadings(text, form)),
    markdown,
  )
  return withShotForms(headed)
}

/** For a document that was written elsewhere, or kept before its headings were brought into form. */
export const withSegments = (text: string) => (findSegmentHeadings(text).length ? text : inStoryboardForm(text))
