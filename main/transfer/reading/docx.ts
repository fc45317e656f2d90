import { posix } from 'node:path'
import { escapeHtml } from '@shared/text/editor-html'
import { classifyVolumeHeading, isContentsTitle, isNamedUnitHeading } from '@shared/text/headings'
import { elements, replaceSpans, type SpanKind, spansOf, withoutSpans } from '@shared/text/spans'
import { readUnitTitle } from '@shared/text/unit-titles'
import { tellManuscriptRows } from '@shared/transfer/outline-tables'
import { errorMessage } from '@shared/values'
import { createLabeler } from './docx-numbering'
import { decodeXmlReferences } from './html-text'
import { attributeOf, elementsOf, settingOf, tagsOf } from './xml'
import { openZip, type ZipArchive } from './zip'

/** Text that was deleted or moved away, earlier formatting, readings above characters, a text box's second copy. */
const UNREAD = elements('del|moveFrom|[pr]PrChange|rt|Fallback')
/** An emoji has its text only in the form for older programs, which may stand within either copy of a text box. */
const OLDER_FORM = /<(?:\w+:)?Fallback>((?:[^<]|<(?!\/?(?:\w+:)?(?:Fallback|txbxContent)\b))*?)<\/(?:\w+:)?Fallback>/g
const CDATA: SpanKind = { open: /<!\[CDATA\[/g, close: () => '\\]\\]>' }
const PIECE =
  /<(?:\w+:)?(?:t(?:\s[^<>]*)?(?<!\/)>(?<text>[^<]*)|instrText(?:\s[^<>]*)?(?<!\/)>(?<instruction>[^<]*)|pPr>(?<properties>(?:[^<]|<(?!(?:\w+:)?pPr>))*?)<\/(?:\w+:)?pPr>|(?<mark>tab|br|cr|noBreakHyphen|p|r|vanish|fldChar|txbxContent(?!\/))(?:\s[^<>]*)?\/?>|(?<note>(?:foot|end)note)Reference\s[^<>]*>)|<(?<end>\/?)(?:\w+:)?(?<part>tc|tr|tbl)(?:\s[^<>]*)?>|<\/(?:\w+:)?(?:p|txbxContent)>/g
/** Without its mark, a paragraph runs on into the next one, and so does a large initial letter. */
const RUNS_ON = /<(?:\w+:)?(?:(?:del|moveFrom)\s|vanish\s*\/|framePr\s[^<>]*\bdropCap=["'](?:drop|margin))[^<>]*>/
/** A line below a paragraph alone: what the word processor makes of a typed row of stars or dashes. */
const RULE_BELOW = /<(?:\w+:)?pBdr>\s*<(?:\w+:)?bottom\s(?![^<>]*"(?:nil|none)")[^<>]*>\s*<\/(?:\w+:)?pBdr>/
/** A character in a circle, or below its reading, can be a formula: eq \o\ac(○,囍) */
const SET_OVER = /^\s*eq\s.*\\o\s*\\a\w\s*\(.*[,;]([^(),;]+)\)\s*$/is
const TURNED_OFF = /val=["'](?:0|false|off)["']/
/**
 * A generated table of contents repeats every heading, and its last entry would take the preface as its text. Its own
 * heading is based on that of the chapters, and would take a number from them.
 */
const CONTENTS_STYLE = /(?:^toc|^contents|目录) ?(?:(?<entry>\d)$|heading|标题)/i
/** Styles build on each other a few times. */
const MAX_STYLE_DEPTH = 20
const LONGEST_NAME = 40
const MARKS: Record<string, string> = { tab: '\t', br: '\n', cr: '\n', noBreakHyphen: '-' }

async function readParts(zip: ZipArchive) {
  const read = async (name: string, evenDamaged = false) => (await zip.read(name, evenDamaged))?.toString('utf8') ?? ''
  const relation = tagsOf(await read('_rels/.rels'), 'Relationship').find((tag) =>
    attributeOf(tag, 'Type').endsWith('/officeDocument'),
  )
  const path = relation ? attributeOf(relation, 'Target').replace(/^\//, '') : 'word/document.xml'
  const document = replaceSpans(await read(path), CDATA, (_, text) => escapeHtml(text))
  if (!/<(?:\w+:)?body[\s/>]/.test(document)) throw new Error('找不到正文')
  // Web tools make such files. A word processor takes the page over when it saves them.
  if (/<(?:\w+:)?altChunk\s/.test(document))
    throw new Error('正文是嵌在里面的网页，请用文字处理软件打开，另存为 DOCX 后再导入')
  const beside = (name: string, evenDamaged = false) => read(posix.join(posix.dirname(path), name), evenDamaged)
  const notes = new Map<string, string>()
  for (const kind of ['footnote', 'endnote']) {
    for (const xml of elementsOf(await beside(`${kind}s.xml`), kind)) notes.set(kind + attributeOf(xml, 'id'), xml)
  }
  // The text is whole without these.
  const commentCount = elementsOf(await beside('comments.xml', true), 'comment').length
  const [styles, numbering] = [await beside('styles.xml', true), await beside('numbering.xml', true)]
  return { document, notes, commentCount, styles, numbering }
}

const readable = (xml: string) => withoutSpans(xml.replace(OLDER_FORM, '$1'), UNREAD)

function textOfNote(xml: string): string {
  const texts = spansOf(readable(xml), elements('t'))
  return Array.from(texts, ({ inner }) => decodeXmlReferences(inner))
    .join('')
    .trim()
}

/** The document, a text box in it or a cell of a table. */
interface Story {
  lines: string
  /** The paragraph that is being read. */
  text: string
  /** The number that the word processor sets before it. */
  label: string
  runsOn: boolean
  isRuled: boolean
  /** A line below several paragraphs is drawn once, below the last. */
  wasRuled: boolean
  /** Its style, when that belongs to a table of contents. */
  contents?: RegExpExecArray | null
  /** What follows it: its notes, and the text boxes beside it. */
  below: string
  /** The cells of the table that is being read. */
  rows: string[][]
  isCell: boolean
}

const newStory = (isCell = false): Story => ({
  lines: '',
  text: '',
  label: '',
  runsOn: false,
  isRuled: false,
  wasRuled: false,
  below: '',
  rows: [],
  isCell,
})

/** 第三章 and its name, which the author has parted by a line break within the heading. */
function joinHeading(text: string): string {
  const [number = '', name = '', ...others] = text.split('\n')
  const isHeading =
    others.length === 0 && name.trim() && name.length <= LONGEST_NAME && readUnitTitle(number)?.name === ''
  return isHeading ? `${number.trimEnd()} ${name.trim()}` : text
}

/** 1、第1章 夜航 would be no heading any more, so a number stands before no line that opens a chapter or a volume. */
function withLabel(text: string, label: string): string {
  const isHeading =
    readUnitTitle(text) ||
    isNamedUnitHeading(text) ||
    (['novel', 'short-drama'] as const).some((kind) => classifyVolumeHeading(text, kind) === 'named')
  // An empty line shows no number, but a chapter may have nothing else.
  const isShown = text.trim() || label.startsWith('第')
  return isShown && !isHeading ? label + text : text
}

function endParagraph(story: Story): void {
  const { contents, text } = story
  // Authors also set the heading of a foreword in the style of 目录.
  if (contents && (contents.groups?.entry || isContentsTitle(text))) story.text = ''
  else if (!story.runsOn) {
    if (story.wasRuled && !story.isRuled) story.lines += '\n'
    story.wasRuled = story.isRuled
    story.lines += `${withLabel(joinHeading(text), story.label)}\n${story.below}`
    story.text = story.label = story.below = ''
  }
  story.runsOn = story.isRuled = false
  story.contents = null
}

/** The name of each style by its id, and how it numbers: first its own settings, then those that it takes over. */
function readStyles(xml: string) {
  const styles = elementsOf(xml, 'style').map((style) => ({
    id: attributeOf(style, 'styleId'),
    name: settingOf(style, 'name'),
    basedOn: settingOf(style, 'basedOn'),
    own: elementsOf(style, 'numPr').join(''),
  }))
  const byId = new Map(styles.map((style) => [style.id, style]))
  function numberingOf(id: string, depth = 0): string {
    const style = depth < MAX_STYLE_DEPTH ? byId.get(id) : undefined
    return style ? style.own + numberingOf(style.basedOn, depth + 1) : ''
  }
  return new Map(styles.map(({ id, name }) => [id, { name, numbering: numberingOf(id) }]))
}

/**
 * One line per paragraph, as the author sees it with all changes accepted, and then one for each of its notes. Manual
 * line breaks stay. With `keepsRows` a table has a line for each row, its cells parted by tabs and their lines by `<br>`.
 */
export async function extractDocxText(
  bytes: Buffer,
  keepsRows = false,
): Promise<{ text: string; commentCount: number; hasHiddenText: boolean; hasDeletedText: boolean }> {
  const parts = await openZip(bytes)
    .then(readParts)
    .catch((error) => {
      throw new Error(`DOCX 文件无法打开：${errorMessage(error)}`)
    })
  const styles = readStyles(parts.styles)
  const labelOf = createLabeler(parts.numbering)
  const outer: Story[] = []
  let story = newStory()
  let formula = ''
  let isHidden = false
  let hasHiddenText = false
  function endTable() {
    const rows = story.rows.filter((cells) => cells.length > 0)
    story.rows = []
    if (keepsRows) {
      const oneLine = (cell: string) =>
        cell
          .trim()
          .replaceAll('\t', ' ')
          .replace(/\s*\n\s*/g, '<br>')
      story.lines += rows.map((cells) => `${cells.map(oneLine).join('\t')}\n`).join('')
      return
    }
    const told = tellManuscriptRows(rows.map((cells) => cells.map((cell) => cell.trim())))
    story.lines += told === undefined ? rows.flat().join('') : `${told}\n`
  }
  function endStory(): string {
    endTable()
    const { lines, text, below } = story
    story = outer.pop() ?? newStory()
    return lines + (text && `${text}\n`) + below
  }
  function endTextBox() {
    const told = endStory()
    story.below += told
  }
  function readTable(part: string, isEnd: boolean) {
    if (part === 'tbl' && isEnd) endTable()
    // No paragraph runs on into a table, nor past it.
    else if (part === 'tbl' && story.text) endParagraph(story)
    else if (part === 'tr' && !isEnd) story.rows.push([])
    else if (part === 'tc' && !isEnd) {
      outer.push(story)
      story = newStory(true)
    } else if (part === 'tc' && story.isCell) {
      const cell = endStory()
      story.rows.at(-1)?.push(cell)
    }
  }
  for (const { 0: tag, groups = {} } of readable(parts.document).matchAll(PIECE)) {
    const { text, instruction, properties, mark, note, part, end } = groups
    if (part) {
      readTable(part, end === '/')
    } else if (properties !== undefined) {
      const style = styles.get(settingOf(properties, 'pStyle'))
      story.contents = CONTENTS_STYLE.exec(style?.name ?? '')
      story.runsOn = RUNS_ON.test(properties)
      story.isRuled = RULE_BELOW.test(properties)
      // What the paragraph sets comes first, and so holds over its style.
      if (!story.runsOn && !story.contents) story.label = labelOf(properties + (style?.numbering ?? ''))
    } else if (mark === 'txbxContent') {
      outer.push(story)
      story = newStory()
    } else if (tag.endsWith('txbxContent>')) {
      if (outer.length > 0) endTextBox()
    } else if (tag.startsWith('</') || (mark === 'p' && tag.endsWith('/>'))) {
      endParagraph(story)
    } else if (mark === 'r') isHidden = false
    else if (mark === 'vanish') isHidden = !TURNED_OFF.test(tag)
    else if (isHidden) hasHiddenText ||= !!text?.trim()
    else if (instruction !== undefined) formula += decodeXmlReferences(instruction)
    else if (mark === 'fldChar') {
      // Other fields have their text behind a mark in their middle.
      if (attributeOf(tag, 'fldCharType') === 'end') story.text += SET_OVER.exec(formula)?.[1] ?? ''
      formula = ''
    } else if (note) {
      const id = note + attributeOf(tag, 'id')
      const text = textOfNote(parts.notes.get(id) ?? '')
      if (text) story.below += `注：${text}\n`
      // A file that names one again and again must not grow with it.
      parts.notes.delete(id)
    } else story.text += text === undefined ? (MARKS[mark ?? ''] ?? '') : decodeXmlReferences(text)
  }
  while (outer.length > 0) endTextBox()
  const hasDeletedText = /<(?:\w+:)?delText[\s>]/.test(parts.document)
  const { commentCount } = parts
  return { text: endStory(), commentCount, hasHiddenText, hasDeletedText }
}
