import { posix } from 'node:path'
import { escapeHtml } from '@shared/text/editor-html'
import { elements, replaceSpans, type SpanKind, spansOf, withoutSpans } from '@shared/text/spans'
import { errorMessage } from '@shared/values'
import { createUnitLabeler } from './docx-numbering'
import { decodeXmlReferences } from './html-text'
import { attributeOf, elementsOf, settingOf, tagsOf } from './xml'
import { openZip, type ZipArchive } from './zip'

/** Text that was deleted or moved away, earlier formatting, readings above characters, a text box's second copy. */
const UNREAD = elements('del|moveFrom|pPrChange|rt|Fallback')
const CDATA: SpanKind = { open: /<!\[CDATA\[/g, close: () => '\\]\\]>' }
const PIECE =
  /<(?:\w+:)?(?:t(?:\s[^<>]*)?(?<!\/)>(?<text>[^<]*)|pPr>(?<properties>(?:[^<]|<(?!(?:\w+:)?pPr>))*?)<\/(?:\w+:)?pPr>|(?<mark>tab|br|cr|noBreakHyphen|p)(?:\s[^<>]*)?\/?>|(?<note>(?:foot|end)note)Reference\s[^<>]*>)|<\/(?:\w+:)?p>/g
/** Without its mark, a paragraph runs on into the next one. */
const DELETED_MARK = /<(?:\w+:)?(?:del|moveFrom)\s[^<>]*\/>/
/** A generated table of contents repeats every heading, and its last entry would take the preface as its text. */
const CONTENTS_STYLE = /^(?:toc|contents|目录) ?\d$/i
const MARKS: Record<string, string> = { tab: '\t', br: '\n', cr: '\n', noBreakHyphen: '-' }

async function readParts(zip: ZipArchive) {
  const read = async (name: string) => (await zip.read(name))?.toString('utf8') ?? ''
  const relation = tagsOf(await read('_rels/.rels'), 'Relationship').find((tag) =>
    attributeOf(tag, 'Type').endsWith('/officeDocument'),
  )
  const path = relation ? attributeOf(relation, 'Target').replace(/^\//, '') : 'word/document.xml'
  const document = replaceSpans(await read(path), CDATA, (_, text) => escapeHtml(text))
  if (!/<(?:\w+:)?body[\s/>]/.test(document)) throw new Error('找不到正文')
  const beside = (name: string) => read(posix.join(posix.dirname(path), name))
  const notes = new Map<string, string>()
  for (const kind of ['footnote', 'endnote']) {
    for (const xml of elementsOf(await beside(`${kind}s.xml`), kind)) notes.set(kind + attributeOf(xml, 'id'), xml)
  }
  const commentCount = elementsOf(await beside('comments.xml'), 'comment').length
  const [styles, numbering] = [await beside('styles.xml'), await beside('numbering.xml')]
  return { document, notes, commentCount, styles, numbering }
}

function textOfNote(xml: string): string {
  const texts = spansOf(withoutSpans(xml, UNREAD), elements('t'))
  return Array.from(texts, ({ inner }) => decodeXmlReferences(inner))
    .join('')
    .trim()
}

/**
 * One line per paragraph, as the author sees it with all changes accepted, and then one for each of its notes. Manual
 * line breaks stay.
 */
export async function extractDocxText(bytes: Buffer): Promise<{ text: string; commentCount: number }> {
  const parts = await openZip(bytes)
    .then(readParts)
    .catch((error) => {
      throw new Error(`DOCX 文件无法打开：${errorMessage(error)}`)
    })
  const styles = new Map(elementsOf(parts.styles, 'style').map((xml) => [attributeOf(xml, 'styleId'), xml]))
  const labelOf = createUnitLabeler(parts.numbering)
  const pieces: string[] = []
  const notes: string[] = []
  let isContents = false
  let runsOn = false
  for (const { 0: tag, groups = {} } of withoutSpans(parts.document, UNREAD).matchAll(PIECE)) {
    const { text, properties, mark, note } = groups
    if (properties !== undefined) {
      const style = styles.get(settingOf(properties, 'pStyle')) ?? ''
      isContents = CONTENTS_STYLE.test(settingOf(style, 'name'))
      runsOn = DELETED_MARK.test(properties)
      // What the paragraph sets comes first, and so holds over its style.
      if (!runsOn) pieces.push(labelOf(properties + style))
    } else if (tag.startsWith('</') || (mark === 'p' && tag.endsWith('/>'))) {
      if (!isContents && !runsOn) pieces.push('\n', ...notes.splice(0))
      isContents = false
      runsOn = false
    } else if (note) {
      const id = note + attributeOf(tag, 'id')
      const text = textOfNote(parts.notes.get(id) ?? '')
      if (text) notes.push(`注：${text}\n`)
      // A file that names one again and again must not grow with it.
      parts.notes.delete(id)
    } else if (!isContents) pieces.push(text === undefined ? (MARKS[mark ?? ''] ?? '') : decodeXmlReferences(text))
  }
  return { text: pieces.join(''), commentCount: parts.commentCount }
}
