import { choosePassage, isSourceBack, REWRITTEN_SINCE, type Surroundings, wasAccepted } from '@shared/review/quotations'
import { getEditorSelectionText } from '@shared/text/editor-selection'
import type { Node } from '@tiptap/pm/model'
import { findOccurrences, type TextRange } from './ranges'

export interface ChapterReviewFinding extends Surroundings {
  id: string
  /** Only a "replace" finding has an anchor in the text. */
  kind: string
  status: 'pending' | 'accepted' | 'stale' | 'ignored'
  sourceText: string
  replacementText: string
  staleReason?: string
}

export interface DiagnosticEvidenceAnchor extends Surroundings {
  id: string
  chapterId: string
  evidence: string
}

export interface ReviewRange extends TextRange {
  id: string
  replacementText: string
}

export interface ReviewAnchorResolution {
  id: string
  status: 'resolved' | 'unresolved' | 'ambiguous' | 'diagnostic'
  range?: ReviewRange
  reason?: string
}

export type ReviewStatusUpdate = Pick<ChapterReviewFinding, 'id' | 'status' | 'staleReason'>

const NOT_FOUND = '正文中已找不到完全一致的原文'
/** As from one cell of a table to the next. */
const SPANS_BLOCKS = '原文跨了几行，不能直接采纳或换写，请对照卡片在正文中修改'

/** Pasted scripts are full of hard spaces, which reviews quote as plain ones. One character stays one. */
export const withPlainSpaces = (text: string) => text.replaceAll('\u00a0', ' ')

interface TextBlock {
  start: number
  /** Where it begins in the text of the whole document. */
  offset: number
  text: string
}

const textsByDocument = new WeakMap<Node, { blocks: TextBlock[]; whole: string }>()

export function textsOf(doc: Node) {
  const known = textsByDocument.get(doc)
  if (known) return known
  const blocks: TextBlock[] = []
  let offset = 0
  doc.descendants((node, position) => {
    if (!node.isTextblock) return true
    const text = withPlainSpaces(getEditorSelectionText(node, 0, node.content.size))
    blocks.push({ start: position + 1, offset, text })
    offset += text.length + 1
    return false
  })
  const texts = { blocks, whole: blocks.map(({ text }) => text).join('\n') }
  textsByDocument.set(doc, texts)
  return texts
}

interface Occurrence extends TextRange {
  /** In the text of the whole document. */
  passage: TextRange
}

/** Where a passage of the whole document's text stands. */
export function placeOfPassage(doc: Node, { from, to }: TextRange): TextRange {
  const { blocks } = textsOf(doc)
  const positionOf = (at: number) => {
    const block = blocks.findLast(({ offset }) => offset <= at)
    return block ? block.start + at - block.offset : 0
  }
  return { from: positionOf(from), to: positionOf(to) }
}

/** Within one paragraph, or over several that follow each other. */
function occurrencesIn(doc: Node, sought: string): Occurrence[] {
  const quote = withPlainSpaces(sought)
  return findOccurrences(textsOf(doc).whole, quote).flatMap((from) => {
    const passage = { from, to: from + quote.length }
    const place = placeOfPassage(doc, passage)
    const areSiblings = doc.resolve(place.from).node(-1) === doc.resolve(place.to).node(-1)
    return areSiblings ? { ...place, passage } : []
  })
}

/** A text that occurs only once is trusted even when its surroundings have changed. */
function locateText(doc: Node, sought: string, around: Surroundings): TextRange | 'missing' | 'ambiguous' {
  const occurrences = occurrencesIn(doc, sought)
  if (occurrences.length === 0) return 'missing'
  const { whole } = textsOf(doc)
  const passage = choosePassage(
    whole,
    occurrences.map((one) => one.passage),
    around,
  )
  const found = occurrences.find((one) => one.passage === passage)
  return found ? { from: found.from, to: found.to } : 'ambiguous'
}

/** Evidence is only shown, so it may run over several lines. */
export function locateEvidence(
  doc: Node,
  anchor: Surroundings & { evidence: string },
): TextRange | 'missing' | 'ambiguous' {
  const { whole } = textsOf(doc)
  const quote = withPlainSpaces(anchor.evidence)
  const passages = findOccurrences(whole, quote).map((from) => ({ from, to: from + quote.length }))
  if (passages.length === 0) return 'missing'
  const passage = choosePassage(whole, passages, anchor)
  return passage ? placeOfPassage(doc, passage) : 'ambiguous'
}

const holds = (doc: Node, text: string, place?: TextRange): place is TextRange =>
  !!place && withPlainSpaces(getEditorSelectionText(doc, place.from, place.to)) === withPlainSpaces(text)

/** `place` is where the card has stood so far. It stands there as long as its text does. */
export function resolveReviewAnchor(
  doc: Node,
  finding: ChapterReviewFinding,
  place?: TextRange,
): ReviewAnchorResolution {
  const { id, kind, sourceText, replacementText } = finding
  if (kind !== 'replace' || !sourceText) return { id, status: 'diagnostic' }
  const found = holds(doc, sourceText, place) ? place : locateText(doc, sourceText, finding)
  if (found === 'missing') {
    const spansBlocks = textsOf(doc).whole.includes(withPlainSpaces(sourceText))
    return { id, status: 'unresolved', reason: spansBlocks ? SPANS_BLOCKS : NOT_FOUND }
  }
  if (found === 'ambiguous') return { id, status: 'ambiguous', reason: '正文中存在多个相同原文，前后文无法唯一定位' }
  return { id, status: 'resolved', range: { from: found.from, to: found.to, id, replacementText } }
}

/** Whether the suggested text stands in the card's place, as it does again after a redo. An undo may lose a deletion's. */
export const isReplaced = (doc: Node, finding: ChapterReviewFinding, place?: TextRange): boolean =>
  holds(doc, finding.replacementText, place) && !isSourceBack(textsOf(doc).whole, finding)

/** Where the text of an accepted suggestion stands now; for a deletion, where it was. */
export function locateReplacement(doc: Node, finding: ChapterReviewFinding, place?: TextRange): TextRange | undefined {
  const { replacementText } = finding
  if (holds(doc, replacementText, place)) return place
  const found = locateText(doc, replacementText, finding)
  return typeof found === 'string' ? undefined : found
}

/** A suggestion that only adds words leaves its source in the text. */
export function isWithinReplacement(doc: Node, { replacementText }: ChapterReviewFinding, { from, to }: TextRange) {
  return occurrencesIn(doc, replacementText).some((one) => one.from <= from && to <= one.to)
}

/** The author has words of his own where an accepted suggestion had added some. To accept it again would add them to his. */
const isWordedAnew = (doc: Node, finding: ChapterReviewFinding, place?: TextRange) =>
  withPlainSpaces(finding.replacementText).includes(withPlainSpaces(finding.sourceText)) &&
  holds(doc, finding.sourceText, place) &&
  !isSourceBack(textsOf(doc).whole, finding, 1)

function statusOfAccepted(doc: Node, finding: ChapterReviewFinding, place?: TextRange): ReviewStatusUpdate {
  const { id, sourceText, replacementText } = finding
  if (holds(doc, sourceText, place) && !isWordedAnew(doc, finding, place)) return { id, status: 'pending' }
  if (replacementText && holds(doc, replacementText, place)) return { id, status: 'accepted' }
  if (isSourceBack(textsOf(doc).whole, finding)) return { id, status: 'pending' }
  const isKept = !replacementText || occurrencesIn(doc, replacementText).length > 0
  return isKept ? { id, status: 'accepted' } : { id, status: 'stale', staleReason: REWRITTEN_SINCE }
}

function statusOfOpen(doc: Node, finding: ChapterReviewFinding, place?: TextRange): ReviewStatusUpdate {
  const { id } = finding
  const { range, reason = '正文位置已变化' } = resolveReviewAnchor(doc, finding, place)
  return range ? { id, status: 'pending' } : { id, status: 'stale', staleReason: reason }
}

/** The status that the finding should take in this text, when it is another than its own. */
export function checkFinding(doc: Node, finding: ChapterReviewFinding, isUndone: boolean, place?: TextRange) {
  if (finding.kind !== 'replace' || finding.status === 'ignored') return undefined
  const isAccepted = wasAccepted(finding) || (isUndone && isWordedAnew(doc, finding, place))
  const update = (isAccepted ? statusOfAccepted : statusOfOpen)(doc, finding, place)
  return update.status === finding.status ? undefined : update
}
