// What stands at the head of a script's line: △ before an action, a name before what somebody says.
import { readScriptLine } from '@shared/screenplay/script-line'
import { isNoCharacter, isScriptFieldLabel, mayBeName, parseEpisodeSpeaker } from '@shared/screenplay/speaker'

const ACTION = /^\s*[△▲]\s*/
const LABEL = /^\s*[^:：\n]{1,65}[:：]\s*/
const TIME_OR_SCORE = /^\s*\d{1,2}[:：]\d/
const STATE = /[（(][^（()）]*[)）]/

const nameIn = (label: string): string => {
  const bare = label.trim().replace(/[:：]$/, '')
  return parseEpisodeSpeaker(bare, mayBeName)?.name ?? (isNoCharacter(bare) ? bare : '')
}

export interface LineMarks {
  /** Empty for a line without one. */
  markOf(line: string): string
  /** The same of a new wording, where 记住：别回头 names nobody. */
  newMarkOf(line: string): string
}

/** A heading, a cast list or a caption is neither action nor speech. */
export function isOtherLine(line: string): boolean {
  const [label = ''] = LABEL.exec(line) ?? []
  const isField = label !== '' && isScriptFieldLabel(label.trim().slice(0, -1))
  return isField || /^\s*【/.test(line) || readScriptLine(line).heading !== undefined
}

export function createLineMarks(script: string): LineMarks {
  function markOf(line: string): string {
    const [mark = ''] = ACTION.exec(line) ?? (TIME_OR_SCORE.test(line) ? null : LABEL.exec(line)) ?? []
    return ACTION.test(line) || (nameIn(mark) && !isOtherLine(line)) ? mark : ''
  }
  let speakers: Set<string> | undefined
  return {
    markOf,
    newMarkOf(line) {
      const mark = markOf(line)
      if (!mark || ACTION.test(mark) || STATE.test(mark)) return mark
      speakers ??= new Set(script.split('\n').map((one) => nameIn(markOf(one))))
      return speakers.has(nameIn(mark)) ? mark : ''
    },
  }
}

export const isSameMark = (one: string, other: string): boolean =>
  ACTION.test(one) ? ACTION.test(other) : nameIn(one) !== '' && nameIn(one) === nameIn(other)
