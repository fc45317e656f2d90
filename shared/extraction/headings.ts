// In the text of a step, each chapter's part stands under a line that names the chapter.
import { asText } from '@shared/values'

const MARKER = /【章节】|【分集】/
export const HEADING_LINES = /(?:【章节】|【分集】)[^\n]*/g

export function underHeading(projectKind: unknown, title: string, text: string): string {
  return `${projectKind === 'short-drama' ? '【分集】' : '【章节】'}${title}\n${text}`
}

/** Text in front of the first heading belongs to no section. */
export function sectionsOf(chunkText: unknown): { title: string; text: string }[] {
  return asText(chunkText)
    .split(MARKER)
    .slice(1)
    .map((section) => {
      const [title = '', ...lines] = section.split('\n')
      return { title: title.trim(), text: lines.join('\n') }
    })
}

/** The chapter of a quotation that names none: known only when the chunk lies in a single chapter. */
export function fallbackChapterTitle(chunkText: unknown): string {
  const [title = '', another] = new Set(sectionsOf(chunkText).map((section) => section.title))
  return another === undefined ? title : ''
}
