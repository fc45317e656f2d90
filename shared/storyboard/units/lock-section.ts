// What a storyboard's lock section says to all its segments.

import { parseMarkdownTable } from '../../markdown/tables'
import type { StoryboardPromptHeader } from '../segment-header'
import { markdownFieldLines, markdownSection, storyboardContinuityLocks } from './automatic-readers'
import { readRoleCodes, roleCodeOf, tokenizeTypedNames } from './mentions'

export const LOCK_SECTION = '视觉与连续性锁定'
/** The fields that go into every prompt. */
const ANCHOR_LABELS = ['画幅', '载体', '画风', '视觉风格', '视觉基线', '色调', '光影', '光影基调', '光影与摄像']

function lockedNames({ characters, props, references }: StoryboardPromptHeader): string[] {
  const roleCodes = readRoleCodes(references && `指代：${references}`)
  return tokenizeTypedNames(`${characters}、${props}`.replace(/[*`@]/g, '')).map((name) => {
    const code = roleCodeOf(name)
    return roleCodes.get(code) ?? name.slice(code.length)
  })
}

export function readLockSection(content: string) {
  const { rows, sourceWithoutTable } = parseMarkdownTable(markdownSection(content, LOCK_SECTION))
  return {
    anchors: markdownFieldLines(sourceWithoutTable.replaceAll('**', ''), ANCHOR_LABELS),
    /** The fixed states of the film and of those whom the segment names, unless it has its own. */
    locksFor: (header: StoryboardPromptHeader) =>
      header.locks ? [] : storyboardContinuityLocks(rows, lockedNames(header)),
  }
}
