import { withPlainLines } from '@shared/text/outside-text'
import { withoutWhitespace } from '@shared/text/plain-text'
import { withoutSeparators } from '../text/headings'

export const BLANK_FILE_MESSAGE = '导入的文件没有可用正文，请确认文件内容不是空白。'

/** Also with nothing blank at either end. */
export const normalizeNovelText = (text: string): string => withPlainLines(text).trim()

/**
 * A unit's text as the editor wants it. It indents paragraphs and sets them apart by itself, so indentation goes,
 * and so do the blank lines that stand between nearly all paragraphs. A wider gap stays as one blank line. A row of
 * marks is a scene break between paragraphs, and at either end only keeps units apart.
 */
export function normalizeImportedUnitContent(unitText: string): string {
  const lines: { text: string; gap: number }[] = []
  let gap = 0
  for (const line of unitText.split('\n')) {
    const text = line.trim()
    if (text) lines.push({ text, gap })
    gap = text ? 0 : gap + 1
  }
  const isText = ({ text }: (typeof lines)[number]) => withoutSeparators(text) !== ''
  const paragraphs = lines.slice(lines.findIndex(isText), lines.findLastIndex(isText) + 1)
  const gaps = paragraphs.slice(1).map((paragraph) => paragraph.gap)
  const usualGap = gaps.toSorted((a, b) => a - b)[Math.floor(gaps.length / 5)] ?? 0
  return paragraphs.map(({ text, gap }, index) => (index > 0 && gap > usualGap ? `\n${text}` : text)).join('\n')
}

/** Without white space. */
export function countTextCharacters(text: string): number {
  return withoutWhitespace(text).length
}
