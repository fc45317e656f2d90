import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  askInForm,
  block,
  blocks,
  bullets,
  field,
  isShortDrama,
  JSON_ONLY,
  lines,
  optionalField,
  requirements,
  SCRIPT_OF_AUTHOR,
} from '@shared/ai/prompt-layout'
import { normalizeWorkflowDocumentTexts } from '@shared/ai/workflow-document-texts'
import type { WorkflowDocumentKey } from '@shared/outline/types'
import { workflowDocumentDefinitions } from '@shared/stand-ins/workflow-documents'
import { enabledSkillsBlock, retrievedKnowledgeBlock } from '../prompt/references'
import {
  formatOpenPlotThreads,
  formatOutlineItems,
  formatWorldviewEntries,
  workflowDocumentBlocks,
} from '../prompt/story'
import { castBlocks } from './chapter-blocks'

const PURPOSES: Record<WorkflowDocumentKey, string> = {
  task_plan: '本阶段的写作目标和接下来的两三步',
  findings: '最值得用的卖点、桥段和灵感',
  progress: '已经完成什么，下一步写哪里',
  current_status: '题材卖点、主角的处境和眼下的核心矛盾',
  novel_setting: '不可违背的背景、规则和代价',
  character_relationships: '主要人物的立场、利害和关系走向',
  pending_hooks: '尚未回收的伏笔和打算回收的位置',
  resource_ledger: '关键道具、财物和能力在谁手里',
}

const placeholderOf = (title: string) => `# ${title}\n\n- 待补充。`

export const workflowDocumentsHandler: AiTaskHandler<'workflow-documents'> = {
  name: 'workflow-documents',
  outputType: 'json',
  defaultCapabilities: ['workflow', 'project-skills'],
  buildPrompt(input) {
    const { context } = input
    const documents = workflowDocumentDefinitions.map(({ key, title }) => `${key}（${title}）：${PURPOSES[key]}`)
    return askInForm(input, normalizeWorkflowDocumentTexts(), {
      system: `你是${isShortDrama(context) ? '微短剧' : '小说'}项目的责任编辑，负责整理作者每次动笔前都要翻看的流程文档。${JSON_ONLY}八个字段的值都是简体中文（${SCRIPT_OF_AUTHOR}）的 Markdown 文本。`,
      user: blocks(
        '请根据以下资料，整理这个项目的八份流程文档。',
        lines(
          field('项目标题', context.projectTitle),
          field('项目题材', context.projectGenre),
          optionalField('当前阶段', context.volumeTitle),
          optionalField('阶段摘要', context.volumeSummary),
        ),
        workflowDocumentBlocks('现有流程文档', context, { none: '暂无' }),
        block('世界观', formatWorldviewEntries(context.worldviewEntries)),
        castBlocks(context),
        block('大纲', formatOutlineItems(context.outlineItems)),
        block('未收伏笔', formatOpenPlotThreads(context.plotThreads)),
        retrievedKnowledgeBlock(input),
        enabledSkillsBlock(input),
        optionalField('补充要求', context.userPrompt),
        block('各文档的内容', bullets(documents)),
        requirements(
          '每份文档以“# 文档名”开头，下面列 2 到 4 条要点，全文不超过 100 字。',
          '延续现有文档的口径，写出具体的人名、事件和数目；资料里没有的事不要写成定论。',
          '同一件事只记在最合适的那份文档里。',
        ),
      ),
    })
  },
  normalize(reply) {
    const texts = normalizeWorkflowDocumentTexts(extractJsonObject(reply))
    for (const { key, title } of workflowDocumentDefinitions) texts[key] ||= placeholderOf(title)
    return texts
  },
  validate: (texts) => workflowDocumentDefinitions.some(({ key, title }) => texts[key] !== placeholderOf(title)),
  describeValidationErrors: () => workflowDocumentDefinitions.map(({ key }) => `${key} 缺失`),
}
