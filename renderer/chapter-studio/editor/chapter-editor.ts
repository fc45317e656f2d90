import { isHeading } from '@shared/chapters/heading'
import type { Surroundings } from '@shared/review/quotations'
import { isForeign } from '@shared/text/language'
import { withoutSceneNumbers } from '@shared/text/scene-numbers'
import { Editor } from '@tiptap/core'
import { closeHistory, isHistoryTransaction } from '@tiptap/pm/history'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import { ReplaceStep, StepMap } from '@tiptap/pm/transform'
import { copiedText, createClipboardSerializer, withoutClosingLines } from './clipboard'
import { watchComposition } from './composition'
import { createContentReports } from './content-reports'
import { type DocumentKey, mainDocumentKey } from './document-key'
import { ManuscriptKeysExtension, UnusedKeysExtension } from './keys'
import { LongTextExtension } from './long-text'
import { createReview } from './review'
import { locateEvidence, type ReviewStatusUpdate } from './review-anchors'
import { ChapterReviewExtension } from './review-marks'
import {
  manuscriptExtensions,
  parseHtml,
  sliceOfText,
  tamePastedHtml,
  toHtml,
  unindented,
  withoutEndlessParagraphs,
} from './schema'
import { EditorSearchExtension, refreshSearch, searchStateOf } from './search'
import { SegmentHeadingsExtension } from './segment-headings'
import {
  describeSelection,
  type InsertionRequest,
  insertionStep,
  type SelectionReport,
  selectedText,
  withCaretAlone,
} from './selection'
import { TableEdgesExtension } from './table-edges'
import { UndoStepsExtension } from './undo-steps'

export interface EditorDocument {
  key: DocumentKey
  chapterId: string
  html: string
  readOnly: boolean
}

interface ChapterEditorEvents {
  /** Whether the chapters are prose, whose paragraphs are indented, and no scripts. */
  isProse?(): boolean
  onContentChange(key: DocumentKey, html: string): void
  /** An undo or a redo has led to the text that was reported last. */
  onHistoryStep?(key: DocumentKey): void
  /** Whether the editor holds text that it has not reported yet. */
  onUnreportedChange?(unreported: boolean): void
  onSelectionChange?(selection: SelectionReport | null): void
  onConsumeInsertion?(requestId: string): void
  onReviewStatusChange?(updates: ReviewStatusUpdate[]): void
}

export type ChapterEditor = ReturnType<typeof createChapterEditor>

/** Beside the chapter: the AI has made it, and no versions are kept. */
const isBeside = ({ key }: EditorDocument) => key.startsWith('parallel:')

/** So many documents keep their cursor and undo history while another one is shown. */
const PARKED_DOCUMENTS = 12

/** Systems let their users choose up to this. */
const LONGEST_DOUBLE_CLICK_MS = 1000

const TEXT_ATTRIBUTES = {
  class: 'manuscript',
  role: 'textbox',
  'aria-label': '正文',
  'aria-multiline': 'true',
  spellcheck: 'false',
}

/** Where two texts differ, with the size of that in either of them: one range of a `StepMap`. */
function findChange(held: Fragment, other: Fragment, at = 0): [start: number, heldSize: number, size: number] | [] {
  const start = held.findDiffStart(other)
  const end = held.findDiffEnd(other)
  if (start === null || !end) return []
  // What is repeated at the edge of a change is found from both sides.
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  return [at + start, end.a + overlap - start, end.b + overlap - start]
}

/** Where the places of one text are in the other. An author who writes between two changes keeps his. */
function mapInto(held: Node, doc: Node): StepMap {
  if (held.childCount !== doc.childCount) return new StepMap(findChange(held.content, doc.content))
  let at = 0
  const ranges = held.children.flatMap((block, index) => {
    const change = findChange(Fragment.from(block), Fragment.from(doc.child(index)), at)
    at += block.nodeSize
    return change
  })
  return new StepMap(ranges)
}

/** Leaves alone what is the same in both texts. The rest is put in as it is: fitted in, a table would land in a cell. */
function changeInto(state: EditorState, doc: Node): Transaction {
  const [start, heldSize = 0, size = 0] = findChange(state.doc.content, doc.content)
  if (start === undefined) return state.tr
  // In one step: a long text may differ in thousands of paragraphs.
  const tr = state.tr.step(new ReplaceStep(start, start + heldSize, doc.slice(start, start + size)))
  return tr.setSelection(state.selection.map(tr.doc, mapInto(state.doc, doc)))
}

/** Takes over another text as one step of its own. */
function rewrite(state: EditorState, doc: Node): EditorState {
  const rewritten = state.apply(closeHistory(changeInto(state, doc)))
  // What is typed right behind it is a step of its own, too.
  return rewritten.apply(closeHistory(rewritten.tr))
}

/** Whether all that is new is what follows the chapter's title: the heading, and the numbers of scenes. */
const isRetitled = (held: Node, doc: Node): boolean =>
  held.childCount === doc.childCount &&
  held.children.every((block, at) => {
    const [before, after] = [block, doc.child(at)]
    if (before.eq(after) || (at === 0 && isHeading(before.textContent))) return true
    return withoutSceneNumbers(before.textContent) === withoutSceneNumbers(after.textContent)
  })

/** No undo leads back to the old title, and all that was done between can still be undone. */
function retitle(state: EditorState, doc: Node): EditorState {
  const { tr } = state
  mapInto(state.doc, doc).forEach((start, end, from, to) => {
    tr.step(new ReplaceStep(from, from + end - start, doc.slice(from, to)))
  })
  return state.apply(tr.setMeta('addToHistory', false))
}

/** The other text without the old one's history, in which an undo would bring that back. The cursor keeps its place. */
function replaceText({ doc: held, selection, plugins }: EditorState, doc: Node): EditorState {
  const map = mapInto(held, doc)
  const placeOf = (position: number) => doc.resolve(map.map(position, -1))
  const kept = TextSelection.between(placeOf(selection.anchor), placeOf(selection.head))
  return EditorState.create({ doc, selection: kept, plugins })
}

/** Shows one document at a time and reports its edits. Whoever creates it places `editor.view.dom` in the page. */
export function createChapterEditor(events: ChapterEditorEvents) {
  /** Its `html` is what the owner is known to hold: the text that was given, or reported last. */
  let shown: EditorDocument | undefined
  let hasComposedText = false
  let isForeignHtml = false
  let hasSteppedInHistory = false
  let isCutting = false
  let pressedAt = Number.NEGATIVE_INFINITY
  let hadKeyboard = false
  const parked = new Map<DocumentKey, { html: string; state: EditorState }>()
  const reports = createContentReports(sendReport)

  /** Its first click has closed a dialog above the text. The word below would be selected, and the next key replace it. */
  function isForeignDoubleClick(event: MouseEvent): boolean {
    const isForeign = event.detail > 1 && event.timeStamp - pressedAt > LONGEST_DOUBLE_CLICK_MS
    if (isForeign) event.preventDefault()
    else pressedAt = event.timeStamp
    return isForeign
  }

  const isProse = () => shown !== undefined && !isBeside(shown) && events.isProse?.() === true

  const editor: Editor = new Editor({
    extensions: [
      ...manuscriptExtensions,
      EditorSearchExtension,
      ChapterReviewExtension,
      LongTextExtension,
      ManuscriptKeysExtension,
      UnusedKeysExtension,
      TableEdgesExtension,
      UndoStepsExtension,
      SegmentHeadingsExtension.configure({ isActive: () => shown !== undefined && isBeside(shown) }),
    ],
    editable: false,
    // In prose, "1. " and "**" are the author's characters and no commands.
    enableInputRules: [SegmentHeadingsExtension],
    enablePasteRules: false,
    // It would work out after every key what was deleted, for an event that nobody listens to.
    enableCoreExtensions: { delete: false },
    injectCSS: false,
    editorProps: {
      // In a text in English, an apostrophe is no wider than one. The beginning tells the language.
      attributes: ({ doc }) =>
        isForeign(doc.textBetween(0, Math.min(doc.content.size, 300), ' '))
          ? { ...TEXT_ATTRIBUTES, lang: 'en' }
          : TEXT_ATTRIBUTES,
      transformPastedHTML(html) {
        isForeignHtml = !html.includes('data-pm-slice=')
        return tamePastedHtml(html)
      },
      // What is moved within the book keeps the blanks that its author has typed.
      transformPasted(slice) {
        const pasted = isForeignHtml ? unindented(slice) : slice
        isForeignHtml = false
        return new Slice(withoutEndlessParagraphs(pasted.content), pasted.openStart, pasted.openEnd)
      },
      // What is cut may be put back.
      handleDOMEvents: {
        cut() {
          isCutting = true
          queueMicrotask(() => (isCutting = false))
        },
        mousedown: (_, event) => isForeignDoubleClick(event),
        // The editor moves words within the text by itself. Those dropped elsewhere are copied.
        beforeinput: (_, event) => event.inputType === 'deleteByDrag' && event.preventDefault(),
      },
      transformCopied: (slice) => (shown && isBeside(shown) && !isCutting ? withoutClosingLines(slice) : slice),
      // By default it would drop the empty lines that part scenes.
      clipboardTextParser: (text, context) => sliceOfText(editor.schema, text, context.marks()),
      // By default a blank line would come between all paragraphs, also on the page on which the author publishes them.
      clipboardTextSerializer: (slice, view) => copiedText(slice, view, isProse()),
      scrollThreshold: { top: 34, bottom: 68, left: 0, right: 0 },
      scrollMargin: { top: 68, bottom: 102, left: 0, right: 0 },
    },
    onUpdate: noteEdit,
    onSelectionUpdate: reportSelection,
  })
  editor.view.setProps({ clipboardSerializer: createClipboardSerializer(editor.schema, isProse) })
  const composition = watchComposition(editor.view, { onSettled: reportComposedText, onAbandoned: reportComposedText })

  const review = createReview({
    editor,
    reviewedChapterId: () => (shown && shown.key === mainDocumentKey(shown.chapterId) ? shown.chapterId : undefined),
    onStatusChange: (updates) => events.onReviewStatusChange?.(updates),
  })

  function noteEdit({ transaction }: { transaction: Transaction }): void {
    if (!shown) return
    hasSteppedInHistory ||= isHistoryTransaction(transaction)
    events.onUnreportedChange?.(true)
    hasComposedText = composition.isComposing()
    if (!hasComposedText) reports.schedule(shown.key, editor.state.doc)
  }

  function reportComposedText(): void {
    if (shown && hasComposedText) reports.schedule(shown.key, editor.state.doc)
    hasComposedText = false
  }

  function sendReport(key: DocumentKey, doc: Node): void {
    const html = toHtml(doc)
    if (shown?.key === key) shown = { ...shown, html }
    events.onContentChange(key, html)
    if (hasSteppedInHistory) events.onHistoryStep?.(key)
    hasSteppedInHistory = false
    events.onUnreportedChange?.(hasComposedText)
    if (editor.view.composing) return
    if (searchStateOf(editor.state).term) editor.commands.command(refreshSearch)
    review.revalidateReviewFindings()
  }

  function reportSelection(): void {
    const report = shown ? describeSelection(editor.state, shown.chapterId) : null
    // A selection that is lost by clicking elsewhere stays reported.
    if (report || editor.view.hasFocus()) events.onSelectionChange?.(report)
  }

  /** During a composition this reports the text from before it. */
  const flushEditorContent = reports.flush

  function park(): void {
    flushEditorContent()
    if (!shown) return
    editor.commands.setSearchTerm('')
    review.clearReviewEvidence()
    parked.set(shown.key, { html: shown.html, state: editor.state.apply(withCaretAlone(editor.state)) })
    for (const key of [...parked.keys()].slice(0, -PARKED_DOCUMENTS)) parked.delete(key)
  }

  /** Every text has a state of its own, so that no undo brings one document's words into another. */
  function stateOf(next: EditorDocument | undefined): EditorState {
    const kept = next && parked.get(next.key)
    if (next) parked.delete(next.key)
    if (kept && kept.html === next?.html) return kept.state
    const doc = parseHtml(editor.schema, next?.html ?? '')
    const isOpen = next?.key === shown?.key
    const before = isOpen ? editor.state : kept?.state
    if (!before) return EditorState.create({ doc, plugins: editor.state.plugins })
    // A text is read-only while the author waits for a new one, from which an undo leads back. So it does from what the
    // AI has rewritten where no versions are kept.
    const isAwaited = isOpen && !editor.isEditable
    if (isAwaited || (next && isBeside(next))) return rewrite(before, doc)
    return isRetitled(before.doc, doc) ? retitle(before, doc) : replaceText(before, doc)
  }

  function replaceDocument(next: EditorDocument | undefined): void {
    composition.abandon()
    const { doc } = editor.state
    const { term, caseSensitive, matches, currentIndex } = searchStateOf(editor.state)
    if (next?.key !== shown?.key) park()
    // A text that arrives from outside for the open document replaces what was still to be reported.
    reports.drop()
    hasComposedText = false
    hasSteppedInHistory = false
    events.onUnreportedChange?.(false)
    const state = stateOf(next)
    const isSameDocument = next?.key === shown?.key
    shown = next
    editor.view.updateState(state)
    // The selection that was reported last belongs to the text that is gone.
    events.onSelectionChange?.(next && isSameDocument ? describeSelection(state, next.chapterId) : null)
    editor.commands.setSearchTerm(term, caseSensitive)
    const found = isSameDocument && matches[currentIndex]
    if (found) editor.commands.resumeSearch(mapInto(doc, state.doc).map(found.from))
    review.activateReviewFinding()
  }

  /** Call it whenever the document may have changed; the editor's own report, handed back, changes nothing. */
  function show(next: EditorDocument | undefined): void {
    if (next?.key !== shown?.key || next?.html !== shown?.html) replaceDocument(next)
    const editable = !!next && !next.readOnly
    if (editable === editor.isEditable) return
    composition.abandon()
    if (!editable) hadKeyboard = editor.view.hasFocus()
    editor.setEditable(editable, false)
    // While it is read-only it cannot hold the keyboard.
    if (editable && hadKeyboard && document.activeElement === document.body) editor.view.focus()
    flushEditorContent()
  }

  /** Selects what the author had marked, also after he has written on elsewhere. False when its place is not certain. */
  function reselect({ text, prefixText = '', suffixText = '' }: Partial<Surroundings> & { text: string }): boolean {
    if (selectedText(editor.state).trim() === text) return true
    const place = locateEvidence(editor.state.doc, { evidence: text, prefixText, suffixText })
    return typeof place !== 'string' && editor.commands.setTextSelection(place)
  }

  /** A request for another chapter is left alone. */
  function insert(request: InsertionRequest): void {
    if (request.chapterId !== shown?.chapterId) return
    if (editor.isEditable) {
      composition.abandon()
      flushEditorContent()
      // The author sees it, and writes on behind it.
      editor.view.focus()
      const { from } = editor.state.selection
      editor.view.dispatch(insertionStep(editor.state, request))
      flushEditorContent()
      const place = { from, to: editor.state.selection.to }
      // Another suggestion replaces this one.
      if (request.mode === 'replace-selection')
        events.onSelectionChange?.(describeSelection(editor.state, request.chapterId, place))
    }
    events.onConsumeInsertion?.(request.id)
  }

  /** When the page comes back. What was selected stays reported. */
  const restoreCaret = () => editor.view.dispatch(withCaretAlone(editor.state))

  function destroy(): void {
    composition.abandon()
    composition.stop()
    flushEditorContent()
    editor.destroy()
  }

  return {
    editor,
    show,
    insert,
    reselect,
    restoreCaret,
    flushEditorContent,
    abandonComposition: composition.abandon,
    getReviewDocumentKey: () => shown?.key,
    destroy,
    ...review,
  }
}
