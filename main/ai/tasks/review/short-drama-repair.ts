// Writes an audited episode out again with the smallest changes that mend what was found.

import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { block, blocks, field, lines, numbered, optionalField, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { ASK_FOR_MARKED_TEXT } from '@shared/ai/text-marks'
import type { AiTaskContext } from '@shared/ai/types'
import { resolveContextGenreProfile } from '@shared/short-drama/genre-recognition'
import type { GenreQualityProfile } from '@shared/short-drama/genre-types'
import { asText, recordList } from '@shared/values'
import { authorWishesBlock, enabledSkillsBlock, retrievedKnowledgeBlock } from '../prompt/references'
import { workflowDocumentBlocks } from '../prompt/story'
import { EPISODE_REPLY } from '../text-reply'
import { collectLockedOutlineDialogues, formatLockedOutlineDialogues } from '../writing/locked-dialogues'
import {
  constraintsBlock,
  deterministicReportBlock,
  EPISODE_CAPABILITIES,
  isStrictOutline,
  listField,
  textsAround,
  writingContract,
} from './episode-material'

const DOCUMENTS_LENGTH = 12_000
const LONG_SCRIPT = 4000

const ROLE =
  '你是微短剧单集剧本修复师。质量审计已经完成诊断，你只修复短剧剧本，不写小说章节；原剧本的语言不变。直接输出修复后的完整单集剧本正文，不要诊断报告、解释或 markdown 代码块。'

function repairRules(isStrict: boolean): string {
  return numbered(
    '保留原剧本的主事件、人物关系、场次结构和作者的意图；没有被点名的句子原样照抄，不要顺手润色。',
    '只修审计指出的问题，先修 critical，再修 warning：能改一句不改一场，能补一镜不重写整集。',
    '中文剧本保持短剧格式：第N集、N-1 日/夜 内/外 地点、人物、△ 可拍动作行、角色名（状态）：台词、角色名（状态）OS：台词、角色名（状态）VO：台词。修台词格式时，把缺少的状态括号补上。',
    '不得用小说叙述、作者总结、心理解释或氛围段落代替可拍的动作。',
    '确定性质检报告指出题材结构链缺环时，只在已有的主事件、人物关系和因果链之内补：补可拍的动作、具体的物件、台词里的信息或格式；不得新增事件、反转、关系或结局。',
    '每一条集纲锁定台词都要有对应的台词、OS 或 VO，承载它的信息、情绪、攻击性、关系动作或转折；措辞可以变。',
    isStrict &&
      '本集严格按集纲执行，集纲是第一事实来源：修复只能把正文拉回集纲，不得添加会改变主事件顺序、因果、关系变化、信息揭示、结尾状态或下一集边界的桥段。',
    '不要补回“【本集钩子】”“【下集预告】”、End Hook、Next 这些标签；结尾需要的信息写进最后一场的动作、台词、OS 或 VO。',
    '总字数保持在修复前的 ±15% 左右；从第一场写到最后一场，不得用“此处不变”“同上”省略。',
  )
}

function formatProfile(profile: GenreQualityProfile): string {
  return lines(
    field('题材', profile.label),
    field('观众承诺', profile.audiencePromise),
    listField('核心阻力', profile.coreObstacleTypes),
    listField('情绪回报颗粒', profile.rewardUnits),
    listField('每集必备', profile.episodeMustHave),
    listField('硬性不合格', profile.hardFailSignals),
    listField('结构链', profile.deterministicChecks.structureChain, ' -> '),
  )
}

function formatIssuesToRepair(issues: unknown): string {
  return recordList(issues)
    .map(({ severity, category, ref, hint }) => {
      const demand = textOf(hint) && `（修复要求：${textOf(hint)}）`
      return `[${textOf(severity)}] ${textOf(category)}：${textOf(ref)}${demand}`
    })
    .join('\n')
}

function episodeFacts(context: AiTaskContext): string {
  return lines(
    field('项目标题', context.projectTitle),
    field('短剧题材', context.projectGenre),
    field('当前分集标题', context.chapterTitle),
    field('当前分集集纲', context.chapterSummary),
    field('集纲执行模式', isStrictOutline(context) ? '严格按集纲' : '自由发挥'),
    field('上一集实际正文参考', JSON.stringify(context.previousEpisodeHandoff ?? null)),
    field('下一集边界', JSON.stringify(context.nextEpisodeBoundary ?? null)),
    optionalField('集纲锁定台词', formatLockedOutlineDialogues(collectLockedOutlineDialogues(context))),
  )
}

function buildPrompt(input: PromptInput) {
  const { context } = input
  const issues = formatIssuesToRepair(context.auditIssues)
  const user = blocks(
    '请对以下微短剧单集剧本做一次最小必要修复。',
    lines('【修复原则】', writingContract(context, 'repair')),
    repairRules(isStrictOutline(context)),
    !issues && '审计没有列出具体问题：对照题材标准的每集必备与硬性不合格自查，只修确有的硬伤。',
    block('当前题材标准', formatProfile(resolveContextGenreProfile(context))),
    workflowDocumentBlocks('短剧开书资料', context, {
      characters: DOCUMENTS_LENGTH,
      none: '无',
    }),
    block('质量审计发现的问题', issues, '无'),
    textsAround(context),
    deterministicReportBlock(context),
    episodeFacts(context),
    constraintsBlock(context),
    authorWishesBlock(context),
    '风格执行：按上方编译规格中的风格旋钮做最小表达修补，不注入原始长风格文档。',
    retrievedKnowledgeBlock(input),
    enabledSkillsBlock(input),
    block('待修复剧本正文', textOf(context.chapterContent)),
    lines(`剧本的起止要标出来：${ASK_FOR_MARKED_TEXT}`, '现在直接输出修复后的完整单集剧本正文。'),
  )
  return withPreamble(input, { system: ROLE, user })
}

export const shortDramaRepairHandler: AiTaskHandler<'short-drama-repair'> = {
  ...EPISODE_REPLY,
  // The page keeps the text that was to be repaired.
  texts: undefined,
  name: 'short-drama-repair',
  maxSkills: 6,
  defaultCapabilities: EPISODE_CAPABILITIES,
  buildPrompt,
  resolveMaxTokens: ({ context }) => (asText(context.chapterContent).length > LONG_SCRIPT ? 10_000 : 7000),
}
