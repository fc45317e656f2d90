// The prompts that open a long or a short novel: at once, stage by stage, and from confirmed stages.

import type { PromptInput } from '@shared/ai/handler'
import { block, blocks, field, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import type { AiTaskContext, TaskPrompt } from '@shared/ai/types'
import { OPENING_FLOWS, stageLabel } from '@shared/opening/flows'
import type { NovelLength } from '@shared/projects/types'
import { writingRules } from '../prompt/references'
import { passagesBlock, workflowDocumentBlocks } from '../prompt/story'
import {
  constraintsBlock,
  JSON_REPLY,
  jsonBlock,
  LOCKED_STAGES_RULE,
  materialBlock,
  missingSkillNotice,
  qualityGate,
  RESULT_FORM,
  RESULT_FORM_BLOCK,
  referenceBlocks,
  referenceRule,
  STAGE_FIELD_RULES,
  STORY_LISTS,
  stageForm,
  stageFormBlock,
  stageHistoryBlocks,
} from './prompt-blocks'

const LENGTH_LABELS: Record<NovelLength, string> = { long: '长篇', short: '短篇' }

const wordTargetRule = (unit: string, words: number) =>
  `${unit}的 wordTarget 默认写纯数字 "${words}"；只有用户明确要求别的长度才改，不得写 4000，也不得写 3000-5000 这样的区间。`

const LONG_SHAPE =
  '至少 1 个分卷；outlineItems 写 8 到 10 条，作为前期细纲，标题形如“第1章：章名”；chapters 是与大纲条目一一对齐的空章节草稿，只有标题和一两句摘要，不写正文。'
const LONG_SUMMARY = '每条大纲的 summary 都要写明本章的核心事件、目标情绪、爽点、章首钩子和章尾钩子'
const SHORT_SHAPE =
  '只建 1 个分卷，名为“短篇小节”；outlineItems 是从开头到结局的完整小节大纲，通常 8 到 16 节，不是长篇的卷纲；chapters 是与小节一一对齐的空草稿，不写正文。'
const SHORT_SUMMARY =
  '每条大纲的 summary 都要写明本节的主事件、3 到 5 个子事件、目标情绪、读者新获得的信息、钩子（末节只收束，不留钩子）、伏笔或物件'

const QUICK_REQUIREMENTS: Record<NovelLength, string> = {
  long: numbered(
    '按 story-long-write 的开书流程推进：选题与核心设定，世界观与人物，卷纲，前 10 章细纲，最后是追踪文件。先想清楚读者为什么追更，再让每项设定为它服务。',
    LONG_SHAPE,
    wordTargetRule('章节', 3000),
    `${LONG_SUMMARY}；conflict 写由人物的选择引出的冲突，而不是凑巧撞上的事。第一章让主角带着麻烦出场，三章之内兑现第一次回报。`,
    '世界观、角色、组织、关系和剧情线索必须撑得起前 10 章的写作，不是松散的清单：规则要有代价，对手要有自己的利害，伏笔要有埋设的位置和回收的打算。',
    '不要假装已经规划完全书：progress 里写明每写完 5 章，就把细纲向后滚动 5 到 10 章。',
  ),
  short: numbered(
    '按 story-short-write 的短篇流程推进：情绪目标，短篇核心框架，核心反转，铺垫线索，全部小节的大纲，最后是写作路线。全文只为一种主情绪服务。',
    SHORT_SHAPE,
    wordTargetRule('小节或章节', 2000),
    `${SHORT_SUMMARY}，以及动静的交替和对话密度。第一节就把人物推进冲突，不要从背景讲起。`,
    'novel_setting 只留短篇用得上的东西：身份与处境、关系场、关键规则、反转成立的条件、关键物件或证据；不要铺陈复杂的世界观。',
    'pending_hooks 和剧情线索围绕铺垫线索与反转的回收来写，每条都在文内兑现；不要长线、多线的伏笔。',
  ),
}

const STAGE_RULES: Record<NovelLength, string> = {
  long: numbered(
    '遵循 story-long-write 的协同开书流程。',
    '只产出当前阶段可供确认的草案，不要当作后续阶段已经锁定。',
    '凡是涉及前 10 章细纲，每一章都要写明核心事件、冲突、目标情绪、爽点、章首钩子和章尾钩子。',
    LOCKED_STAGES_RULE,
  ),
  short: numbered(
    '遵循 story-short-write 的协同开书流程，只产出当前阶段可供确认的草案。',
    '不要复杂的世界观，不要卷纲，不要长线、多线的伏笔。',
    '围绕情绪目标、核心反转、铺垫线索、小节大纲和结尾的余味来写。',
    LOCKED_STAGES_RULE,
  ),
}

const FINALIZE_REQUIREMENTS: Record<NovelLength, string> = {
  long: numbered(
    '把已锁定的阶段转换成可以入库的结构，不得推翻用户确认过的内容。',
    '流程文件要汇总创作计划、发现、进度、项目概况、世界设定、人物关系、伏笔和素材清单。',
    LONG_SHAPE,
    wordTargetRule('章节', 3000),
    `${LONG_SUMMARY}。`,
    '剧情线索只列前 10 章里已经埋下或计划埋下的那些。',
  ),
  short: numbered(
    '把已锁定的阶段转换成短篇的结构，不得推翻用户确认过的内容。',
    '流程文件要汇总短篇核心框架、情绪曲线、反转设计、线索的回收和正文写作路线。',
    SHORT_SHAPE,
    wordTargetRule('小节或章节', 2000),
    `${SHORT_SUMMARY}。`,
    '不要长篇的卷纲，不要长线、多线的伏笔。',
  ),
}

const lengthOf = (value: unknown): NovelLength => (value === 'short' ? 'short' : 'long')

function projectLines({ projectTitle, projectGenre }: AiTaskContext, length: NovelLength): string {
  return lines(
    field('项目标题', projectTitle),
    field('项目题材', projectGenre),
    field('作品篇幅', LENGTH_LABELS[length]),
  )
}

function skillBlock(label: string, { skillsBlock }: PromptInput, length: NovelLength): string {
  return block(label, skillsBlock, missingSkillNotice(OPENING_FLOWS[length].skillId, LENGTH_LABELS[length]))
}

export function buildNovelOpeningPrompt(input: PromptInput): TaskPrompt {
  const { context } = input
  const length = lengthOf(context.projectNovelLength)
  return withPreamble(input, {
    system: `你是全流程开书执行器，以带出过多部签约作品的网文主编的眼光工作。必须优先遵循所挂载的开书 skill 的方法，把项目的初始种子扩展成应用可以直接保存、作者拿到就能动笔的结构化资料。作者已经给出的设想是故事的根，只能发展，不能替换。${JSON_REPLY}`,
    user: blocks(
      lines(
        projectLines(context, length),
        field('目标平台', context.projectPlatform ?? '未指定'),
        field('补充要求', context.userPrompt),
        textOf(context.projectPremise) && field('故事简介', context.projectPremise),
        writingRules(context, '项目约束和已有资料'),
      ),
      referenceBlocks(input, referenceRule('章尾钩子')),
      constraintsBlock(context),
      workflowDocumentBlocks('当前项目流程文件', context),
      materialBlock(context, STORY_LISTS),
      passagesBlock(context),
      skillBlock('当前强制挂载的开书 skill', input, length),
      block('执行要求', QUICK_REQUIREMENTS[length]),
      RESULT_FORM_BLOCK,
      qualityGate('项目已有的资料要续建、合并，沿用原名，不得再造一个同名的实体。'),
    ),
    form: RESULT_FORM,
  })
}

export function buildNovelStagePrompt(input: PromptInput): TaskPrompt {
  const { context } = input
  const length = lengthOf(context.flowType)
  const stageId = textOf(context.stageId)
  const form = stageForm(stageId)
  return withPreamble(input, {
    system: `你是协同开书的单阶段执行器，像一位坐在作者对面的网文主编：一次只谈一件事，拿出具体的方案，把决定权留给作者。必须优先遵循所挂载的开书 skill。${JSON_REPLY}`,
    user: blocks(
      lines(
        projectLines(context, length),
        field('故事简介', context.projectPremise),
        field('当前阶段 ID', stageId),
        field('当前阶段目标', stageLabel(length, stageId)),
        field('用户本轮反馈', context.userFeedback, '无'),
      ),
      referenceBlocks(input),
      stageHistoryBlocks(context),
      skillBlock('强制挂载的开书 skill', input, length),
      block('执行规则', STAGE_RULES[length]),
      stageFormBlock(form),
      STAGE_FIELD_RULES,
    ),
    form,
  })
}

export function buildNovelFinalizePrompt(input: PromptInput): TaskPrompt {
  const { context } = input
  const length = lengthOf(context.flowType)
  return withPreamble(input, {
    system: `你是协同开书的最终转换器。必须优先遵循所挂载的开书 skill，把用户已经锁定的阶段草案转换成结构化的项目数据。这一步是誊清，不是再创作。${JSON_REPLY}`,
    user: blocks(
      lines(projectLines(context, length), field('故事简介', context.projectPremise)),
      referenceBlocks(input, referenceRule('钩子')),
      jsonBlock('已锁定协同阶段', context.lockedStages ?? []),
      skillBlock('强制挂载的开书 skill', input, length),
      block('执行要求', FINALIZE_REQUIREMENTS[length]),
      RESULT_FORM_BLOCK,
      qualityGate('忠实合并已锁定的阶段，用户确认过的每一处修改都不得遗漏。'),
    ),
    form: RESULT_FORM,
  })
}
