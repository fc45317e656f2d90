import { textFingerprint } from '@shared/text/fingerprint'
import { readMarkdownLines } from './markdown'

/** A storyboard without what an editor may change in passing: blank lines, trailing blanks, bullet characters. */
export function normalizeStoryboardCheckText(text: string): string {
  const lines: string[] = []
  for (const line of readMarkdownLines(text.replace(/\r\n?/g, '\n'))) {
    const canonical = line.text.replace(/(?<![ \t])[ \t]+$/, '').replace(/^([ \t]*)[-+*][ \t]+(?=\S)/, '$1- ')
    if (line.fenced) lines.push(line.text)
    else if (canonical) lines.push(canonical)
  }
  return lines.join('\n').trim()
}

/** Binds a check report to the text that it describes. */
export function hashStoryboardCheckText(text: string): string {
  return `v2:${textFingerprint(normalizeStoryboardCheckText(text))}`
}
