// What an expansion by the AI notes of its new items in the working files of their volume, and takes back with them.

import { writtenText } from '@shared/stand-ins/texts'
import { workflowDocumentDefinitions } from '@shared/stand-ins/workflow-documents'
import { collapseWhitespace } from '@shared/text/plain-text'
import type { OutlineItem, OutlineVolume, WorkflowDocument } from './types'
import { withWorkflowTexts } from './workflow-documents'

type NotedItem = Pick<OutlineItem, 'title' | 'conflict'>

const EMPTY_SECTION =
  /^## .{1,3}补全(?:后待观察钩子)?：.*\n(?:- 已为当前.{1,3}补充 \d+ 个大纲节点。)?\s*(?=## |$(?!\s))/gm

const hookOf = ({ title, conflict }: NotedItem) =>
  collapseWhitespace(`${title || '新节点'}：${writtenText(conflict) || '待补充核心冲突'}`)

/** Two sections, each with its title and text. `noun` is what the project calls a volume. */
export function noteExpansion(noun: string, volumeTitle: string, items: readonly NotedItem[]) {
  const plan = [
    `- 已为当前${noun}补充 ${items.length} 个大纲节点。`,
    ...items.map(({ title }, index) => `- 节点${index + 1}：${title || `新节点 ${index + 1}`}`),
  ]
  return {
    task_plan: { title: `${noun}补全：${volumeTitle}`, text: plan.join('\n') },
    pending_hooks: {
      title: `${noun}补全后待观察钩子：${volumeTitle}`,
      text: items.map((item) => `- ${hookOf(item)}`).join('\n'),
    },
  }
}

/** What stands of an item in the two sections, but for its place among the new ones. */
const linesOn = (item: NotedItem) => [`：${item.title}`, `- ${hookOf(item)}`]

function withNotes({ key, content }: WorkflowDocument, notes: ReadonlyMap<string, string>): string {
  const follow = (line: string, _mark: string, note: string) => {
    const now = notes.get(note)
    return now === undefined ? line : now && line.replace(note, () => now)
  }
  const text = content.replace(/^(- 节点\d+)?(.*)\n?/gm, follow).replace(EMPTY_SECTION, '')
  // A heading alone would hide what the volume before has written there.
  const isEmpty = text !== content && /^#.*\s*$/.test(text)
  return (isEmpty && workflowDocumentDefinitions.find((definition) => definition.key === key)?.defaultContent) || text
}

/**
 * The volumes after items have changed or gone: their working files would go on telling drafts of the old plot. A line that
 * the author has changed stays. Of what is gone they go, and so does a section of which nothing else is left.
 */
export function withNotesOfPlan(
  volumes: readonly OutlineVolume[],
  former: readonly OutlineItem[],
  items: readonly OutlineItem[],
): OutlineVolume[] {
  const present = new Map(items.map((item) => [item.id, item]))
  return volumes.map((volume) => {
    const notes = new Map(
      former.flatMap((before) => {
        const item = present.get(before.id)
        const isSame = item?.title === before.title && item.conflict === before.conflict
        if (before.volumeId !== volume.id || isSame) return []
        const lines = item?.volumeId === volume.id ? linesOn(item) : []
        return linesOn(before).map((line, at) => [line, lines[at] ?? ''] as const)
      }),
    )
    return notes.size > 0 ? withWorkflowTexts(volume, (document) => withNotes(document, notes)) : volume
  })
}
