// The parts that the prompts of all openings share.

import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import type { PromptInput } from '@shared/ai/handler'
import { block, blocks, bullets, field, lines, optionalBlock, SCRIPT_OF_AUTHOR } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { normalizeWorkflowDocumentTexts } from '@shared/ai/workflow-document-texts'
import { FORM_CHOICES, FORM_RULE } from '@shared/characters/asked-form'
import { asList, type UnknownRecord } from '@shared/values'
import { referenceWorksRule } from '../prompt/references'

// Markdown is wanted inside the texts, so only the fence is ruled out.
export const JSON_REPLY = `只返回一个 JSON 对象，不要用 Markdown 代码块包裹，不要附加解释；所有可读内容使用简体中文（${SCRIPT_OF_AUTHOR}）。`

const PARSABLE = 'JSON 必须能直接解析，不含注释；字符串里的换行写成 \\n，引语使用中文引号。'

export const STORY_LISTS = [
  'worldviewEntries',
  'characters',
  'organizations',
  'characterRelationships',
  'outlineVolumes',
  'outlineItems',
  'chapters',
  'plotThreads',
] as const

export const jsonBlock = (label: string, value: unknown): string => block(label, JSON.stringify(value))

export function materialBlock(context: AiTaskContext, keys: readonly (keyof AiTaskContext)[]): string {
  return jsonBlock('当前项目已有资料', Object.fromEntries(keys.map((key) => [key, context[key] ?? []])))
}

export function referenceRule(hooks: string): string {
  return field(
    '参考资产规则',
    `第一本（referenceRole 为 main-style）是唯一的主文风参考；第二本起（referenceRole 为 beat-pool）是桥段池的来源。只能借用功能：文风功能、桥段功能、冲突的组织方式、支线结构、反转的铺垫、爽点的释放和${hooks}；不得照搬人物名、设定名、台词或具体事件。`,
  )
}

export function referenceBlocks({ context, knowledgeBlock }: PromptInput, rule?: string): string {
  return blocks(
    lines(jsonBlock('参考资产输入', asList(context.selectedReferenceWorks)), rule && referenceWorksRule(context, rule)),
    optionalBlock('实际注入的知识来源', knowledgeBlock),
  )
}

/** A project that is continued may have them already. */
export const constraintsBlock = ({ knowledgeDocuments }: AiTaskContext): string =>
  optionalBlock('项目约束', formatProjectConstraints(knowledgeDocuments, 'tagged'))

export const missingSkillNotice = (skillId: string, form: string): string =>
  `未读取到 ${skillId}，但仍必须按${form}开书流程完成。`

export function stageHistoryBlocks({ lockedStages, currentDraft, feedbackHistory }: AiTaskContext): string {
  return blocks(
    jsonBlock('已锁定阶段', lockedStages ?? []),
    jsonBlock('当前阶段旧草案', currentDraft ?? null),
    jsonBlock('当前阶段反馈历史', feedbackHistory ?? []),
  )
}

export const LOCKED_STAGES_RULE =
  '承接已锁定的阶段，沿用其中的人名和设定，不得推翻已锁定的内容；实在无法避免的冲突，写进 nextRequiredActions 说明。结局、总集数等项目信息是开书前填的，作者在反馈里或已锁定的阶段里改过的，以改过的为准。'

export function formBlock(label: string, form: object): string {
  const members = Object.entries(form).map(([key, value]) => `  "${key}": ${JSON.stringify(value)}`)
  return block(label, `{\n${members.join(',\n')}\n}`)
}

/** Scripts call people by other names than their cards do. */
export const CHARACTER_RULE = `${FORM_RULE}别人平时叫他的另一个名字，每个在 tags 里单写一项，如“别名：老秦”；“师父”“老板”这类称呼不写。`

export const CHARACTER_TEMPLATE = { name: '', role: '', description: '', tags: [''], form: FORM_CHOICES }

export const RESULT_FORM = {
  workflowDocuments: normalizeWorkflowDocumentTexts(),
  worldviewEntries: [{ type: '', title: '', content: '' }],
  characters: [CHARACTER_TEMPLATE],
  organizations: [{ name: '', type: '', description: '', motto: '' }],
  characterRelationships: [{ fromName: '', toName: '', type: '', description: '', intensity: 70 }],
  outlineVolumes: [{ title: '', wordTarget: '', summary: '' }],
  outlineItems: [{ volumeTitle: '', title: '', wordTarget: '', conflict: '', summary: '' }],
  chapters: [{ outlineTitle: '', title: '', summary: '', wordTarget: '' }],
  plotThreads: [{ title: '', description: '', openedInChapterTitle: '', tags: [''] }],
  notes: [''],
}

export const RESULT_FORM_BLOCK = formBlock('输出必须完整包含以下字段', RESULT_FORM)

/** `continuity` says how the result relates to what is already there. */
export function qualityGate(continuity: string): string {
  return block(
    '质量门槛',
    bullets([
      '每个字段都写成只属于这个项目的内容，有名字、有数目、有因果，不要“待补充”式的空壳。workflowDocuments 的八份文件各是一篇简明的 Markdown：task_plan 创作计划，findings 灵感与参考心得，progress 进度，current_status 项目概况，novel_setting 世界与设定，character_relationships 人物关系，pending_hooks 伏笔悬念，resource_ledger 道具与素材清单。',
      `${continuity}条目之间靠名字相连，必须逐字一致：volumeTitle 对应分卷的 title，outlineTitle 对应大纲条目的 title，openedInChapterTitle 对应 chapters 的 title，fromName 和 toName 对应角色的 name。`,
      `characters 的 ${CHARACTER_RULE}`,
      'notes 写 2 到 5 条参考落实记录：采用了主文风的哪些句式、对白和节奏规则，从桥段池借了哪些冲突或钩子功能，项目硬约束是怎样守住的；没有参考资产就如实说明，不要编造来源。',
      PARSABLE,
    ]),
  )
}

export const stageForm = (stageId: string, structuredPatch: UnknownRecord = {}) => ({
  stageId,
  title: '',
  draftMarkdown: '',
  structuredPatch,
  confirmationQuestion: '',
  revisionFocus: [''],
  nextRequiredActions: [''],
})

export const stageFormBlock = (form: object) => formBlock('输出必须完整包含', form)

export const STAGE_FIELD_RULES = block(
  '字段要求',
  bullets([
    'draftMarkdown 是给作者读的完整草案，用二级标题分节；拿出你认为最好的一个方案，写到名字、事件和因果，不要罗列备选，不要出现“待补充”。有反馈时逐条落实，没被提到的部分保持原样；没有反馈却已有旧草案，说明作者想看另一种思路。',
    'draftMarkdown 必须有一个“参考落实”小节，说明主文风规则、桥段池功能和项目硬约束怎样影响了这份草案；没有参考资产就如实说明。',
    'structuredPatch 是本阶段已定内容的结构化摘要，供后续阶段和最终整理使用，必须与草案一致，并且包含 referenceUsage，其中有 mainStyleRules、beatFunctions、hardConstraints 三个数组。',
    'confirmationQuestion 询问作者是否满意，最好点出那个最需要作者拍板的取舍。',
    'revisionFocus 列出 2 到 5 个最值得修改或确认的点。',
    'nextRequiredActions 列出本阶段确认之后，下一阶段必须承接的内容。',
    PARSABLE,
  ]),
)
