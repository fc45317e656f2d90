import { isRichTextDocument } from './plain-text'

export function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
}

/** Without the blanks, two wide or four narrow, that open a paragraph elsewhere: the editor indents by itself. */
export const withoutIndents = (text: string): string => text.replace(/^(?:\u3000{2}|[ \u00a0]{4})(?=.*\S)/gm, '')

/** Where nearly every paragraph is followed by an empty line, those lines are a habit and mark no scene break. */
export function withoutParagraphGaps(text: string): string {
  const [gaps, closeLines] = [/\n{2}/g, /[^\n]\n(?=[^\n])/g].map((pattern) => text.match(pattern)?.length ?? 0)
  return closeLines! * 4 > gaps! ? text : text.replaceAll('\n\n', '\n')
}

/** One paragraph per line. For every text known to be plain: drafts, imports, inserts. */
export function serializePlainTextToHtml(text: string): string {
  return text
    .replace(/\r\n?/g, '\n')
    .trimEnd()
    .replace(/^\s*\n/, '')
    .split('\n')
    .map((line) => `<p>${escapeHtml(line)}</p>`)
    .join('')
}

/** A chapter as a model writes it. */
export const manuscriptToHtml = (text: string): string =>
  serializePlainTextToHtml(withoutParagraphGaps(withoutIndents(text)))

/** For stored bodies only, which may be either form: a plain line such as `<System>` is taken for markup. */
export function ensureEditorHtmlContent(content: string): string {
  const body = content.trim()
  return isRichTextDocument(body) ? body : serializePlainTextToHtml(body)
}
