// The studio knows a script's lines by their marks: △ 动作, and 林晚（冷笑）：台词.
import { dialogueColonIndex, speakersOf } from '@shared/storyboard/dialogue'

const OTHER_ACTION_MARK = /^\s*(?:[-*•]\s*△|▲)\s*/

function withKnownMarks(line: string): string {
  if (OTHER_ACTION_MARK.test(line)) return line.replace(OTHER_ACTION_MARK, '△ ')
  const colon = dialogueColonIndex(line)
  const label = line.slice(0, Math.max(colon, 0)).trim()
  if (speakersOf(label).length === 0) return line
  const speaker = label
    .replace(/^【(.*)】/, '$1')
    .replace(/\s*[(（]\s*/g, '（')
    .replace(/\s*[)）]\s*/g, '）')
  return `${speaker}：${line.slice(colon + 1).trimStart()}`
}

/** A model's script with those marks, where it has written others. Lines that stand in `own` are the author's. */
export function withScriptMarks(script: string, own: string): string {
  const ownLines = new Set(own.split('\n').map((line) => line.trim()))
  const lines = script.split('\n')
  return lines.map((line) => (ownLines.has(line.trim()) ? line : withKnownMarks(line))).join('\n')
}
