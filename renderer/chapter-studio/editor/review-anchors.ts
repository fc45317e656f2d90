import { getEditorSelectionText } from '@shared/text/editor-selection'
import type { Node } from '@tiptap/pm/model'
import { findOccurrences, type TextRange } from './ranges'

/** What is expected immediately before and after a quoted text; either may be empty. */
interface Surroundings {
  prefixText: string
  suffixText: string
}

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

/** Pasted scripts are full of hard spaces, which reviews quote as plain ones. One character stays one. */
const withPlainSpaces = (text: string) => text.replaceAll('\u00a0', ' ')

const blocksByDocument = new WeakMap<Node, { start: number; text: string }[]>()

function textBlocksOf(doc: Node) {
  const known = blocksByDocument.get(doc)
  if (known) return known
  const blocks: { start: number; text: string }[] = []
  doc.descendants((node, position) => {
    if (!node.isTextblock) return true
    blocks.push({ start: position + 1, text: withPlainSpaces(getEditorSelectionText(node, 0, node.content.size)) })
    return false
  })
  blocksByDocument.set(doc, blocks)
  return blocks
}

/** Only the part of the context that lies inside the same block is compared. */
function fitsSurroundings(before: string, after: string, { prefixText, suffixText }: Surroundings): boolean {
  const fitsBefore = !prefixText || (before !== '' && before.endsWith(prefixText.slice(-before.length)))
  const fitsAfter = !suffixText || (after !== '' && after.startsWith(suffixText.slice(0, after.length)))
  return fitsBefore && fitsAfter
}

/** A text that occurs only once is trusted even when its surroundings have changed. */
export function locateText(doc: Node, sought: string, around: Surroundings): TextRange | 'missing' | 'ambiguous' {
  const occurrences = textBlocksOf(doc).flatMap(({ start, text }) =>
    findOccurrences(text, withPlainSpaces(sought)).map((offset) => ({
      range: { from: start + offset, to: start + offset + sought.length },
      fits: fitsSurroundings(text.slice(0, offset), text.slice(offset + sought.length), around),
    })),
  )
  if (occurrences.length === 0) return 'missing'
  const [only, ...others] = occurrences.length === 1 ? occurrences : occurrences.filter(({ fits }) => fits)
  return only && others.length === 0 ? only.range : 'ambiguous'
}

export function resolveReviewAnchor(doc: Node, finding: ChapterReviewFinding): ReviewAnchorResolution {
  const { id, kind, sourceText, replacementText } = finding
  if (kind !== 'replace' || !sourceText) return { id, status: 'diagnostic' }
  const found = locateText(doc, sourceText, finding)
  if (found === 'missing') return { id, status: 'unresolved', reason: '正文中已找不到完全一致的原文' }
  if (found === 'ambiguous') return { id, status: 'ambiguous', reason: '正文中存在多个相同原文，前后文无法唯一定位' }
  return { id, status: 'resolved', range: { ...found, id, replacementText } }
}

/** Where the text of an accepted suggestion stands now. */
export function resolveReplacement(doc: Node, finding: ChapterReviewFinding): ReviewRange | undefined {
  return resolveReviewAnchor(doc, { ...finding, kind: 'replace', sourceText: finding.replacementText }).range
}

/** The status that the finding should take in this text, when it is another than its own. */
export function checkFinding(doc: Node, finding: ChapterReviewFinding): ReviewStatusUpdate | undefined {
  const { id, kind, status, replacementText } = finding
  if (kind !== 'replace' || status === 'ignored') return undefined
  const { range, reason = '正文位置已变化' } = resolveReviewAnchor(doc, finding)
  if (status === 'pending') return range ? undefined : { id, status: 'stale', staleReason: reason }
  if (status === 'stale') return range && { id, status: 'pending' }

  const accepted = resolveReplacement(doc, finding)
  // A replacement that only adds to the source text still holds it; nobody has put that back.
  const isWithinAccepted = range && accepted && accepted.from <= range.from && range.to <= accepted.to
  if (range && !isWithinAccepted) return { id, status: 'pending' }
  if (replacementText && !accepted) return { id, status: 'stale', staleReason: '已采纳文本又被改成了其他内容' }
  return undefined
}
