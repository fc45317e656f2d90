import type { Editor } from '@tiptap/core'
import { textOfSlice } from '../editor/selection'

export type ContextAction = 'copy' | 'cut' | 'paste' | 'paste-plain' | 'humanize' | 'select-all' | 'find'

/** Of the actions on a selection, the one that is no prompt for the assistant. */
export const HUMANIZE_ACTION = '去 AI'

/** The clipboard may answer late, after a question to the user; by then another text may be open. */
function isStillTarget(editor: Editor, { doc, selection }: Editor['state']): boolean {
  return editor.isEditable && editor.state.doc === doc && editor.state.selection.eq(selection)
}

export async function copySelection(editor: Editor, command: 'copy' | 'cut'): Promise<void> {
  const { state } = editor
  if (state.selection.empty || (command === 'cut' && !editor.isEditable)) return
  editor.view.focus()
  try {
    const slice = state.selection.content()
    const text = command === 'cut' ? textOfSlice(slice) : editor.view.serializeForClipboard(slice).text
    await navigator.clipboard.writeText(text)
  } catch {
    document.execCommand(command)
    return
  }
  if (command === 'cut' && isStillTarget(editor, state)) editor.commands.deleteSelection()
}

/** Answers false when the clipboard could not be read. */
export async function pasteText(editor: Editor): Promise<boolean> {
  const { state } = editor
  editor.view.focus()
  const text = await navigator.clipboard.readText().catch(() => undefined)
  if (text && isStillTarget(editor, state)) editor.view.pasteText(text)
  return text !== undefined
}
