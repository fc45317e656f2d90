// The answer that the prop task asks for: a name and a description in plain text, in any of the ways models write it.
import { unquotedName } from '@shared/assets/candidate-name'
import type { ExtractedProp } from '@shared/props/types'
import { spellingOf } from '@shared/text/flexible-range'
import { withoutWhitespace } from '@shared/text/plain-text'
import { toSimplified } from '@shared/text/script'
import type { PropExtractionResult } from '../candidates'
import { sectionsOf } from '../headings'

/** Also in a sentence, such as 本片段没有需要单独建卡的新增道具。 */
const NONE = /^(?:无|[^：:\n。]{0,30}(?:无|没有?|未|不存在|不涉及)[^，,：:\n。是]{0,20}道具[^：:\n]{0,40})[。.!！]?$/
const DESCRIPTION_LABEL = /^描述[：:]\s*/
const INTRODUCTION =
  /^(?:#{1,6}\s+)?(?:以下|道具提取|提取[结結]果|好的|.{0,6}道具(?:清[单單]|列表)?$)|^[^#\d*-].*[：:]$/
/** What a model says about its choice, once it has made it. */
const CLOSING =
  /^(?:#{1,6}\s+)?[（(]?(?:(?:[补補]充)?[说說]明|[备備][注註]|[注註]|[总總][结結])(?:[：:]|$)|^以上(?:[为為]|是|道具)/

/** A name in bold on a line of its own heads its prop. */
const BOLD_NAME = /^\s*\*\*([^*：:。]{1,30})\*\*\s*$/

const LABELLED = /^(?:(?:#{1,6}|[-*])\s+)?(?:\d+[.、)）]\s*)?(?:道具名[称稱]|道具|名[称稱])\s*\d*[：:]\s*(.+)$/
/** The first group is the name, a second the beginning of the description. */
const HEADINGS = [
  LABELLED,
  /^#{1,6}\s+(?:\d+[.、)）]\s*)?(.+)$/,
  /^\d+[.、)）]\s*([^：:]+)[：:]\s*(.+)$/,
  // "- 描述：…" goes on with the prop above it.
  /^[-*]\s+(?!\s|描述[：:])([^：:]+)[：:]\s*(.+)$/,
  /^\d+[.、)）]\s+([^：:]+)$/,
]
const PARAGRAPH_PAIR = /^(?!描述[：:])([^：:]{1,80})[：:]\s*(.+)$/

const SNIPPET_BEFORE = 50
const SNIPPET_FROM_NAME = 110

function textProp(name: string, description: string): ExtractedProp {
  return {
    name,
    aliases: [],
    type: '道具',
    description,
    visualDescription: '',
    storyFunction: '',
    currentState: '',
    firstSeenTitle: '',
    chapterTitles: [],
    tags: [],
    appearances: [],
    evidence: [],
    importance: 'minor',
    confidence: 0.75,
  }
}

export function withIssues(result: PropExtractionResult, issues: readonly string[]): PropExtractionResult {
  if (!issues.length) return result
  return { ...result, propExtractionIssues: [...(result.propExtractionIssues ?? []), ...issues] }
}

const TABLE_HEAD = /^\|.*\|[ \t]*\n\|[\s:|-]+\|[ \t]*$/gm

/** The row of a table as an entry of a list, without its number. */
function rowAsEntry(row: string): string {
  const cells = row.split('|').flatMap((cell) => cell.trim() || [])
  const [name = '', ...facts] = /^\d+$/.test(cells[0] ?? '') ? cells.slice(1) : cells
  return `- ${name}：${facts.join('；')}`
}

export function parsePropText(reply: string): PropExtractionResult {
  const text = reply
    .trim()
    .replace(/\n```\s*$/, '')
    .replace(/^```.*/, '')
    .replace(TABLE_HEAD, '')
    .replace(/^\|.+\|[ \t]*$/gm, rowAsEntry)
    .trim()
  const saysNone = (words: string) => NONE.test(toSimplified(words))

  const entries: { name: string; lines: string[] }[] = []
  const issues: string[] = []
  let followsBlank = true
  let isClosing = false
  for (const line of text.split('\n').map((raw) => raw.replace(BOLD_NAME, '### $1').replaceAll('**', '').trim())) {
    const current = entries.at(-1)
    const isDescribed = followsBlank && current?.lines.some(Boolean)
    isClosing = CLOSING.test(line) ? !current || isDescribed === true : isClosing && !LABELLED.test(line)
    const forms = followsBlank ? [...HEADINGS, PARAGRAPH_PAIR] : HEADINGS
    followsBlank = !line
    if (!line || isClosing || (!current && (saysNone(line) || INTRODUCTION.test(line)))) continue
    const [, name, firstLine = ''] = forms.map((form) => form.exec(line)).find(Boolean) ?? []
    if (name) entries.push({ name: name.trim(), lines: [firstLine] })
    else if (current) current.lines.push(line.replace(/^[-*]\s+(?=描述)/, '').replace(DESCRIPTION_LABEL, ''))
    else issues.push('未识别到道具名称和描述')
  }

  const props: ExtractedProp[] = []
  for (const { name, lines } of entries) {
    const description = lines.filter(Boolean).join('\n')
    if (description) props.push(textProp(name, description))
    else issues.push(`道具“${name}”缺少描述`)
  }
  const isEmpty = !props.length && !issues.length && !text.split('\n').some(saysNone)
  if (isEmpty) issues.push('道具提取没有返回可用文本；无道具时应明确返回“无新增道具”')
  return withIssues({ props, propText: true }, issues)
}

/** Names and quotations are looked for without regard to white space. */
export const compactSections = (chunkText: unknown) =>
  sectionsOf(chunkText).map(({ title, text }) => ({ title, text: withoutWhitespace(text) }))

/** What a model has put behind the name in brackets tells of the prop. */
function withoutNote(prop: ExtractedProp, isThere: (name: string) => boolean): ExtractedProp {
  const [, name = '', note = ''] = /^(.+?)\s*[（(]([^（()）]+)[)）]$/.exec(prop.name) ?? []
  if (!name || isThere(prop.name) || !isThere(name)) return prop
  const isTold = prop.description.includes(note)
  return { ...prop, name, description: isTold ? prop.description : `${note}。${prop.description}` }
}

/** A prop's evidence is where its name stands in the text; a name that stands nowhere was invented. */
export function anchorPropText(result: PropExtractionResult, chunkText: unknown): PropExtractionResult {
  const sections = compactSections(chunkText)
  const spell = spellingOf(sections.map(({ text }) => text).join('\n'))
  const props: ExtractedProp[] = []
  const issues: string[] = []
  const isThere = (name: string) => sections.some(({ text }) => text.includes(withoutWhitespace(name)))
  for (const found of result.props) {
    const prop = withoutNote({ ...found, name: spell(unquotedName(found.name)) }, isThere)
    const name = withoutWhitespace(prop.name)
    const evidence = sections.flatMap(({ title, text }) => {
      const at = text.indexOf(name)
      const end = at + Math.max(SNIPPET_FROM_NAME, name.length)
      return at < 0 ? [] : { chapterTitle: title, snippet: text.slice(Math.max(0, at - SNIPPET_BEFORE), end) }
    })
    const chapterTitles = [...new Set(evidence.map(({ chapterTitle }) => chapterTitle))]
    const [firstSeenTitle] = chapterTitles
    if (firstSeenTitle === undefined) issues.push(`道具“${prop.name}”未在当前正文找到原名`)
    else props.push({ ...prop, chapterTitles, firstSeenTitle, evidence: evidence.slice(0, 4) })
  }
  return withIssues({ ...result, props }, issues)
}
