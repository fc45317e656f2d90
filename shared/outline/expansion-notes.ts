// What an expansion by the AI notes of its new items in the working files of their volume, and takes back with them.

import { writtenText } from '@shared/stand-ins/texts'
import { workflowDocumentDefinitions } from '@shared/stand-ins/workflow-documents'
import { cleanEpisodeTitleBody } from '@shared/text/episode-titles'
import { collapseWhitespace } from '@shared/text/plain-text'
import type { OutlineItem, OutlineVolume } from './types'
import { withWorkflowTexts } from './workflow-documents'

type NotedItem = Pick<OutlineItem, 'title' | 'conflict'>

const PLAN = '补全'
const HOOKS = '补全后待观察钩子'
const SECTION = new RegExp(`^## .{1,3}(?:${PLAN}|${HOOKS})：.*\\n`, 'm')
const COUNT_LINE = /^- 已为当前.{1,3}补充 \d+ 个大纲节点。$/
const MARK = /^- (?:节点\d+：)?/

const hookOf = ({ title, conflict }: NotedItem) =>
  collapseWhitespace(`${title || '新节点'}：${writtenText(conflict) || '待补充核心冲突'}`)

/** Two sections, each with its title and text. `noun` is what the project calls a volume. */
export function noteExpansion(noun: string, volumeTitle: string, items: readonly NotedItem[]) {
  const plan = [
    `- 已为当前${noun}补充 ${items.length} 个大纲节点。`,
    ...items.map(({ title }, index) => `- 节点${index + 1}：${title || `新节点 ${index + 1}`}`),
  ]
  return {
    task_plan: { title: `${noun}${PLAN}：${volumeTitle}`, text: plan.join('\n') },
    pending_hooks: {
      title: `${noun}${HOOKS}：${volumeTitle}`,
      text: items.map((item) => `- ${hookOf(item)}`).join('\n'),
    },
  }
}

/** An item as it was, and as it is now, if it still is. */
type ItemChange = readonly [former: NotedItem, item: NotedItem | undefined]

/**
 * With the lines on the items as they are now, but for those that the author has changed. Of what is gone they go, and so
 * does a section of which nothing else is left.
 */
function withNotesOn(changes: readonly ItemChange[], content: string): string {
  if (!SECTION.test(content)) return content
  const notes = changes.flatMap(([former, item]) => [
    [hookOf(former), item && hookOf(item)] as const,
    [former.title, item?.title] as const,
  ])
  // An item may have had a new number since.
  const noted = new Map([...notes.map(([note, text]) => [cleanEpisodeTitleBody(note), text] as const), ...notes])
  function followed(line: string): string[] {
    const [mark = ''] = MARK.exec(line) ?? []
    const written = line.slice(mark.length)
    const note = noted.has(written) ? written : cleanEpisodeTitleBody(written)
    if (!mark || !note || !noted.has(note)) return [line]
    const text = noted.get(note)
    return text ? [mark + text] : []
  }
  const sections = content.split(/^(?=## )/m).map((section) => {
    if (!SECTION.test(section)) return section
    const lines = section.split('\n')
    const kept = lines.flatMap(followed)
    if (kept.length === lines.length) return kept.join('\n')
    return kept.slice(1).some((line) => line.trim() && !COUNT_LINE.test(line)) ? kept.join('\n') : ''
  })
  return sections.join('')
}

function withNotesOfItems(volume: OutlineVolume, changes: readonly ItemChange[]): OutlineVolume {
  if (changes.length === 0) return volume
  return withWorkflowTexts(volume, (document) => {
    const content = withNotesOn(changes, document.content)
    // A heading alone would hide what the volume before has written there.
    const isEmpty = content !== document.content && /^#.*\s*$/.test(content)
    const blank = workflowDocumentDefinitions.find(({ key }) => key === document.key)?.defaultContent
    return (isEmpty && blank) || content
  })
}

/** The volumes after items have changed or gone: their working files would go on telling drafts of the old plot. */
export function withNotesOfPlan(
  volumes: readonly OutlineVolume[],
  former: readonly OutlineItem[],
  items: readonly OutlineItem[],
): OutlineVolume[] {
  const present = new Map(items.map((item) => [item.id, item]))
  const changed = former.flatMap((before) => {
    const item = present.get(before.id)
    if (item && item.title === before.title && item.conflict === before.conflict) return []
    return [{ before, item: item?.volumeId === before.volumeId ? item : undefined }]
  })
  return volumes.map((volume) => {
    const own = changed.filter(({ before }) => before.volumeId === volume.id)
    return withNotesOfItems(
      volume,
      own.map(({ before, item }) => [before, item]),
    )
  })
}
