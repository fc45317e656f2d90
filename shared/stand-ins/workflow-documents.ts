import type { WorkflowDocument, WorkflowDocumentKey } from '@shared/outline/types'

export interface WorkflowDocumentDefinition {
  key: WorkflowDocumentKey
  title: string
  defaultContent: string
}

function define(key: WorkflowDocumentKey, title: string, hint: string): WorkflowDocumentDefinition {
  return { key, title, defaultContent: `# ${title}\n\n待补充：${hint}` }
}

export const workflowDocumentDefinitions: readonly WorkflowDocumentDefinition[] = [
  define('task_plan', '创作计划', '本阶段的写作目标、推进顺序和下一步安排。'),
  define('findings', '灵感与发现', '拆书心得、可用的桥段，以及写作中冒出的新想法。'),
  define('progress', '写作进度', '已经写完的内容、正在推进的情节和需要回头修改的地方。'),
  define('current_status', '项目概况', '题材与卖点、主角的当前处境和眼下的核心矛盾。'),
  define('novel_setting', '世界与设定', '时代背景、力量体系、势力格局和不可违背的规则。'),
  define('character_relationships', '人物关系', '主要人物的立场、恩怨和关系变化。'),
  define('pending_hooks', '伏笔悬念', '已经埋下的伏笔、尚未揭晓的悬念和计划回收的位置。'),
  define('resource_ledger', '素材清单', '关键道具、财物与能力的得失，以及待用的素材。'),
]

const BARE_PLACEHOLDER = /^(?:#.*\n\s*)?(?:[-*>]\s*)?(?:待 AI 生成.*|待补充[^，。：\n]{0,16}。?)$/

/** Whether the document says nothing but that it is still to be written. A note that mentions 待补充 says more. */
export function isPlaceholderWorkflowDocument({ content }: Pick<WorkflowDocument, 'content'>): boolean {
  const text = content.trim()
  return (
    BARE_PLACEHOLDER.test(text) || workflowDocumentDefinitions.some(({ defaultContent }) => defaultContent === text)
  )
}
