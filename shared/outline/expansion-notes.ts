// What an expansion by the AI notes of its new items in the working files of their volume, and takes back with them.
import { cleanEpisodeTitleBody } from '@shared/chapters/episode-titles'
import { collapseWhitespace } from '@shared/text/plain-text'
import { nowIso } from '@shared/values'
import { writtenText } from '@shared/workspace/stand-ins'
import type { OutlineItem, OutlineVolume } from './types'
import { workflowDocumentDefinitions } from './workflow-documents'

type NotedItem = Pick<OutlineItem, 'title' | 'conflict'>

const PLAN = '补全'
const HOOKS = '补全后待观察钩子'
const SECTION = new RegExp(`^## .{1,3}(?:${PLAN}|${HOOKS})：.*\\n`)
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

/** Without the lines on the item that nobody has changed, and without a section of which nothing else is left. */
function withoutNotesOn(item: NotedItem, content: string): string {
  // The item may have a new number by now.
  const noted = [item.title, hookOf(item)].map(cleanEpisodeTitleBody)
  const isNote = (line: string) => MARK.test(line) && noted.includes(cleanEpisodeTitleBody(line.replace(MARK, '')))
  const sections = content.split(/^(?=## )/m).map((section) => {
    const lines = section.split('\n')
    const kept = lines.filter((line) => !isNote(line))
    if (!SECTION.test(section) || kept.length === lines.length) return section
    return kept.slice(1).some((line) => line.trim() && !COUNT_LINE.test(line)) ? kept.join('\n') : ''
  })
  return sections.join('')
}

/** The volume after the item was deleted: its working files would go on telling drafts of the plot. */
export function forgetItem(item: NotedItem, volume: OutlineVolume): OutlineVolume {
  const workflowDocuments = volume.workflowDocuments.map((document) => {
    const content = withoutNotesOn(item, document.content)
    if (content === document.content) return document
    // A heading alone would hide what the volume before has written there.
    const isEmpty = /^#.*\s*$/.test(content)
    const blank = workflowDocumentDefinitions.find(({ key }) => key === document.key)?.defaultContent
    return { ...document, content: (isEmpty && blank) || content, updatedAt: nowIso() }
  })
  const isChanged = workflowDocuments.some((document) => !volume.workflowDocuments.includes(document))
  return isChanged ? { ...volume, workflowDocuments } : volume
}
