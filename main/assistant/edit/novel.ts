// Edits of prose: the text is found by its words, and only the paragraphs that it touches are written anew.
import type { TextRange } from '@shared/text/flexible-range'
import { escapeRegExp } from '@shared/text/search'
import {
  type BodyParent,
  isElement,
  type ParsedBody,
  parseBody,
  type Run,
  rangeOf,
  renderBlock,
  renderParagraphs,
  sharedMarks,
  type TextBlock,
  textBlocksOf,
} from './parsed-body'
import { ambiguousQuote, type ChapterEditRequest, type EditedBody, linesOf, quoted } from './request'
import { findAtSelection, outsideNames, placesOfQuote } from './selected-place'

/** A paragraph cut in two, with the marks of the character by which the place was found. */
interface Cut {
  block: TextBlock
  before: Run[]
  after: Run[]
  marks: Run['marks']
}

interface Splice extends TextRange {
  html: string
}

/** A table keeps its shape when its text goes. */
const TABLE_PART = /^(?:colgroup|thead|tbody|tfoot|tr|td|th)$/
const LINE_END = '\u2029'

const textOf = (runs: Run[]) => runs.map(({ text }) => text).join('')
const plainTextOf = (blocks: TextBlock[]) => textOf(blocks.flatMap(({ runs }) => runs)).replaceAll('\u00a0', ' ')

/** Without any line breaks at paragraph ends: its offsets are those by which an edit finds its place. */
export function getNovelEditText(body: string): string {
  return plainTextOf(textBlocksOf(parseBody(body)))
}

/** Offsets into the edit text of all that the text matches line by line. */
function matchLines(blocks: TextBlock[], pattern: RegExp): TextRange[] {
  const lined = blocks
    .map(({ runs }) => runs.map(({ text, atom }) => (atom?.startsWith('<br') ? LINE_END : text)).join(''))
    .join(LINE_END)
    .replaceAll('\u00a0', ' ')
  const offsetOf = (index: number) => lined.slice(0, index).replaceAll(LINE_END, '').length
  return [...lined.matchAll(pattern)].flatMap(({ 0: found, index }) =>
    found ? { start: offsetOf(index), end: offsetOf(index + found.length) } : [],
  )
}

/** A prompt shows the body line by line, so a model quotes it with line breaks that the edit text lacks. */
function findAcrossLines(blocks: TextBlock[], wanted: string): TextRange[] {
  // A list item is shown behind a dash.
  const lines = linesOf(wanted).map((line) => escapeRegExp(line.trim()).replace(/^- /, '(?:- )?'))
  return matchLines(blocks, new RegExp(lines.join(`[^\\S${LINE_END}]*${LINE_END}\\s*`), 'g'))
}

/** In the order of the document. They may stand several times in a line, but not across lines. */
export const findWords = (body: ParsedBody, words: string): TextRange[] =>
  matchLines(textBlocksOf(body), new RegExp(escapeRegExp(words.replaceAll('\u00a0', ' ')), 'g'))

function cutAt(blocks: TextBlock[], character: number, side: 'before' | 'after'): Cut {
  let passed = 0
  for (const block of blocks) {
    for (const [index, run] of block.runs.entries()) {
      const offset = character - passed + Number(side === 'after')
      passed += run.text.length
      if (character >= passed) continue
      const part = (text: string) => (text ? [{ ...run, text }] : [])
      const before = [...block.runs.slice(0, index), ...part(run.text.slice(0, offset))]
      const after = [...part(run.text.slice(offset)), ...block.runs.slice(index + 1)]
      return { block, before, after, marks: run.marks }
    }
  }
  throw new RangeError(`No character at ${character}`)
}

function removalsWithin(parent: BodyParent, gap: TextRange): Splice[] {
  return parent.childNodes.flatMap((node) => {
    const { start, end } = rangeOf(node)
    if (end <= gap.start || start >= gap.end) return []
    const goesWhole = start >= gap.start && end <= gap.end && !TABLE_PART.test(node.nodeName)
    if (goesWhole) return [{ start, end, html: '' }]
    return isElement(node) ? removalsWithin(node, gap) : []
  })
}

/** The splices stand in the order of the document. */
function spliced({ html }: ParsedBody, splices: Splice[]): string {
  return splices.reduceRight((text, splice) => text.slice(0, splice.start) + splice.html + text.slice(splice.end), html)
}

/** As a paste would: the first line goes on from the text before, the last one runs into the text after. */
function replaceBetween(body: ParsedBody, from: Cut, to: Cut, lines: string[]): string {
  const marks = sharedMarks(from.marks, to.marks)
  const areSiblings = from.block.parent === to.block.parent
  const last = Math.max(0, lines.length - 1)
  const paragraphs = (lines.length > 0 ? lines : ['']).map((text, index) => {
    const runs = [...(index ? [] : from.before), { text, marks }, ...(index === last && areSiblings ? to.after : [])]
    return renderBlock(runs, index ? undefined : from.block.element)
  })
  const html = paragraphs.join('')
  if (areSiblings) return spliced(body, [{ start: from.block.start, end: to.block.end, html }])
  return spliced(body, [
    { ...from.block, html },
    ...removalsWithin(body.root, { start: from.block.end, end: to.block.start }),
    { ...to.block, html: renderBlock(to.after, to.block.element) },
  ])
}

function replaceAt(body: ParsedBody, { start, end }: TextRange, lines: string[]): string {
  const blocks = textBlocksOf(body)
  return replaceBetween(body, cutAt(blocks, start, 'before'), cutAt(blocks, end - 1, 'after'), lines)
}

/** Other words at all of these places. Nothing where one of them is more than a part of a paragraph. */
export function replaceWithinBlocks(body: ParsedBody, places: TextRange[], text: string): string | undefined {
  let passed = 0
  let count = 0
  const splices = textBlocksOf(body).flatMap((block): Splice[] => {
    const start = passed
    passed += textOf(block.runs).length
    const own = places.filter((place) => place.start >= start && place.end <= passed)
    if (own.length === 0) return []
    count += own.length
    const runs = own.reduceRight((held, place) => {
      const from = cutAt([{ ...block, runs: held }], place.start - start, 'before')
      const to = cutAt([{ ...block, runs: held }], place.end - 1 - start, 'after')
      return [...from.before, { text, marks: sharedMarks(from.marks, to.marks) }, ...to.after]
    }, block.runs)
    return [{ start: block.start, end: block.end, html: renderBlock(runs, block.element) }]
  })
  return count === places.length ? spliced(body, splices) : undefined
}

function insertAt(body: ParsedBody, { block, before, after, marks }: Cut, lines: string[]): string {
  const { start, end, element } = block
  const paragraphs = renderParagraphs(lines)
  if (!textOf(after)) return spliced(body, [{ start: end, end, html: paragraphs }])
  if (!textOf(before)) return spliced(body, [{ start, end: start, html: paragraphs }])
  const around = sharedMarks(before.at(-1)?.marks ?? marks, after[0]?.marks ?? marks)
  const html =
    lines.length === 1
      ? renderBlock([...before, { text: lines.join(''), marks: around }, ...after], element)
      : renderBlock(before, element) + paragraphs + renderBlock(after, element)
  return spliced(body, [{ start, end, html }])
}

export function computeNovelEdit(stored: string, edit: ChapterEditRequest, selected?: TextRange): EditedBody {
  const { operation, content, search, position } = edit
  const body = parseBody(stored)
  const blocks = textBlocksOf(body)
  const text = plainTextOf(blocks)
  const lines = linesOf(content)
  const kept = text.trim() ? body.html : ''

  /** One place, unless all are asked for. */
  function find(wanted: string, role: 'target' | 'anchor'): TextRange[] {
    const sought = wanted.replaceAll('\u00a0', ' ')
    const isEverywhere = operation === 'replace' && edit.isEverywhere
    const atSelection = isEverywhere ? undefined : findAtSelection(text, sought, selected)
    if (atSelection) return [atSelection]
    const acrossLines = text.includes(sought) ? [] : findAcrossLines(blocks, sought)
    const found = acrossLines.length > 0 ? acrossLines : placesOfQuote(text, sought)
    const places = isEverywhere ? outsideNames(text, found, edit.longerNames) : found
    if (places.length === 0) throw new Error(`Could not find ${role} text: ${quoted(wanted, 50)}`)
    if (places.length > 1 && !isEverywhere) throw ambiguousQuote(wanted, places.length, edit)
    return places
  }

  function inserted(): string {
    if (position === 'start') return renderParagraphs(lines) + kept
    if (position === 'end') return kept + renderParagraphs(lines)
    if (!search) throw new Error('insert requires search or start/end position')
    const [{ start, end } = { start: 0, end: 1 }] = find(search, 'anchor')
    const cut = position === 'before' ? cutAt(blocks, start, 'before') : cutAt(blocks, end - 1, 'after')
    return insertAt(body, cut, lines)
  }

  if (operation === 'append') {
    return { newContent: kept + renderParagraphs(lines), preview: `Appended ${content.length} chars` }
  }
  if (operation === 'insert') return { newContent: inserted(), preview: `Inserted ${content.length} chars` }
  if (operation !== 'replace') throw new Error(`Unsupported operation: ${operation}`)
  const wanted = search?.trim()
  if (!wanted) throw new Error('replace requires search')
  const places = find(wanted, 'target')
  const newContent =
    (lines.length === 1 ? replaceWithinBlocks(body, places, lines.join('')) : undefined) ??
    // From the last to the first, as what stands before a place keeps its offsets.
    places.reduceRight((html, place) => replaceAt(parseBody(html), place, lines), body.html)
  const count = edit.isEverywhere ? ` at ${places.length} places` : ''
  return { newContent, preview: `Replaced ${quoted(wanted, 30)} -> ${quoted(content, 30)}${count}` }
}
