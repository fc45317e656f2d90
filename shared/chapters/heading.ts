// An episode's text begins with the episode's title, since the AI is asked to write it so.
import { escapeHtml } from '@shared/text/editor-html'
import { decodeEntities, isRichTextDocument, LAYOUT } from '@shared/text/plain-text'
import { hasScenesOf, withoutSceneNumbers, withScenesOf } from '@shared/text/scene-numbers'
import { readUnitTitle, withNumber } from '@shared/text/unit-titles'
import { cleanEpisodeTitleBody, extractShortDramaEpisodeNumber, hasOwnName } from '../text/episode-titles'

/** A first line without any marks in it. */
const FIRST_LINE = /^((?:<(?:p|h[1-6])\b[^>]*>)?)([^<\n]*)(?=<\/|\n|$)/

/** The line with which a text begins, where it is a heading: a number alone or with a name, and no paragraph. */
function headingLineOf(text: string): string {
  const [whole = '', line = ''] = /^\s*([^\n]*)(?:\n|$)/.exec(text) ?? []
  const rest = readUnitTitle(line)?.rest
  return rest !== undefined && /^(?:[：:\t \u3000].{0,60})?$/.test(rest) ? whole : ''
}

export const isHeading = (line: string): boolean => headingLineOf(line) !== ''

/** A plain text without the heading that it begins with. */
export const withoutHeading = (text: string): string => text.slice(headingLineOf(text).length)

function firstLineOf(body: string) {
  const [whole = '', start = '', line = ''] = FIRST_LINE.exec(body) ?? []
  return { start, line: decodeEntities(line).trim(), rest: body.slice(whole.length) }
}

/** What the studio calls what is new. 开篇 and 故事开端 may well be meant. */
const NAMES_OF_THE_NEW = ['新章节', '新分集', '新剧情节点', '剧情节点', '章节草稿']

/** The heading under a new title. One of the author's own keeps its words, and follows the number alone. */
function carryLine(line: string, formerTitle: string, title: string): string {
  const [own, former, next] = [line, formerTitle, title].map(readUnitTitle)
  // An author who takes the name away, or gives the first one, wants no stand-in in his text.
  const [was, is] = [former, next].map((read) => (NAMES_OF_THE_NEW.includes(read?.name ?? '') ? read?.label : ''))
  if (own && (line === formerTitle.trim() || (line === was && !is))) return (!was && is) || title
  const isNumbered = own && !own.last && own.unit === former?.unit && own.number === former.number && isHeading(line)
  return isNumbered && next?.number && next.number !== own.number ? withNumber(line, next.number) : line
}

/**
 * The body under its new title, which need not begin with a heading. The heads of scenes follow the episode's number, unless
 * the book `countsScenesAnew` in each: of the first episode alone that can't be told.
 */
export function carryHeading(body: string, formerTitle: string, title: string, countsScenesAnew = false): string {
  const { start, line, rest } = firstLineOf(body)
  const heading = carryLine(line, formerTitle, title)
  const carried = heading === line ? body : start + (isRichTextDocument(body) ? escapeHtml(heading) : heading) + rest
  const [former, number] = [formerTitle, title].map(extractShortDramaEpisodeNumber)
  const isRenumbered = former && number && former !== number && readUnitTitle(title)?.unit === '集'
  return isRenumbered && !countsScenesAnew ? withScenesOf(carried, former, number) : carried
}

/** A chapter or an item under another title. A pasted plot begins with its episode's title, as a script does. */
export const retitled = <Unit extends { title: string; summary: string }>(unit: Unit, title: string): Unit =>
  title === unit.title ? unit : { ...unit, title, summary: carryHeading(unit.summary, unit.title, title) }

const wordsOfTitle = (title: string) => title.replace(/[\s\p{P}]/gu, '')

/** 第三集, 第3集：新分集 and 第3集 退婚 are all 第3集：退婚. */
function isTitleOf(line: string, title: string): boolean {
  const [number, own] = [line, title].map(extractShortDramaEpisodeNumber)
  const [name, ownName] = [line, title].map((text) => wordsOfTitle(cleanEpisodeTitleBody(text)))
  const isUnnamed = !name || NAMES_OF_THE_NEW.includes(name)
  return number === own && (name === ownName || (isUnnamed && number !== undefined))
}

/**
 * What a chapter is called outside: one that nobody has named yet has the name with which its text begins, or else its
 * number alone.
 */
export function leavingTitle({ title, content }: { title: string; content: string }): string {
  const { line } = firstLineOf(content)
  const [number, own] = [line, title].map(extractShortDramaEpisodeNumber)
  const { label = '', name = '' } = readUnitTitle(title) ?? {}
  if (!hasOwnName(title) && isHeading(line) && hasOwnName(line) && number === own)
    return `${label}：${cleanEpisodeTitleBody(line)}`
  return NAMES_OF_THE_NEW.includes(name) ? label : title
}

/** The body for a place that has the title above it. A heading with another number or name stays. */
export function withoutTitleLine(body: string, title: string): string {
  const { line, rest } = firstLineOf(body)
  if (!isHeading(line) || !isTitleOf(line, title)) return body
  return rest.replace(/^(?:<\/(?:p|h[1-6])>|\n+)/, '')
}

/** Another version of a text, as the de-AI one, under the title that the text itself has by now. */
export function underHeadingOf(body: string, version: string): string {
  const [own, other] = [firstLineOf(body).line, firstLineOf(version).line]
  if (!isHeading(own) || !isHeading(other)) return version
  return carryHeading(version, other, own, !hasScenesOf(body, extractShortDramaEpisodeNumber(own) ?? 0))
}

/** Whether two plain texts say the same, whatever their layout and whatever the episode was called in each. */
export function isSameStory(one: string, other: string): boolean {
  // A heading that only one of them has may be all that its author has written by now.
  const areHeaded = isHeading(one) && isHeading(other)
  const wordsOf = (text: string) =>
    withoutSceneNumbers(areHeaded ? text.slice(headingLineOf(text).length) : text).replace(LAYOUT, '')
  return wordsOf(one) === wordsOf(other)
}
