import { classifyScriptLine } from '@shared/short-drama/script-lines'
import { dialogueColonIndex } from '@shared/storyboard/dialogue'

// What follows a direction in parentheses on the same line, unless it is the punctuation that belongs to it.
const TEXT_AFTER_DIRECTION = /）[ \t]*(?=[^ \t：:,，。！？；、）》】」』”"'])/g

/** Scenes, actions and fields. Speech that is cut from its speaker would be lost to every storyboard. */
const isScriptLine = (line: string) => classifyScriptLine(line.trim()) !== 'other' || dialogueColonIndex(line) > 0

/** Speech or action right behind a direction gets a paragraph of its own; a line of the script format stays whole. */
export function normalizeDirectorScriptText(text = ''): string {
  return text
    .replace(/\r\n?/g, '\n')
    .split('\n')
    .map((line) => (isScriptLine(line) ? line : line.replace(TEXT_AFTER_DIRECTION, '）\n\n')))
    .join('\n')
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
