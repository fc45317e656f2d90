import { onTestFinished } from 'vitest'
import { createChapterEditor, type EditorDocument } from './chapter-editor'
import { mainDocumentKey } from './document-key'
import { toHtml } from './schema'
import type { SelectionReport } from './selection'

export function chapterDocument(chapterId: string, html: string, readOnly = false): EditorDocument {
  return { key: mainDocumentKey(chapterId), chapterId, html, readOnly }
}

/** An editor that shows the chapter `a`, with all that it has reported. */
export function openEditor(html: string, { isProse = false } = {}) {
  const reports: [key: string, html: string][] = []
  const consumed: string[] = []
  const selections: (SelectionReport | null)[] = []
  const opened = createChapterEditor({
    isProse: () => isProse,
    onContentChange: (...report) => reports.push(report),
    onConsumeInsertion: (id) => consumed.push(id),
    onSelectionChange: (selection) => selections.push(selection),
  })
  const { editor } = opened
  // There is no layout to scroll in.
  editor.view.setProps({ handleScrollToSelection: () => true })
  opened.show(chapterDocument('a', html))
  onTestFinished(opened.destroy)
  return {
    ...opened,
    reports,
    consumed,
    selections,
    html: () => toHtml(editor.state.doc),
    /** Key by key, as an author does. */
    type(text: string): void {
      for (const key of text) {
        const { from, to } = editor.state.selection
        const insert = () => editor.state.tr.insertText(key, from, to)
        const isHandled = editor.view.someProp('handleTextInput', (handle) =>
          handle(editor.view, from, to, key, insert),
        )
        if (!isHandled) editor.view.dispatch(insert())
      }
    },
    edit: (text: string, from: number, to = from) => editor.view.dispatch(editor.state.tr.insertText(text, from, to)),
  }
}
