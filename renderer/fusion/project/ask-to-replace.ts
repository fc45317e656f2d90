import { type Confirm, choose } from '@renderer/design/confirm'
import type { OutlineItem } from '@shared/outline/types'
import { cutText, isSameValue } from '@shared/values'

const MAX_SHOWN = 5
const SHOWN_LENGTH = 160

/** Nothing when the author does neither. */
export type Choice = 'replace' | 'keep'
type ContestedItem = Pick<OutlineItem, 'title' | 'conflict' | 'summary'>

function listed(items: readonly ContestedItem[]): string {
  const texts = items
    .slice(0, MAX_SHOWN)
    .map(({ title, conflict, summary }) =>
      [title, conflict, cutText(summary, SHOWN_LENGTH, '…')].filter(Boolean).join('\n'),
    )
  const others = items.slice(MAX_SHOWN).map(({ title }) => title)
  return [...texts, ...(others.length > 0 ? [`还有：${others.join('、')}`] : [])].join('\n\n')
}

/**
 * Outlines that somebody has written in the project are replaced only once he has seen them, as they stand by the time
 * of the answer.
 */
export async function askToReplace(
  confirm: Confirm,
  outlineShort: string,
  contested: () => readonly ContestedItem[],
): Promise<Choice | undefined> {
  for (let agreed: readonly ContestedItem[] = []; ; ) {
    const present = contested()
    if (present.length === 0 || isSameValue(present, agreed)) return 'replace'
    const answer = await choose(confirm, {
      title: `大纲里有 ${present.length} 份改过的${outlineShort}`,
      content: `大纲里现在写着：\n\n${listed(present)}\n\n要换成融合画布上的吗？`,
      positiveText: '换成融合画布上的',
      negativeText: '保留大纲里的',
    })
    if (answer !== 'positive') return answer && 'keep'
    agreed = present
  }
}
