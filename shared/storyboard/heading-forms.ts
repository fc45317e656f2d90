// Models head the segments of a storyboard in ways of their own. Every reader knows one: "## 视频编号 01｜雨夜".
import { parseUnitNumberToken, UNIT_NUMBER_TOKEN_PATTERN } from '@shared/text/unit-numbers'
import { unfencedLines, withPlainLabels } from './markdown'
import { findSegmentHeadings, findStoryboardSelfCheckOffset, isVideoNumber, twoDigits } from './segments'
import { withShotForms } from './shot-forms'

/** A heading of any level, or a line in bold print. */
const heading = (label: string) =>
  new RegExp(String.raw`^[ \t]{0,3}(?:#{1,6}[ \t]*(?:\*\*)?|\*\*)[ \t]*${label}(?:\*\*)?[ \t]*$`)
/** In 视频 1–3 it names no segment. */
const NUMBER = `(${UNIT_NUMBER_TOKEN_PATTERN})(?![ \\t]*[–—~至到-][ \\t]*\\d)`
/** These storyboards are tables. */
const LISTS = /^## (?:分镜图生成列表|视频提示词基础列表)/m
const BY_LABEL = heading(String.raw`视频(?:编号|段)?[ \t]*${NUMBER}(?!\w)[ \t]*[｜|：:—–·-]*[ \t]*(.*?)`)
const BY_ORDER = heading(String.raw`第[ \t]*${NUMBER}[ \t]*段(?:视频|分镜)?(?:[ \t]*[｜|：:—–·-]+[ \t]*(.*?)|[ \t]*)`)

function withHeadings(markdown: string, form: RegExp): string {
  const held = new Set(findSegmentHeadings(markdown).map(({ video }) => video))
  const lines = unfencedLines(markdown.slice(0, findStoryboardSelfCheckOffset(markdown)))
  return lines.reduceRight((text, { text: line, offset }) => {
    const [, token = '', title] = form.exec(line) ?? []
    const video = parseUnitNumberToken(token)
    // An outline before them may list the same segments under headings of its own.
    if (!isVideoNumber(video) || held.has(video)) return text
    held.add(video)
    const own = `## 视频编号 ${twoDigits(video)}${title ? `｜${title}` : ''}`
    return text.slice(0, offset) + own + text.slice(offset + line.length)
  }, markdown)
}

/** An automatic storyboard with the headings, labels and times that it means. */
export function inStoryboardForm(reply: string): string {
  const markdown = withPlainLabels(reply)
  if (LISTS.test(markdown)) return markdown
  const labelled = withHeadings(markdown, BY_LABEL)
  return withShotForms(findSegmentHeadings(labelled).length ? labelled : withHeadings(labelled, BY_ORDER))
}
