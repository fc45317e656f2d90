// The answer that the prop task asks for: a name and a description in plain text, in any of the ways models write it.
import { unquotedName } from '@shared/assets/candidate-name'
import type { ExtractedProp } from '@shared/props/types'
import { spellingOf } from '@shared/text/flexible-range'
import { withoutWhitespace } from '@shared/text/plain-text'
import type { PropExtractionResult } from '../candidates'
import { sectionsOf } from '../headings'

const NONE = /^(?:[无無]|(?:[无無]|未[发發][现現])(?:新增)?道具)[。.!！]?$/
const DESCRIPTION_LABEL = /^描述[：:]\s*/
const INTRODUCTION = /^(?:以下|道具提取|提取[结結]果)/

/** The first group is the name, a second the beginning of the description. */
const HEADINGS = [
  /^(?:(?:#{1,6}|[-*])\s+|\d+[.、)）]\s*)?(?:道具名[称稱]|道具|名[称稱])[：:]\s*(.+)$/,
  /^#{1,6}\s+(.+)$/,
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

export function parsePropText(reply: string): PropExtractionResult {
  const text = reply
    .trim()
    .replace(/\n```\s*$/, '')
    .replace(/^```.*/, '')
    .trim()
  if (NONE.test(text)) return { props: [], propText: true }

  const entries: { name: string; lines: string[] }[] = []
  const issues: string[] = []
  let followsBlank = true
  for (const line of text.split('\n').map((raw) => raw.replaceAll('**', '').trim())) {
    const forms = followsBlank ? [...HEADINGS, PARAGRAPH_PAIR] : HEADINGS
    followsBlank = !line
    if (!line) continue
    const [, name, firstLine = ''] = forms.map((form) => form.exec(line)).find(Boolean) ?? []
    const current = entries.at(-1)
    if (name) entries.push({ name: name.trim(), lines: [firstLine] })
    else if (current) current.lines.push(line.replace(/^[-*]\s+(?=描述)/, '').replace(DESCRIPTION_LABEL, ''))
    else if (!INTRODUCTION.test(line)) issues.push('未识别到道具名称和描述')
  }

  const props: ExtractedProp[] = []
  for (const { name, lines } of entries) {
    const description = lines.filter(Boolean).join('\n')
    if (description) props.push(textProp(name, description))
    else issues.push(`道具“${name}”缺少描述`)
  }
  if (!props.length && !issues.length) issues.push('道具提取没有返回可用文本；无道具时应明确返回“无新增道具”')
  return withIssues({ props, propText: true }, issues)
}

/** Names and quotations are looked for without regard to white space. */
export const compactSections = (chunkText: unknown) =>
  sectionsOf(chunkText).map(({ title, text }) => ({ title, text: withoutWhitespace(text) }))

/** A prop's evidence is where its name stands in the text; a name that stands nowhere was invented. */
export function anchorPropText(result: PropExtractionResult, chunkText: unknown): PropExtractionResult {
  const sections = compactSections(chunkText)
  const spell = spellingOf(sections.map(({ text }) => text).join('\n'))
  const props: ExtractedProp[] = []
  const issues: string[] = []
  for (const found of result.props) {
    const prop = { ...found, name: spell(unquotedName(found.name)) }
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
