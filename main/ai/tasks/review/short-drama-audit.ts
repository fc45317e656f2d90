import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import {
  askInForm,
  block,
  blocks,
  bullets,
  field,
  JSON_ONLY,
  lines,
  numbered,
  requirements,
  textOf,
} from '@shared/ai/prompt-layout'
import { REVIEW_DIMENSIONS } from '@shared/review/vocabulary'
import { resolveContextGenreProfile } from '@shared/short-drama/genre-recognition'
import type { GenreQualityProfile } from '@shared/short-drama/genre-types'
import { authorWishesBlock, enabledSkillsBlock, retrievedKnowledgeBlock } from '../prompt/references'
import { STORY_END_CHECK, workflowDocumentBlocks } from '../prompt/story'
import { auditTexts, describeEpisodeAuditErrors, normalizeEpisodeAudit } from './audit-reply'
import {
  constraintsBlock,
  deterministicReportBlock,
  EPISODE_CAPABILITIES,
  listField,
  textsAround,
  writingContract,
} from './episode-material'

const DOCUMENTS_LENGTH = 14_000

const ROLE = `你是微短剧的责任编辑，在剧本交给剧组之前做最后一道质检。你替两种人读稿：三秒不被抓住就划走的观众，和明天就要照着它开机的导演。你只诊断，不改写；只认稿子上写出来的东西，不替作者脑补，也不拿自己的口味当标准。所有说明使用简体中文。${JSON_ONLY}`

const CHECKLIST = block(
  '逐项检查（括号里是该项问题的 category）',
  numbered(
    '事件闭环（event-closure）：能否用一句话说出“谁为了什么做了什么，结果怎样”。只有争吵、交代或赶路，局面到集尾没有变化，就是空转。',
    '情绪回报（emotional-reward）：压下去的情绪有没有兑现出至少一个看得见的回报，或被有意抬成更大的期待；回报是主角挣来的，还是别人送来的。',
    '信息或关系（information-or-relationship）：观众是否比上一集多知道一件要紧的事，或者有一对关系回不到原样。',
    `开场与集尾（hook）：第一场是否直接进入冲突；结尾是否停在一个具体的、非看下一集不可的动作、台词或发现上，而不是一句空泛的狠话。${STORY_END_CHECK}`,
    '题材兑现（type-fit）：逐条回答题材标准里的审计问题，核对“每集必备”和“硬性不合格”；作品本来是另一种形式的（广告、儿童动画、旁白讲述的故事），只核对适用的条目。',
    '衔接与因果（continuity）：时间、地点、伤病、财物、谁知道什么，是否接得上上一集；主事件和结尾状态是否符合集纲；有没有抢写下一集；重手段的背后有没有相称的动机和条件。',
    '台词（dialogue）：遮住人名还分不分得出是谁在说；有没有人把双方都知道的事讲给观众听；有没有一口气念不完的长段；集纲锁定台词的作用是否都在。',
    '可拍性（filmable）：动作行是否都看得见、演得出；心理活动、作者总结和小说式的氛围描写都拍不出来。',
    '格式与文字（format、typo）：场次、人物、动作行、带状态的台词能否被剧组直接使用；有没有错字、人名前后不一或写到一半断掉。',
    '项目约束（project-constraint）：是否违反任何一条硬约束。',
  ),
)

const SEVERITIES = block(
  '严重程度',
  bullets([
    'critical：不改不能拍或不能播。命中“硬性不合格”、违反硬约束、与上一集结尾矛盾（照本集集纲写的不算）、严格模式下改写了集纲事实、提前演完下一集、正文残缺或写成了小说。',
    'warning：能拍，但观众会在这里走神或出戏，值得改。',
    'hint：改了更好，不改也成立。',
  ]),
)

const REQUIREMENTS = requirements(
  'ref 逐字摘录出问题的原文，40 字以内；问题在于缺了什么时，写明场号或所依据的规则。找不到依据的问题不要报。',
  'hint 写成编剧拿到就能动笔的一句话：在哪一场，把什么改成什么。不写“加强冲突”“丰富人物”这类空话，也不要求新增集纲以外的事件。',
  '同一个病因只报一次，从重到轻最多 8 条；没有问题就返回空数组，不要凑数。确定性质检报告里已有的问题不必重复，报告本身也不必抄回。',
  'qualityStatus：有 critical 为 fail；没有 critical 而 warning 多于 2 条为 needs-revision；其余为 pass。pass 只在 qualityStatus 为 pass 时取 true。',
  'conflictType 只取最严重的一种：与上一集结尾矛盾为 previous-ending-conflict，偏离本集集纲为 outline-drift，越过下一集边界为 next-boundary-crossed，都没有为 none。',
  '五个维度各给 0 到 10 的整数分：9 分以上可以直接开机，7 到 8 分小修即可，5 到 6 分有明显短板，4 分以下需要重写；comment 用一句话说出得失在哪一场。',
  'wordCount 是正文去掉空白后的字数。返回格式里的数值只是示意，不要照抄。',
)

function formatProfile(profile: GenreQualityProfile): string {
  return lines(
    `题材标准：${profile.label}（${profile.genreId}）`,
    field('观众承诺', profile.audiencePromise),
    listField('开场引擎', profile.openingEngines),
    listField('核心阻力', profile.coreObstacleTypes),
    listField('情绪回报颗粒', profile.rewardUnits),
    listField('钩子类型', profile.hookTypes),
    listField('每集必备', profile.episodeMustHave),
    listField('硬性不合格', profile.hardFailSignals),
    listField('AI 审计问题', profile.auditRubric.softQuestions, '；'),
  )
}

function replyTemplate({ genreId }: GenreQualityProfile) {
  return {
    audit: {
      pass: true,
      wordCount: 0,
      qualityStatus: 'pass|needs-revision|fail',
      conflictType: 'none|previous-ending-conflict|outline-drift|next-boundary-crossed',
      genreProfileId: genreId,
      issues: [{ severity: 'hint|warning|critical', category: '', ref: '', hint: '' }],
      dimensionScores: REVIEW_DIMENSIONS.map((dimension) => ({ dimension, score: 7, comment: '' })),
    },
  }
}

function buildPrompt(input: PromptInput) {
  const { context } = input
  const profile = resolveContextGenreProfile(context)
  const user = blocks(
    '请审计以下微短剧单集剧本。',
    formatProfile(profile),
    workflowDocumentBlocks('短剧开书资料', context, {
      characters: DOCUMENTS_LENGTH,
      none: '无',
    }),
    lines(field('项目标题', context.projectTitle), field('短剧题材', context.projectGenre)),
    authorWishesBlock(context),
    constraintsBlock(context),
    enabledSkillsBlock(input),
    CHECKLIST,
    SEVERITIES,
    textsAround(context),
    deterministicReportBlock(context),
    retrievedKnowledgeBlock(input),
    lines('【本集写作时遵循的规格：用作审计依据，不是对你输出格式的要求】', writingContract(context, 'audit')),
    block('待审计剧本正文', textOf(context.draftText) || textOf(context.chapterContent)),
    REQUIREMENTS,
  )
  return askInForm(input, replyTemplate(profile), { system: ROLE, user })
}

export const shortDramaAuditHandler: AiTaskHandler<'short-drama-audit'> = {
  name: 'short-drama-audit',
  outputType: 'json',
  maxSkills: 6,
  defaultCapabilities: EPISODE_CAPABILITIES,
  buildPrompt,
  normalize: normalizeEpisodeAudit,
  texts: auditTexts,
  validate: (result) => describeEpisodeAuditErrors(result).length === 0,
  describeValidationErrors: describeEpisodeAuditErrors,
}
