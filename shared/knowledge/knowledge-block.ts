// The retrieved knowledge of a task as its prompt shows it.
import { blocks } from '@shared/ai/prompt-layout'
import type { RetrievedKnowledgeItem } from '@shared/ai/types'
import { NOTES_HINT } from './binding'
import { resolveKnowledgeSourceTypeLabel } from './labels'

const MAX_SHOWN_ITEMS = 5

const PROJECT_MEMORY_TYPES = ['canon-fact', 'chapter-summary', 'workflow-document']

const NO_COPYING = '一律不得照搬其中的专名、人物、设定、台词和具体事件。'
const PROJECT_MEMORY_HINT = '以下是本项目自己的设定、流程文档和章节摘要，所写内容必须与之保持一致，不得出现任何矛盾。'
const REFERENCE_HINT = `以下是同题材对标作品的拆解提炼：来源标为“主文风参考”的，可借鉴行文、节奏和对白处理；来源标为“桥段池参考”的，只可借鉴冲突功能、反转铺垫、支线节拍和钩子安排；${NO_COPYING}`
const STYLE_ONLY_HINT = `只有已授权的主文风或格式参考可用于打磨行文、节奏和对白；不得依据外部参考增加情节、人物关系、反转或结局；${NO_COPYING}`

export const ORIGINAL_LABEL = '改编原作'
const ORIGINAL_HINT =
  '以下是本项目所改编的原作。它的人物、设定、事件和台词就是改编的依据，可以照用；与本项目的大纲、角色、设定和已写成的内容不一致时，以本项目为准。写法和格式按本项目的要求。'

const isOriginal = (item: RetrievedKnowledgeItem) => item.sourceLabel.startsWith(ORIGINAL_LABEL)
const isProjectMemory = (item: RetrievedKnowledgeItem) => PROJECT_MEMORY_TYPES.includes(item.sourceType)
const isBeatPoolKnowledge = (item: RetrievedKnowledgeItem) => item.sourceLabel.startsWith('桥段池参考')

function formatItem(label: string, item: RetrievedKnowledgeItem, index: number): string {
  const lines = [`【${label} ${index + 1}】${item.title}`]
  if (!item.isNote) {
    lines.push(`· 类型：${resolveKnowledgeSourceTypeLabel(item.sourceType)}`, `· 来源：${item.sourceLabel}`)
  }
  if (item.keywords.length) lines.push(`· 关键词：${item.keywords.join('、')}`)
  lines.push('内容：')
  if (item.snippet) lines.push(item.snippet)
  return lines.join('\n')
}

function formatSection(label: string, items: readonly RetrievedKnowledgeItem[], hint: string): string {
  if (!items.length) return ''
  const shown = items.slice(0, MAX_SHOWN_ITEMS).map((item, index) => formatItem(label, item, index))
  return [`${label}（${items.length} 条）：`, `用法说明：${hint}`, '', ...shown].join('\n\n')
}

/** What is not the project's own counts as a reference, and so may not be copied. */
export function formatRetrievedKnowledge(
  items: readonly RetrievedKnowledgeItem[],
  { disableBeatPool = false } = {},
): string {
  const notes = items.filter((item) => item.isNote)
  const originals = items.filter((item) => !item.isNote && isOriginal(item))
  const others = items.filter((item) => !item.isNote && !isOriginal(item))
  const references = others.filter((item) => !isProjectMemory(item) && !(disableBeatPool && isBeatPoolKnowledge(item)))
  return blocks(
    formatSection('项目记忆', others.filter(isProjectMemory), PROJECT_MEMORY_HINT),
    formatSection('助手笔记', notes, NOTES_HINT),
    formatSection(ORIGINAL_LABEL, originals, ORIGINAL_HINT),
    formatSection('参考资料', references, disableBeatPool ? STYLE_ONLY_HINT : REFERENCE_HINT),
  )
}
