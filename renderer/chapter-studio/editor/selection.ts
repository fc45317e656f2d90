import { getEditorSelectionText } from '@shared/text/editor-selection'
import { Extension } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { Fragment, type Node, type Slice } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { mapRange, type TextRange } from './ranges'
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

type SavedSelection = (TextRange & { text: string }) | undefined

const SAVED_SELECTION = new PluginKey<SavedSelection>('savedSelection')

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

function rememberedAt(doc: Node, { from, to }: TextRange): SavedSelection {
  const text = getEditorSelectionText(doc, from, to)
  return text.trim() ? { from, to, text } : undefined
}

function nextSavedSelection(transaction: Transaction, held: SavedSelection): SavedSelection {
  const { doc, mapping, selection, selectionSet } = transaction
  const given: TextRange | undefined = transaction.getMeta(SAVED_SELECTION)
  if (given) return rememberedAt(doc, given)
  return (selectionSet && rememberedAt(doc, selection)) || mapRange(held, mapping)
}

/** Remembers the last selection, for a replacement that arrives after the author has clicked elsewhere. */
export const SavedSelectionExtension = Extension.create({
  name: 'savedSelection',
  addProseMirrorPlugins: () => [
    new Plugin<SavedSelection>({ key: SAVED_SELECTION, state: { init: () => undefined, apply: nextSavedSelection } }),
  ],
})

export const savedSelectionOf = (state: EditorState): TextRange | undefined => SAVED_SELECTION.getState(state)

/** Only the caret stays: whoever comes back and types must not write over what he had selected, perhaps all of it. */
export function withCaretAlone(state: EditorState): Transaction {
  const { $head } = state.selection
  return state.tr.setSelection(TextSelection.between($head, $head))
}

/** For a text that is left. */
export const withoutSelection = (state: EditorState): Transaction =>
  withCaretAlone(state).setMeta(SAVED_SELECTION, { from: 0, to: 0 })

function insertionTarget(state: EditorState, mode: InsertionRequest['mode']): Selection {
  const { doc, selection } = state
  if (mode === 'cursor') return selection.empty ? selection : Selection.near(selection.$to, -1)
  if (mode !== 'replace-selection') return Selection.atEnd(doc)
  const saved = SAVED_SELECTION.getState(state)
  if (!selection.empty || !saved || getEditorSelectionText(doc, saved.from, saved.to) !== saved.text) return selection
  return TextSelection.between(doc.resolve(saved.from), doc.resolve(saved.to))
}

const isFinished = (text: string) => /[。！？…⋯～”’』」〞﹂﹄.!?"＂]\s*$/.test(text)

/** Behind a finished paragraph, or ahead of one, whole sentences are paragraphs of their own. */
function besideParagraph({ $from: { parent, parentOffset }, empty }: Selection, content: string): string {
  if (!empty || !parent.textContent) return content
  if (parentOffset === 0 && isFinished(content)) return `${content}\n`
  return parentOffset === parent.content.size && isFinished(parent.textContent) ? `\n${content}` : content
}

/** What has replaced the selection is remembered in its place, so that another suggestion replaces this one. */
export function insertionStep(state: EditorState, { mode, content }: InsertionRequest): Transaction {
  const target = insertionTarget(state, mode)
  const text = mode === 'replace-selection' ? content : besideParagraph(target, content)
  const step = replaceSelectionByText(closeHistory(state.tr).setSelection(target), text).scrollIntoView()
  return mode === 'replace-selection'
    ? step.setMeta(SAVED_SELECTION, { from: target.from, to: step.selection.to })
    : step
}
