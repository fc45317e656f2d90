/*
 * Keeps a working list of review findings for the chapter being shown, marks the open replacements
 * in the text, and puts them in or takes them out again. A finding is resolved to a range against
 * the current document and the place the review plugin holds for it. That range is then drawn,
 * revealed or replaced. Marks change through messages on transactions, while statuses change in
 * the local list. An edit therefore sets the status first and redraws afterwards. Memory of past
 * acceptances outlives the list, so that a redo can be told from a fresh suggestion.
 */
import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { type Node, Slice } from '@tiptap/pm/model'
import { TextSelection } from '@tiptap/pm/state'
import type { TextRange } from './ranges'
import {
  type ChapterReviewFinding,
  checkFinding,
  type DiagnosticEvidenceAnchor,
  isReplaced,
  isWithinReplacement,
  locateEvidence,
  locateReplacement,
  type ReviewAnchorResolution,
  type ReviewStatusUpdate,
  resolveReviewAnchor,
} from './review-anchors'
import { ChapterReviewPluginKey, type ReviewMessage, reviewStateOf } from './review-marks'
import { pureTextFragment, sliceOfLines } from './schema'

interface ReviewDeps {
  editor: Editor
  /** The chapter whose formal text is shown; nothing while another document is. */
  reviewedChapterId(): string | undefined
  /**
   * Called by a revalidation, and never with an empty list.
   */
  onStatusChange(updates: ReviewStatusUpdate[]): void
}

type ApplyResult = { success: true } | { success: false; error: string }

const isOpenSuggestion = ({ kind, status }: ChapterReviewFinding) => kind === 'replace' && status === 'pending'

/** Lines of which nothing would be left go with their text, unless there are no others. */
function withItsLines(doc: Node, { from, to }: TextRange): TextRange {
  // The bounds may lie in different blocks, so what remains is the text before the first in its
  // block and the text after the second in its own.
  const [start, end] = [doc.resolve(from), doc.resolve(to)]
  // After an undo the place is the whole lines.
  if (!start.parent.isTextblock) return { from, to }
  const rest = doc.textBetween(start.start(), from) + doc.textBetween(to, end.end())
  // Climbs while the block is its parent's sole child, so that no empty shell stays behind. For
  // the one paragraph of a list item in a longer list, the item goes too.
  let { depth } = start
  while (depth > 1 && start.node(depth - 1).childCount === 1) depth--
  // Compares the number of siblings with the number the range touches. With three paragraphs and
  // the second one covered, that is 3 against 2 - 1 = 1, so the paragraph itself is removed. If
  // all three are covered, 3 equals 3 and just the text goes, which leaves a block to write in.
  const areAll = start.node(depth - 1).childCount === end.indexAfter(depth - 1) - start.index(depth - 1)
  return rest.trim() || areAll ? { from, to } : { from: start.before(depth), to: end.after(depth) }
}

/** Suggested replacements in the text. A missing or ambiguous anchor is refused, never guessed. */
export function createReview({ editor, reviewedChapterId, onStatusChange }: ReviewDeps) {
  // Copies owned by this closure. Accepting and rolling back write the status here without
  // touching the caller's objects.
  let findings: ChapterReviewFinding[] = []
  /** Also those whose acceptance was undone since. A new wording is another suggestion. */
  const onceAccepted = new Set<string>()
  const wordingOf = ({ id, replacementText }: ChapterReviewFinding) => id + replacementText
  /** Those whose source runs over several paragraphs. */
  const overLines = new Set<string>()

  const isReviewDocumentActive = () => reviewedChapterId() !== undefined
  const findingOf = (id: string) => findings.find((finding) => finding.id === id)
  const placeOf = (id: string) => reviewStateOf(editor.state).places.get(id)
  // Resolved anew at each call, because positions from an earlier document no longer hold after an
  // edit.
  const anchorOf = (finding: ChapterReviewFinding) =>
    resolveReviewAnchor(editor.state.doc, finding, placeOf(finding.id))
  /** After its acceptance was undone. The old words may be among the new ones, where they must not be found. */
  const isRedone = (finding: ChapterReviewFinding) =>
    (finding.status === 'pending' || finding.status === 'stale') &&
    onceAccepted.has(wordingOf(finding)) &&
    isReplaced(editor.state.doc, finding, placeOf(finding.id))
  // The transaction carries a message and no steps, so neither the text nor the undo history
  // changes.
  const send = (message: ReviewMessage) =>
    editor.view.dispatch(editor.state.tr.setMeta(ChapterReviewPluginKey, message))
  const clearReviewEvidence = () => send({ type: 'clear-diagnostic' })
  const currentActiveId = () => reviewStateOf(editor.state).activeId

  // Draws the open suggestions again. A redone one is left out, since its new words already stand
  // in the text. Without an id, no finding is passed as active.
  function redraw(activeId?: string): ReviewAnchorResolution[] {
    if (!isReviewDocumentActive()) {
      send({ type: 'clear' })
      return []
    }
    const resolutions = findings.filter((finding) => isOpenSuggestion(finding) && !isRedone(finding)).map(anchorOf)
    // A finding without a range gets no mark, but its resolution is still returned, so the caller
    // can learn the reason.
    send({ type: 'set', ranges: resolutions.flatMap(({ range }) => range ?? []), activeId })
    return resolutions
  }

  // Sets an empty selection at the start of the range, so typing afterwards does not overwrite the
  // passage.
  function reveal({ from }: TextRange): void {
    editor.view.focus()
    editor.view.dispatch(editor.state.tr.setSelection(TextSelection.create(editor.state.doc, from)).scrollIntoView())
  }

  function setReviewFindings(given: readonly ChapterReviewFinding[]): ReviewAnchorResolution[] {
    findings = given.map((finding) => ({ ...finding }))
    // Findings that arrive already accepted are remembered too, or a later undo and redo of them
    // would not be recognised.
    for (const finding of findings) if (finding.status === 'accepted') onceAccepted.add(wordingOf(finding))
    const activeId = currentActiveId()
    // The active finding stays active if the new list still holds its id.
    return redraw(activeId && findingOf(activeId)?.id)
  }

  function clearReviewFindings(): void {
    findings = []
    send({ type: 'clear' })
  }

  function activateReviewFinding(id?: string): void {
    send({ type: 'active', activeId: id })
    redraw(id)
  }

  /** The owner of the findings takes the updates over and hands the list in again. */
  function revalidateReviewFindings(): ReviewStatusUpdate[] {
    if (!isReviewDocumentActive() || findings.length === 0) return []
    // A redone finding is reported as accepted without a check of its source, which its
    // replacement has taken the place of. The others yield an update only where the check returns
    // one.
    const updates = findings.flatMap((finding): ReviewStatusUpdate | [] =>
      isRedone(finding)
        ? { id: finding.id, status: 'accepted' }
        : (checkFinding(editor.state.doc, finding, onceAccepted.has(wordingOf(finding)), placeOf(finding.id)) ?? []),
    )
    // Comes before the redraw, because the owner may hand in a new list during this call and the
    // marks should then follow that list.
    if (updates.length > 0) onStatusChange(updates)
    redraw(currentActiveId())
    return updates
  }

  function locateReviewFinding(id: string): boolean {
    if (!isReviewDocumentActive()) return false
    // Earlier evidence loses its mark even if the finding turns out to have no place.
    clearReviewEvidence()
    const finding = findingOf(id)
    if (finding?.kind !== 'replace') return false
    // An accepted finding is sought by its new words, others by their source.
    const range = finding.status === 'accepted' ? acceptedRangeOf(finding) : anchorOf(finding).range
    if (!range) return false
    redraw(id)
    reveal(range)
    return true
  }

  function locateReviewEvidence(anchor: DiagnosticEvidenceAnchor): 'resolved' | 'ambiguous' | 'missing' | 'inactive' {
    if (!isReviewDocumentActive()) return 'inactive'
    if (!anchor.evidence || anchor.chapterId !== reviewedChapterId()) return 'missing'
    clearReviewEvidence()
    const found = locateEvidence(editor.state.doc, anchor)
    // Either the evidence is missing or it fits several places. Nothing is marked or revealed
    // then.
    if (typeof found === 'string') return found
    send({ type: 'diagnostic', evidence: { ...found, id: anchor.id } })
    reveal(found)
    return 'resolved'
  }

  // Checks first, then changes the status, then the text. A refusal leaves both as they were.
  function applyReviewReplacement(id: string): ApplyResult {
    const refuse = (error: string): ApplyResult => ({ success: false, error })
    if (!isReviewDocumentActive()) return refuse('当前打开的是拆分稿，请先切回正文剧本再采纳')
    if (!editor.isEditable) return refuse('当前正文为只读，不能采纳修改')
    const finding = findingOf(id)
    if (!finding || !isOpenSuggestion(finding)) return refuse('该建议当前不能采纳')
    // The redo has already put the text in, so replacing again would double the change. The next
    // revalidation reports the status.
    if (isRedone(finding)) return { success: true }
    const { range, reason } = anchorOf(finding)
    if (!range) return refuse(reason ?? '原文已变化，请重新审阅')

    finding.status = 'accepted'
    onceAccepted.add(wordingOf(finding))
    if (isWithinReplacement(editor.state.doc, finding, range)) {
      // Another window has accepted it, and its text was here first.
      redraw()
      return { success: true }
    }
    // Starts a new undo step, so one undo takes back this replacement and not the typing before
    // it.
    const step = closeHistory(editor.state.tr)
    // Must be noted before the slice is built, which depends on it, and while the range still fits
    // the document. With it, two lines become two paragraphs. Without it, they become one
    // paragraph with a hard break. A rollback reads the same note to restore the source in its
    // former shape.
    if (!step.doc.resolve(range.from).sameParent(step.doc.resolve(range.to))) overLines.add(id)
    if (finding.replacementText) {
      step.replace(range.from, range.to, sliceFor(finding, finding.replacementText))
    } else {
      const { from, to } = withItsLines(editor.state.doc, range)
      step.delete(from, to)
    }
    // The old start is carried through the change, as a deletion may have removed the block around
    // it. The nearest place that can hold a cursor is taken.
    const place = step.doc.resolve(step.mapping.map(range.from))
    editor.view.dispatch(step.setSelection(TextSelection.near(place)).scrollIntoView())
    redraw()
    return { success: true }
  }

  /** Where paragraphs are replaced, every line is one; else all stay in the one paragraph. */
  const sliceFor = ({ id }: ChapterReviewFinding, text: string): Slice =>
    overLines.has(id) ? sliceOfLines(editor.schema, text) : new Slice(pureTextFragment(editor.schema, text), 0, 0)

  const acceptedRangeOf = (finding: ChapterReviewFinding) =>
    locateReplacement(editor.state.doc, finding, placeOf(finding.id))

  // Puts the source text back where the replacement is found. It returns false and changes nothing
  // if the finding is unknown, its replacement has no place, the text is read-only or another
  // document is shown.
  function rollbackReviewReplacement(id: string): boolean {
    const finding = isReviewDocumentActive() && editor.isEditable ? findingOf(id) : undefined
    const range = finding && acceptedRangeOf(finding)
    if (!finding || !range) return false
    finding.status = 'pending'
    // Kept out of the undo history, so an undo does not bring the replacement back by reverting
    // this step.
    const step = editor.state.tr.setMeta('addToHistory', false)
    editor.view.dispatch(step.replace(range.from, range.to, sliceFor(finding, finding.sourceText)))
    redraw()
    return true
  }

  return {
    isReviewDocumentActive,
    setReviewFindings,
    clearReviewFindings,
    activateReviewFinding,
    locateReviewFinding,
    applyReviewReplacement,
    rollbackReviewReplacement,
    revalidateReviewFindings,
    locateReviewEvidence,
    clearReviewEvidence,
  }
}
