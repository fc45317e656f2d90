// The cast by what each does to the protagonist, and who could take over whose part.
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, field, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { asList, asRecord, type UnknownRecord } from '@shared/values'
import {
  chunkOf,
  EVIDENCE_TEMPLATE,
  jsonText,
  MARKER_NOTE,
  MARKER_TEXT_ONLY,
  NO_SOURCE,
  readingMarkers,
} from './marker-text'

const TASK = 'adaptation-character-bible'

const ROLE =
  '你是长篇小说改编的人物编辑。一部竖屏短剧养不起一百个有名有姓的人：观众每集只有一两分钟，记得住的是谁在帮主角、谁在害主角、谁手里有主角要的东西。不写分集大纲。'

const CAST_RULES = lines(
  '任务是“主线角色压缩分析”，不是人物百科。每个人只写他自己的行动和作用，不要把主角做的事抄给在场的每一个人。',
  '写清每个人对主角的具体影响：推动、阻碍、改变关系，还是揭示信息。',
  '找出承担同一种戏剧功能、可以合并的角色，减少主要演员。合并永远只是建议，不要替用户执行。',
  '每条建议写明：合并的是哪种功能，谁留下，涉及哪些剧情段落，会失去什么，风险在哪里。',
  '合并的第一标准是对主角的戏剧功能重复，不是常常同场。每个结论都要有证据。',
)

interface Pass {
  sentence: string
  fields: string
}

const FULL_FIELDS = lines(
  '每个角色写：姓名、别名、性别、年龄、身份、社会地位、背景、性格、目标、恐惧或弱点、所在阶段、首次和最后出场章节、证据、合并候选、合并理由、合并置信度，并写明他在主角主线里的戏剧功能（DRAMATIC_FUNCTION）和究竟怎样影响主角（PROTAGONIST_IMPACT）。',
  '模板没有列出的性别、年龄和出场章节，用 GENDER、AGE、FIRST_APPEARANCE_CHAPTER、LAST_APPEARANCE_CHAPTER 各写一行，章节只写数字。',
  '参与次数、主线卡数量和受影响的卡片由本地脚本计算，不要编造。',
  '关系写成看得懂的连线：双方、类型、描述、强度（0-100）、所在阶段和证据。',
)

function passOf(context: AiTaskContext): Pass {
  if (context.adaptationChunkPass) {
    return {
      sentence: `当前是原文分块 ${chunkOf(context)}，只汇总本块出现且有证据的角色。`,
      fields: lines(
        '只写有证据的事实。角色写姓名、别名、身份、社会地位（地位、官职、阶层）、所在阶段、首次和最后出场章节（FIRST_APPEARANCE_CHAPTER、LAST_APPEARANCE_CHAPTER，只写数字）和证据；关系写双方、类型、描述、所在阶段和证据。',
        '其余字段、合并建议和关系强度由最终聚合补全，模板里的这些行整行省略。',
      ),
    }
  }
  if (context.adaptationAssetSynthesis) {
    return {
      sentence: '当前输入是本地脚本从已拆剧情卡整理出的主角证据包，不要再次要求扫描整本原文。',
      fields: lines(
        '这是剧情卡之后的主线压缩。每个角色写姓名、身份（原书中的身份或称呼）、SOCIAL_STATUS（官职、阶层、组织中的位置或社会地位，简短）、DRAMATIC_FUNCTION、PROTAGONIST_IMPACT、MERGE_CANDIDATES、MERGE_REASON、MERGE_PLAN、MERGE_RISK、MERGE_CONFIDENCE 和 EVIDENCE_REFS。',
        '每个角色合计不超过 2-3 句话，不复述整张剧情卡，不写完整的人物百科。',
        '关系由本地脚本根据同卡出现推出；你最多补充 20 条直接作用于主角的核心关系。',
      ),
    }
  }
  const sentence = context.adaptationSynthesis
    ? '当前是多个分块角色候选的最终聚合，请合并别名并去重。'
    : '当前是完整原文扫描。'
  return { sentence, fields: FULL_FIELDS }
}

const RELATIONSHIP_RULES = [
  '关系的两端都必须是上面写出的角色，用同一个姓名。只写有证据的关系，不为了凑网而补。',
  '只在支线里出现、没有作用到主角的人，不写。',
  '合并候选优先选功能上可以替代的人，并写明合并会影响到哪些剧情卡。',
  '同场多、但功能不同的人，不建议合并：一个递刀，一个挡刀，合成一人戏就没了。',
]

const TEMPLATES = lines(
  '<CHARACTER>',
  'NAME: 原文最常用的姓名',
  'ALIASES: 别名一；别名二',
  'IDENTITY: 原书中的身份或称呼',
  'SOCIAL_STATUS: 官职、阶层或组织中的位置，没有依据时写“原文未明确”',
  'BACKGROUND: 影响到他今天选择的过去',
  'PERSONALITY: 由行动看出的性格',
  'GOAL: 他自己要什么',
  'FEAR_OR_WEAKNESS: 别人拿什么能制住他',
  'DRAMATIC_FUNCTION: 主角盟友、核心阻力、情感回报、信息关键或功能性配角',
  'PROTAGONIST_IMPACT: 只写他自己的行为，以及它怎样改变了主角',
  'STAGE_IDS: 阶段一；阶段二',
  EVIDENCE_TEMPLATE,
  'MERGE_CANDIDATES: 可合并的人物姓名，没有就留空',
  'MERGE_REASON: 两人重复的是哪种功能',
  'MERGE_PLAN: 谁留下，接过哪几段戏',
  'MERGE_RISK: 会失去什么',
  'MERGE_CONFIDENCE: 0.0 到 1.0 的数',
  '</CHARACTER>',
  '<RELATIONSHIP>',
  'FROM: 人物姓名',
  'TO: 人物姓名',
  'TYPE: 关系类型',
  'DESCRIPTION: 两人的关系，以及它怎样改变主角的行动',
  'INTENSITY: 70',
  EVIDENCE_TEMPLATE,
  '</RELATIONSHIP>',
)

const lacks = (list: unknown, member: string) => asList(list).some((entry) => !textOf(asRecord(entry)[member]))

function errorsOf({ characters, relationships }: UnknownRecord): string[] {
  const errors: string[] = []
  if (asList(characters).length === 0)
    errors.push('characters 必须是非空数组，成员名是模板标签的小驼峰写法，例如 protagonistImpact')
  if (lacks(characters, 'name')) errors.push('characters 的每一项都必须有 name')
  if (!Array.isArray(relationships)) errors.push('relationships 必须是数组，没有关系时为空数组')
  if (lacks(relationships, 'type')) errors.push('relationships 的每一项都必须有 type')
  return errors
}

export const characterBibleHandler: AiTaskHandler<typeof TASK> = {
  ...readingMarkers(TASK),
  repairOnValidationFailure: true,
  buildPrompt(input) {
    const { context } = input
    const { sentence, fields } = passOf(context)
    return withPreamble(input, {
      system: lines(ROLE, MARKER_TEXT_ONLY, sentence, CAST_RULES),
      user: blocks(
        lines(
          field('作品', context.sourceTitle),
          field('主角', jsonText(context.leadSelection ?? {})),
          field('候选角色名（脚本从剧情卡提取）', jsonText(context.characterCandidates ?? [])),
          field('阶段', jsonText(context.stages ?? [])),
          field('剧情卡', jsonText(context.cards ?? [])),
          field('全书理解记忆', jsonText(context.bookUnderstanding)),
          field('全书基调记忆', jsonText(context.toneProfile)),
          field('原文分块', context.sourceText, NO_SOURCE),
        ),
        fields,
        block('关系与合并', numbered(...RELATIONSHIP_RULES)),
        lines(MARKER_NOTE, '参与次数和受影响的卡片由本地脚本计算。'),
        TEMPLATES,
      ),
    })
  },
  validate: (result) => errorsOf(result).length === 0,
  describeValidationErrors: errorsOf,
}
