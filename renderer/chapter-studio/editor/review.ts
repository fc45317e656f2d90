import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { TextSelection } from '@tiptap/pm/state'
import type { TextRange } from './ranges'
import {
  type ChapterReviewFinding,
  checkFinding,
  type DiagnosticEvidenceAnchor,
  locateText,
  type ReviewAnchorResolution,
  type ReviewStatusUpdate,
  resolveReplacement,
  resolveReviewAnchor,
} from './review-anchors'
import { ChapterReviewPluginKey, type ReviewMessage, reviewStateOf } from './review-marks'
import { pureTextFragment } from './schema'

interface ReviewDeps {
  editor: Editor
  /** The chapter whose formal text is shown; nothing while another document is. */
  reviewedChapterId(): string | undefined
  onStatusChange(updates: ReviewStatusUpdate[]): void
}

type ApplyResult = { success: true } | { success: false; error: string }

const isOpenSuggestion = ({ kind, status }: ChapterReviewFinding) => kind === 'replace' && status === 'pending'

/** Suggested replacements in the text. A missing or ambiguous anchor is refused, never guessed. */
export function createReview({ editor, reviewedChapterId, onStatusChange }: ReviewDeps) {
  let findings: ChapterReviewFinding[] = []

  const isReviewDocumentActive = () => reviewedChapterId() !== undefined
  const findingOf = (id: string) => findings.find((finding) => finding.id === id)
  const carrying = (message: ReviewMessage) => editor.state.tr.setMeta(ChapterReviewPluginKey, message)
  const send = (message: ReviewMessage) => editor.view.dispatch(carrying(message))
  const clearReviewEvidence = () => send({ type: 'clear-diagnostic' })
  const currentActiveId = () => reviewStateOf(editor.state).activeId

  function redraw(activeId?: string): ReviewAnchorResolution[] {
    if (!isReviewDocumentActive()) {
      send({ type: 'clear' })
      return []
    }
    const resolutions = findings.filter(isOpenSuggestion).map((one) => resolveReviewAnchor(editor.state.doc, one))
    send({ type: 'set', ranges: resolutions.flatMap(({ range }) => range ?? []), activeId })
    return resolutions
  }

  function reveal({ from }: TextRange): void {
    editor.view.focus()
    editor.view.dispatch(editor.state.tr.setSelection(TextSelection.create(editor.state.doc, from)).scrollIntoView())
  }

  function setReviewFindings(given: readonly ChapterReviewFinding[]): ReviewAnchorResolution[] {
    findings = given.map((finding) => ({ ...finding }))
    const activeId = currentActiveId()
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
    const updates = findings.flatMap((finding) => checkFinding(editor.state.doc, finding) ?? [])
    if (updates.length > 0) onStatusChange(updates)
    redraw(currentActiveId())
    return updates
  }

  function locateReviewFinding(id: string): boolean {
    if (!isReviewDocumentActive()) return false
    clearReviewEvidence()
    const finding = findingOf(id)
    if (finding?.kind !== 'replace') return false
    const { doc } = editor.state
    const range =
      finding.status === 'accepted' ? resolveReplacement(doc, finding) : resolveReviewAnchor(doc, finding).range
    if (!range) return false
    redraw(id)
    reveal(range)
    return true
  }

  function locateReviewEvidence(anchor: DiagnosticEvidenceAnchor): 'resolved' | 'ambiguous' | 'missing' | 'inactive' {
    if (!isReviewDocumentActive()) return 'inactive'
    if (!anchor.evidence || anchor.chapterId !== reviewedChapterId()) return 'missing'
    clearReviewEvidence()
    const found = locateText(editor.state.doc, anchor.evidence, anchor)
    if (typeof found === 'string') return found
    send({ type: 'diagnostic', evidence: { ...found, id: anchor.id } })
    reveal(found)
    return 'resolved'
  }

  function applyReviewReplacement(id: string): ApplyResult {
    const refuse = (error: string): ApplyResult => ({ success: false, error })
    if (!isReviewDocumentActive()) return refuse('当前打开的是拆分稿，请先切回正文剧本再采纳')
    if (!editor.isEditable) return refuse('当前正文为只读，不能采纳修改')
    const finding = findingOf(id)
    if (!finding || !isOpenSuggestion(finding)) return refuse('该建议当前不能采纳')
    const { range, reason } = resolveReviewAnchor(editor.state.doc, finding)
    if (!range) return refuse(reason ?? '原文已变化，请重新审阅')

    finding.status = 'accepted'
    const step = closeHistory(carrying({ type: 'accepted', id, position: range.from }))
    step.replaceWith(range.from, range.to, pureTextFragment(editor.schema, finding.replacementText))
    editor.view.dispatch(step.setSelection(TextSelection.create(step.doc, range.from)).scrollIntoView())
    redraw()
    return { success: true }
  }

  function acceptedRangeOf(finding: ChapterReviewFinding): TextRange | undefined {
    if (finding.replacementText) return resolveReplacement(editor.state.doc, finding)
    const position = reviewStateOf(editor.state).acceptedAt.get(finding.id)
    return position === undefined ? undefined : { from: position, to: position }
  }

  function rollbackReviewReplacement(id: string): boolean {
    const finding = isReviewDocumentActive() && editor.isEditable ? findingOf(id) : undefined
    const range = finding && acceptedRangeOf(finding)
    if (!finding || !range) return false
    finding.status = 'pending'
    const step = carrying({ type: 'rolled-back', id }).setMeta('addToHistory', false)
    editor.view.dispatch(step.replaceWith(range.from, range.to, pureTextFragment(editor.schema, finding.sourceText)))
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
