const ACTION_LINE = /^\s*△/
// What follows a direction in parentheses on the same line, unless it is the punctuation that belongs to it.
const TEXT_AFTER_DIRECTION = /）[ \t]*(?=[^ \t：:,，。！？；、）》】」』”"'])/g

/** Speech or action right behind a direction gets a paragraph of its own; an action line stays whole. */
export function normalizeDirectorScriptText(text = ''): string {
  return text
    .replace(/\r\n?/g, '\n')
    .split('\n')
    .map((line) => (ACTION_LINE.test(line) ? line : line.replace(TEXT_AFTER_DIRECTION, '）\n\n')))
    .join('\n')
    .replace(/[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}
