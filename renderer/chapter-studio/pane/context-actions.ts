import type { Editor } from '@tiptap/core'

export type ContextAction = 'copy' | 'cut' | 'paste' | 'paste-plain' | 'humanize' | 'select-all' | 'find'

/** Of the actions on a selection, the one that is no prompt for the assistant. */
export const HUMANIZE_ACTION = '去 AI'

/** The clipboard may answer late, after a question to the user; by then another text may be open. */
function isStillTarget(editor: Editor, { doc, selection }: Editor['state']): boolean {
  return editor.isEditable && editor.state.doc === doc && editor.state.selection.eq(selection)
}

/** The same as by key. */
export function copySelection(editor: Editor, command: 'copy' | 'cut'): void {
  editor.view.focus()
  document.execCommand(command)
}

async function readHtml(): Promise<string | undefined> {
  const items = await navigator.clipboard.read()
  const item = items.find(({ types }) => types.includes('text/html'))
  return (await item?.getType('text/html'))?.text()
}

/** Answers false when the clipboard could not be read. */
export async function pasteInto(editor: Editor, action: 'paste' | 'paste-plain'): Promise<boolean> {
  const { state, view } = editor
  view.focus()
  const html = action === 'paste' ? await readHtml().catch(() => undefined) : undefined
  const text = html ? undefined : await navigator.clipboard.readText().catch(() => undefined)
  if (isStillTarget(editor, state)) {
    if (html) view.pasteHTML(html)
    else if (text) view.pasteText(text)
  }
  return html !== undefined || text !== undefined
}
