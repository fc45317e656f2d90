import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import {
  block,
  blocks,
  field,
  isShortDrama,
  lines,
  numbered,
  optionalBlock,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import { formatCharacterRelationships, formatCharacters, formatOrganizations } from '../prompt/cast'
import {
  formatInspirationEntries,
  formatOpenPlotThreads,
  formatOutlineItems,
  formatWorldviewEntries,
  workflowDocumentBlocks,
} from '../prompt/story'
import { TEXT_REPLY } from '../text-reply'
import { formatKnowledgeDocuments, formatTalk, formatWaitingProposal, takeRecords } from './material'
import {
  GLOBAL_ASSISTANT_CAPABILITIES,
  GLOBAL_ASSISTANT_SYSTEM,
  LOCKED_RULE,
  modeLines,
  SHORT_DRAMA_RULE,
} from './wording'

type Input = PromptInput<'global-assistant'>

const MAX_RETRIEVED_LENGTH = 2400
const WORKFLOW_EXCERPTS_LENGTH = 8000

const SKILLS_NOTE =
  '可用 Skill 的索引见系统提示。使用某个 Skill 必须先调用 skill_load，它的参考文件只能通过 skill_read_reference 读取；没有通过工具加载的 Skill 不算本轮已使用。'

function materialBlocks({ context, knowledgeBlock }: Input): string {
  const worldview = takeRecords(context.worldviewEntries, 24, { content: 900, title: 80, type: 32 })
  const characters = takeRecords(context.characters, 24, { description: 700, name: 50, role: 60 })
  const organizations = takeRecords(context.organizations, 16, { description: 500, name: 50, type: 40, motto: 120 })
  const relationships = takeRecords(context.characterRelationships, 36, { description: 360, type: 50 })
  const outline = takeRecords(context.outlineItems, Number.POSITIVE_INFINITY, {
    summary: 650,
    conflict: 220,
    title: 80,
  })
  const threads = takeRecords(context.plotThreads, 20, { description: 420, title: 80 })
  const inspiration = takeRecords(context.inspirationEntries, 16, { content: 360, title: 80, type: 32 })
  return blocks(
    block('世界观设定', formatWorldviewEntries(worldview)),
    block('角色卡', formatCharacters(characters)),
    block('组织', formatOrganizations(organizations)),
    block('角色关系', formatCharacterRelationships(relationships, context.characters)),
    block(isShortDrama(context) ? '分集集纲' : '剧情大纲', formatOutlineItems(outline)),
    block('活跃剧情线索', formatOpenPlotThreads(threads)),
    block('项目灵感', formatInspirationEntries(inspiration)),
    workflowDocumentBlocks('流程文档摘录', context, {
      characters: WORKFLOW_EXCERPTS_LENGTH,
      none: '暂无',
    }),
    block('项目级约束', formatProjectConstraints(context.projectConstraints, 'global-assistant')),
    block('项目知识摘要', formatKnowledgeDocuments(context.knowledgeDocuments)),
    optionalBlock('检索到的项目记忆与参考资料', knowledgeBlock.slice(0, MAX_RETRIEVED_LENGTH)),
  )
}

function answerRules(isDrama: boolean): string {
  return numbered(
    `录入设定时，把内容拆成结构化条目、时间线节点、角色卡线索或${isDrama ? '分集集纲节点' : '大纲节点'}。如果用户只说有草稿要录入或整理，却没有把它粘贴在请求里，只回复“请把草稿内容粘贴过来”，不要转而整理项目已有的大纲。`,
    '纠正设定时，先用 1 到 3 句话确认你理解的纠正内容，再点明要更新哪些条目、影响到哪里。',
    '调整大纲时，按“调整建议 + 连锁影响”作答。',
    '检查一致性时，按“问题 -> 证据 -> 最小修法”作答。',
    '项目级约束是高优先级的边界，不得擅自推翻。',
    '不编造核心设定；需要补全时，把“已知事实”和“建议补完”分开写。',
    '回答要具体、可执行，界面会以它为依据生成写回提案。',
  )
}

export const globalAssistantHandler: AiTaskHandler<'global-assistant'> = {
  ...TEXT_REPLY,
  texts: undefined,
  name: 'global-assistant',
  defaultCapabilities: GLOBAL_ASSISTANT_CAPABILITIES,
  buildPrompt(input) {
    const { context, skills } = input
    const isDrama = isShortDrama(context)
    return withPreamble(input, {
      system: blocks(GLOBAL_ASSISTANT_SYSTEM, isDrama && SHORT_DRAMA_RULE, LOCKED_RULE),
      user: blocks(
        '请处理当前的项目级创作请求。',
        lines(
          field('项目标题', context.projectTitle),
          field('项目形态', isDrama ? '微短剧剧本' : '小说'),
          field('项目题材', context.projectGenre),
          field('项目字数', context.projectWordCount),
          field('默认写作风格', context.writingStyleLabel, '未指定'),
          field('风格要求', context.writingStylePrompt, '暂无'),
          modeLines(context.assistantMode),
        ),
        materialBlocks(input),
        formatWaitingProposal(context.waitingProposal, input.contextWindow),
        block('最近对话', formatTalk(context.recentMessages)),
        block('当前项目启用 skills', skills.length > 0 ? SKILLS_NOTE : ''),
        block('用户请求', textOf(context.userPrompt)),
        block('回答要求', answerRules(isDrama)),
      ),
    })
  },
}
