import { getEditorSelectionText } from '@shared/text/editor-selection'
import { closeHistory } from '@tiptap/pm/history'
import { Fragment, type Node, type Slice } from '@tiptap/pm/model'
import { type EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { TextRange } from './ranges'
import { replaceSelectionByText } from './schema'

export interface SelectionReport {
  chapterId: string
  text: string
  /** The whole text before and after the selection, built only when it is read. */
  readonly prefixText: string
  readonly suffixText: string
}

export interface InsertionRequest {
  id: string
  chapterId: string
  mode: 'append' | 'replace-selection' | 'cursor'
  /** Plain text. */
  content: string
}

export function selectedText({ doc, selection }: Pick<EditorState, 'doc' | 'selection'>): string {
  return getEditorSelectionText(doc, selection.from, selection.to)
}

const textOf = (source: Fragment | Node) =>
  getEditorSelectionText(source, 0, source instanceof Fragment ? source.size : source.content.size)

/** A table has a line per row and tabs between its cells, which spreadsheets and chats take for a table. */
function linesOf(block: Node): string[] {
  if (block.type.name === 'table') return block.children.flatMap(linesOf)
  const cells = block.type.name === 'tableRow' ? block.children : []
  return [cells.length ? cells.map((cell) => textOf(cell).replaceAll('\n', ' ')).join('\t') : textOf(block)]
}

/** Of table cells, a selection's two ends would tell the first one only. */
export function textOfSlice({ content }: Slice): string {
  const hasTable = content.content.some(({ type }) => type.name.startsWith('table'))
  return hasTable ? content.content.flatMap(linesOf).join('\n') : textOf(content)
}

/** Nothing for a selection that is collapsed or blank. */
export function describeSelection(
  { doc, selection }: EditorState,
  chapterId: string,
  { from, to }: TextRange = selection,
): SelectionReport | null {
  const untrimmed = getEditorSelectionText(doc, from, to)
  const text = untrimmed.trim()
  if (!text) return null
  return {
    chapterId,
    text,
    get prefixText() {
      return getEditorSelectionText(doc, 0, from) + untrimmed.slice(0, untrimmed.indexOf(text))
    },
    get suffixText() {
      return untrimmed.slice(untrimmed.trimEnd().length) + getEditorSelectionText(doc, to, doc.content.size)
    },
  }
}

/** Only the caret stays: whoever comes back and types must not write over what he had selected, perhaps all of it. */
export function withCaretAlone(state: EditorState): Transaction {
  const { $head } = state.selection
  return state.tr.setSelection(TextSelection.between($head, $head))
}

function insertionTarget(state: EditorState, mode: InsertionRequest['mode']): Selection {
  const { doc, selection } = state
  if (mode === 'cursor') return selection.empty ? selection : Selection.near(selection.$to, -1)
  return mode === 'replace-selection' ? selection : Selection.atEnd(doc)
}

const isFinished = (text: string) => /[。！？…⋯～”’』」〞﹂﹄.!?"＂]\s*$/.test(text)

/** Behind a finished paragraph, or ahead of one, whole sentences are paragraphs of their own. */
function besideParagraph({ $from: { parent, parentOffset }, empty }: Selection, content: string): string {
  if (!empty || !parent.textContent) return content
  if (parentOffset === 0 && isFinished(content)) return `${content}\n`
  return parentOffset === parent.content.size && isFinished(parent.textContent) ? `\n${content}` : content
}

export function insertionStep(state: EditorState, { mode, content }: InsertionRequest): Transaction {
  const target = insertionTarget(state, mode)
  const text = mode === 'replace-selection' ? content : besideParagraph(target, content)
  return replaceSelectionByText(closeHistory(state.tr).setSelection(target), text).scrollIntoView()
}
