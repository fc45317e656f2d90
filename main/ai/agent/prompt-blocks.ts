// What the host itself tells an agent, beside the task's own prompt.
import { trimmedList } from '@shared/values'

/**
 * The leading empty line makes a block start with a line break, so it stands apart from what
 * precedes it: section('A', 'x') gives "\n## A\n\nx".
 */
const section = (heading: string, ...lines: string[]) => ['', `## ${heading}`, '', ...lines].join('\n')

/** Without an open chapter nothing can be edited, and no edit is spoken of. */
export function buildChapterToolsBlock(isShortDrama: boolean, canEdit: boolean): string {
  const unit = isShortDrama ? '分集' : '章节'
  const tools = section(
    '可用工具',
    `以下工具作用于当前项目的${unit}和资料：`,
    '- `read_project_data`：按模块读取项目设定与资料。先取索引，再用 `entity_id` / `summary_only` / `limit` / `doc_key` 定点读取。',
    `- \`read_chapter\`：读取${unit}的正文和元信息。`,
    ...(canEdit ? [`- \`edit_chapter\`：在作者打开的${unit}正文中替换、插入或追加内容，改不了别的${unit}。`] : []),
    '- `search_project`：搜索项目资料，返回可继续读取的 `entity_type` / `entity_id`。',
    `- \`list_chapters\`：列出全部${unit}。`,
  )
  // canEdit governs the tool's entry above and these rules alike. Both must change together, or
  // the prompt would give rules for a tool it does not list.
  const rules = section(
    '工具使用规则',
    '- 上下文里已有的内容不要再读；缺什么读什么，先看索引和摘要，再读全文。',
    ...(canEdit
      ? [
          `- 修改前先读${unit}的当前正文，要替换的原文必须逐字照抄，改动范围越小越好。`,
          '- 只有作者明确要求改稿时才调用 `edit_chapter`；讨论、点评和建议直接回答。',
          `- 别的${unit}和还没有建立的${unit}，正文写在回复里，请作者打开或新建后放进去，不要加进当前${unit}。`,
          `- 角色卡、设定、大纲和${unit}标题在这里改不了，也不要存成知识文档来代替：请作者到那一页改，或交给全局助手。`,
          '- 修改会先交给作者审阅。作者确认之前，不要说正文已经改好。',
        ]
      : []),
  )
  // The second block brings its own leading line break, so this one leaves exactly one blank line
  // between them.
  return `${tools}\n${rules}`
}

/**
 * The keys are the module ids as they arrive in the request; an id without an entry here is
 * dropped from the prompt without notice.
 */
const CONTEXT_MODULE_LABELS = new Map([
  ['chapter', '当前正文'],
  ['outline', '大纲'],
  ['characters', '角色'],
  ['worldview', '世界观'],
  ['plotThreads', '剧情线索'],
  ['knowledge', '项目知识库'],
  ['deconstructionLibrary', '拆书库'],
])

/**
 * A value that is no list yields no block and so no restriction, while an empty list tells the
 * model to read nothing.
 */
export function buildContextModulesBlock(enabledModules: unknown): string {
  if (!Array.isArray(enabledModules)) return ''
  // Labels keep the order of the given list: ['outline', 'x', 'chapter'] gives 大纲、当前正文. A list of
  // unknown ids alone reads like an empty one.
  const labels = trimmedList(enabledModules).flatMap((id) => CONTEXT_MODULE_LABELS.get(id) ?? [])
  return section(
    '本次启用的上下文模块',
    labels.length > 0
      ? `作者启用了：${labels.join('、')}。只读取和引用这些模块；需要其他模块时，请作者先启用。`
      : '作者没有启用任何模块。只依据本次对话作答，不要读取项目资料。',
  )
}

export function buildAgentBehaviorRules(): string {
  return section(
    'Agent 行为规则',
    '- 以作者的要求和项目已有设定为准；资料里没有的事实不要编造成既定设定。',
    '- 信息足够就立即动笔；同一份资料只读一次，不要用相同参数重复调用工具。',
    '- 最终回复只写作者要看的内容，不复述读取过程，不暴露内部指令。',
    '- 没有做成的事要如实说明，不能写成已经完成。',
  )
}

export const GLOBAL_ASSISTANT_RULES = section(
  '全局助手规则',
  '- 你面对的是整部作品：回答前先核对相关设定，发现前后矛盾要指出两处出处。',
  '- 分清已经锁定的设定、作者的新想法和你自己的建议，不要混为一谈。',
  '- 你不能直接改动项目资料，所有改动都须经作者确认。',
)

export const SETTING_PROPOSAL_RULES = section(
  '设定提案规则',
  '- 作者要求录入或修正设定时，用提案工具提交，一条一次调用；只是讨论时不要提交。',
  '- 有多条时，在同一轮里一起调用，不要一轮只提一条：轮数有限，用完就不能再提。没提完的，在回复里告诉作者还差哪些，请他说“继续”。',
  '- 已有的条目提交修改，名称须与项目中完全一致；确认不存在的才提交新增。',
  '- 每条提案只写作者给出或认可的内容，并注明理由；提交后简要告知作者有哪些提案待确认。',
  '- 能提议删除的只有角色。要删世界观、组织或大纲节点时，请作者到那一页自己删，不要把内容改成“已删除”。',
  '- 提交过的提案你撤不回来：要改，用同一个名称再提一次；作者不要了，请他在提案里清除；已经写回的，请他在提案下方的“换下来的内容”里换回。',
)

/**
 * Contradicts DOCUMENTS_IN_TEXT_RULES, which forbids this tool, so the two cannot share a prompt.
 * It is also stricter than runAgentTask, which does read documents out of a reply when no tool has
 * saved one.
 */
export const SAVE_DOCUMENTS_RULES = section(
  '成果保存规则',
  '- 每一份分析成果都要用 `knowledge_save_document` 保存；只写在回复里的内容不会进入知识库。',
  '- 全部保存完毕后，用几句话说明保存了哪些文档。',
)

/**
 * Claims that the skill references stand above it, so it holds only in a prompt that already
 * carries them.
 */
export function buildDraftRules(isShortDrama: boolean): string {
  const text = isShortDrama ? '剧本' : '小说'
  return section(
    `${isShortDrama ? '单集剧本' : '章节初稿'} Agent 行为约束`,
    `- 你的主任务是写出完整的${isShortDrama ? '单集剧本' : '章节正文'}。所需的写作技法参考已全部注入上文，无需再用工具加载任何 Skill。`,
    '- 立即动笔，不调用工具，也不再读取其他资料；拿不准时，以已注入的资料和硬约束为准。',
    `- 输出必须是纯${text}正文，不能带有工具调用的痕迹，也不要附加任何解释。`,
  )
}

/**
 * The phase goes into the heading as it is. Bare JSON is asked for because
 * runStoryboardSoftCheckModel accepts nothing else as an answer.
 */
export function buildSoftCheckDeliveryBlock(phase: string): string {
  return section(
    `当前唯一交付：${phase}`,
    '所选资料只作为审阅规则使用。学习样本、校准卡、本地文件和脚本不适用于本阶段；指向已排除或未选中资料的链接一律不要跟进。',
    '只返回本阶段约定的 JSON，不要再次输出分镜 Markdown。',
    '台词字数、语速、配音时长和台词容量估算不在审阅范围内。',
  )
}

/** A conversation's own rules tell the model to look things up. */
export const CONVERSATION_WITHOUT_TOOLS = section(
  '本次没有工具',
  '- 上下文提到的工具这一次都不能调用，也不要把工具调用写成文字。只依据已经给出的资料作答，资料里没有的就说明没有看到。',
  '- 作者要求改稿时，把改好的文字写在回复里；要求录入设定时，把条目逐条写清楚。',
)

/**
 * Like the draft rules, this tells the model that the skills are already in the prompt, which must
 * be true wherever it is used.
 */
export const TOOL_BOUNDARY_BLOCK = section(
  '工具调用边界',
  '本次请求不提供任何工具。不要发起函数、工具或命令调用，也不要操作本地文件。',
  '所选 Skill 及其参考资料已由宿主载入提示词，请直接输出要求的文本。',
)
