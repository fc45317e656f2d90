/** A document of the rich-text editor, or one of its text blocks. */
interface EditorTextSource {
  textBetween(
    from: number,
    to: number,
    blockSeparator: string,
    leafText: (leaf: { type: { name: string } }) => string,
  ): string
}

/** The plain text of a range. Inside a text block it gives one character per position; review anchors rely on that. */
export function getEditorSelectionText(source: EditorTextSource, from: number, to: number): string {
  return source.textBetween(from, to, '\n', (leaf) => (leaf.type.name === 'hardBreak' ? '\n' : ''))
}
