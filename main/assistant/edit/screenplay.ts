// Edits of a script are looked up in its plain text. Words within a line are changed where they stand; after all other
// edits, the new text becomes a body again.
import { ensureEditorHtmlContent } from '@shared/text/editor-html'
import type { TextRange } from '@shared/text/flexible-range'
import { htmlTablesToMarkdown, plainTextOfTag, replaceTags } from '@shared/text/plain-text'
import { escapeRegExp } from '@shared/text/search'
import { choice } from '@shared/values'
import { findWords, replaceWithinBlocks } from './novel'
import { parseBody, renderParagraphs, sourceOf } from './parsed-body'
import { ambiguousQuote, type ChapterEditRequest, type EditedBody, linesOf, quoted } from './request'
import { findSceneHead, findScreenplayRanges, TARGET_TYPES, type TargetType, withoutOpening } from './screenplay-ranges'
import { outsideNames, withoutOverlaps } from './selected-place'

const BLOCK_END_TAG = /^<\/(?:p|div|h[1-6]|blockquote)>$/i
const NAMED_REFERENCES = new Map(Object.entries({ nbsp: ' ', amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }))
const LONG_TARGET = 120

function decodeHtmlEntities(text: string): string {
  return text.replace(/&(?:(\w+)|#(\d+)|#x([\da-f]+));/gi, (reference, name?: string, decimal?: string, hex = '') => {
    if (name) return NAMED_REFERENCES.get(name) ?? reference
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16)
    return code <= 0x10ffff ? String.fromCodePoint(code) : reference
  })
}

function textOfMarkup(html: string): string {
  const marked = htmlTablesToMarkdown(html.replace(/\r\n?/g, '\n'))
  return decodeHtmlEntities(replaceTags(marked, (tag) => (BLOCK_END_TAG.test(tag) ? '\n\n' : plainTextOfTag(tag))))
    .replace(/(?<![^\S\n])[^\S\n]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** With a blank line between blocks, unlike the text that is counted and exported. */
export const getScreenplayEditText = (body: string) => textOfMarkup(ensureEditorHtmlContent(body))

/** The blocks that the new text still begins and ends with keep their markup, and so do lines that recur between. */
function renderScreenplay(text: string, oldBody: string): string {
  const body = parseBody(oldBody)
  const old = body.root.childNodes
    .map((node) => sourceOf(body, node))
    .map((html) => ({ html, text: textOfMarkup(html) }))
  if (!old.some((block) => block.text)) return renderParagraphs(linesOf(text))
  let rest = text
  let first = 0
  let end = old.length
  for (const [index, block] of old.entries()) {
    if (!block.text) continue
    if (!`${rest.trimStart()}\n`.startsWith(`${block.text}\n`)) break
    rest = rest.trimStart().slice(block.text.length)
    first = index + 1
  }
  for (const block of old.slice(first).reverse()) {
    const kept = rest.trimEnd().slice(0, rest.trimEnd().length - block.text.length)
    if (block.text && !(rest.trimEnd().endsWith(block.text) && /(?:^|\n)[^\S\n]*$/.test(kept))) break
    rest = kept
    end--
  }
  // The empty line that set a replaced scene apart stays.
  while (first < end && !old[first]?.text) first++
  const known = new Map(old.slice(first, end).map((block) => [block.text, block.html]))
  const written = linesOf(rest).map((line) => known.get(line.trim()) ?? renderParagraphs([line]))
  const htmlOf = (blocks: typeof old) => blocks.map(({ html }) => html)
  return [...htmlOf(old.slice(0, first)), ...written, ...htmlOf(old.slice(end))].join('')
}

/**
 * Other words at places of the text that each lie within a line. The marks around them stay, and so do tables. Nothing where
 * the text has more than the body, as between the cells of a table.
 */
function replaceWords(oldBody: string, text: string, ranges: TextRange[], newWords: string): string | undefined {
  const body = parseBody(oldBody)
  const known = new Map<string, Map<number, TextRange | undefined>>()
  function placesOf(words: string) {
    const places = findWords(body, words)
    const offsets = [...text.matchAll(new RegExp(escapeRegExp(words), 'g'))].map(({ index }) => index)
    return new Map(places.length === offsets.length ? offsets.map((offset, at) => [offset, places[at]]) : [])
  }
  const found = ranges.flatMap(({ start, end }) => {
    const words = text.slice(start, end)
    if (!words.trim() || words.includes('\n')) return []
    if (!known.has(words)) known.set(words, placesOf(words))
    return known.get(words)?.get(start) ?? []
  })
  return found.length === ranges.length ? replaceWithinBlocks(body, found, newWords) : undefined
}

function formatScreenplayMatchError(target: string, type: TargetType): string {
  const hint =
    target.length > LONG_TARGET
      ? '目标片段较长，短剧编辑请改用场景头、△ 动作行短句或一句人物台词短锚点。'
      : '请改用准确场景头、△ 动作行短句或一句人物台词短锚点。'
  return `短剧剧本定位失败（target_type=${type}）：${quoted(target, 80)}。${hint}`
}

export function computeShortDramaContentEdit(body: string, edit: ChapterEditRequest, selected?: TextRange): EditedBody {
  const { operation, position } = edit
  const text = getScreenplayEditText(body)
  const content = edit.content.trim()
  const target = edit.target?.trim() || edit.search?.trim()
  const type = choice(edit.targetType, TARGET_TYPES, 'text')
  const edited = (newText: string, preview: string) => ({ newContent: renderScreenplay(newText.trim(), body), preview })
  const insertedAt = (whole: string, offset: number) =>
    [whole.slice(0, offset).trimEnd(), content, whole.slice(offset)].join('\n\n')

  /** One place, unless all are asked for. */
  function find(wanted: string): TextRange[] {
    const isEverywhere = operation === 'replace' && edit.isEverywhere
    const found = findScreenplayRanges(text, wanted, type, isEverywhere ? undefined : selected)
    const places = isEverywhere ? outsideNames(text, found, edit.longerNames) : found
    if (places.length === 0) throw new Error(formatScreenplayMatchError(wanted, type))
    if (places.length > 1 && !isEverywhere) throw ambiguousQuote(wanted, places.length, edit)
    return withoutOverlaps(places)
  }

  const headOf = (scene: TextRange) => (type === 'scene' ? findSceneHead(text, scene, content) : undefined)

  function insertionOffset(): number {
    if (position === 'start') return 0
    if (position === 'end' || !target) return text.length
    const [range = { start: text.length, end: text.length }] = find(target)
    if (position === 'before') return range.start
    const head = headOf(range)
    // A heading begins a scene of its own.
    return head && head.start > range.start ? head.end : range.end
  }

  const size = `screenplay block (${content.length} chars)`
  if (operation === 'append') return edited(insertedAt(text, text.length), `Appended ${size}`)
  if (operation === 'insert') return edited(insertedAt(text, insertionOffset()), `Inserted ${size}`)
  if (operation !== 'replace') throw new Error(`Unsupported operation: ${operation}`)
  if (!target) throw new Error('replace requires search or target')
  const places = find(target).map((range) => headOf(range) ?? withoutOpening(text, range, type, content))
  const lines = linesOf(content)
  const newContent =
    (lines.length === 1 ? replaceWords(body, text, places, content) : undefined) ??
    // From the last to the first, as what stands before a place keeps its offsets.
    places.reduceRight((html, { start, end }) => {
      const whole = getScreenplayEditText(html)
      const newText = start === end ? insertedAt(whole, end) : whole.slice(0, start) + content + whole.slice(end)
      return renderScreenplay(newText.trim(), html)
    }, body)
  const count = edit.isEverywhere ? ` at ${places.length} places` : ''
  const preview = `Replaced screenplay ${type} ${quoted(target, 30)} -> ${quoted(content, 30)}${count}`
  return { newContent, preview }
}
