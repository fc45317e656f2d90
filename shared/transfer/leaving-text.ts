// A chapter's text as its receiver wants it: a platform, a publisher, a word processor.
import { withoutTitleLine } from '@shared/chapters/heading'
import { getManuscriptText } from '@shared/text/plain-text'

const PARAGRAPH_INDENT = '\u3000\u3000'
/** Rows of tables and entries of lists stand at the margin. */
const UNINDENTED_PARAGRAPH = /^(?=[^\s|])(?!- |.*\t)/gm

/** Files and pages show no indent of their own. One that its author has typed stays the only one. */
export const indentParagraphs = (text: string): string => text.replace(UNINDENTED_PARAGRAPH, PARAGRAPH_INDENT)

export interface LeavingChapter {
  title: string
  /** A stored body. */
  content: string
  /** Paragraphs of prose are indented, the lines of a script are not. */
  isProse: boolean
}

/** The body alone: its title stands above it, once. */
export function leavingText({ title, content, isProse }: LeavingChapter): string {
  const text = getManuscriptText(withoutTitleLine(content, title))
  return isProse ? indentParagraphs(text) : text
}

export const chapterFileText = (title: string, text: string): string => `${title}\n\n${text}`
