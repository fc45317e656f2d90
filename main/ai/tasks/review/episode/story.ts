// The first channel of a deep review: plot, motives and what other episodes need of this one.
import type { DimensionScore } from '@shared/ai/audit'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  block,
  blocks,
  bullets,
  field,
  lines,
  numbered,
  optionalBlock,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import type { ShortDramaReviewResult } from '@shared/review/results'
import type { ShortDramaReviewFinding } from '@shared/review/types'
import { type ReviewCategory, STORY_REVIEW_CATEGORIES } from '@shared/review/vocabulary'
import { asList, isOneOf } from '@shared/values'
import { STORY_END_CHECK } from '../../prompt/story'
import { basisBlock, MATERIAL_IS_DATA } from '../basis'
import { asEventsOf, type ChannelContext, type ChannelInput, cardTask, eventSource, misquotedEvents } from './channel'
import {
  cardBudget,
  cardLimitOfMode,
  collectRepairDuties,
  compactGlobalReviewForEpisode,
  dutyName,
  finalizeCrossChapterMetadata,
  isDeepReview,
  unansweredDuties,
} from './duties'
import { auditEvent, CRAFT_DIMENSION, withFindings, withinBudget } from './reply'
import * as say from './wording'

const LOW_SCORE = 4

/** The cards that can account for a low score. */
const RELATED_CATEGORIES: Record<string, ReviewCategory[]> = {
  故事契约与主线: ['event-closure', 'type-fit', 'continuity', 'project-constraint'],
  人物与动机: ['information-or-relationship', 'continuity', 'project-constraint'],
  情绪与兑现: ['emotional-reward', 'information-or-relationship', 'type-fit'],
  节奏与钩子: ['hook', 'event-closure', 'continuity'],
}

const ROLE = lines(
  '你是 short-drama-main /review 的逐集剧情改稿通道。',
  '范围审阅已经完成。你要把它交给本集的跨集责任，以及本集自己在故事、人物、因果、情绪和节奏上的问题，落成可以逐张批准的局部改稿。',
  '不扫错字、标点、普通格式、角色状态括号和台词字数：后面的语言通道会复验你写的每一句。',
  `${MATERIAL_IS_DATA}只返回 JSON，不写回正文。`,
)

const BOUNDARIES = bullets([
  `只用这七个剧情 category：${STORY_REVIEW_CATEGORIES.join('、')}；跨集责任卡可以用最准确的 category。`,
  '不得输出 typo、wording、punctuation、grammar、dialogue、format、filmable。只有画面信息的先后顺序让观众看不懂剧情时，才记为 continuity 或 information-or-relationship。',
  '先完成下文列出的每一项跨集责任：一项一张卡，crossChapter 照抄它的 globalFindingId 和 target.role，优先改在 target.anchorText 那一行；再处理本集自己的 P0（critical）和 P1（warning）问题，这些卡的 crossChapter 为 null。',
  '编剧可能只采纳其中一张，所以每张卡单独采纳也要读得通，不得把一句话拆给两张卡。几项责任锚在同一行时，最重的一项改这一行，其余的改在前后相邻的行；责任互相矛盾时以更重的为准，另一项在不冲突的前提下达成它的目的。',
  '每张卡都有真实的 sourceText 和写完的 replacementText。“加强动机”“补铺垫”这样的意见不是卡片：写出补的那个动作、那句话。要插入内容，就引用插入点所在的一行，在改后文本里保留它，再换行写新增的内容。',
  '只用本集正文、本集集纲、全局底稿和用户锁定资料里的事实。事实不够时降低行为的烈度，不得编造金额、债务、遗嘱、秘密、道具、职业步骤或后续剧情。',
  '分清问题发生在哪一集、该由哪一集来修。本集只承担分给自己的 setup、trigger、capability、escalation、event-adjustment 或 consequence 等责任，不把别集的活挪过来，也不提前揭晓后面的事。',
  say.QUOTE_RULE,
  say.REWRITE_RULE,
  '不输出 HTML、DOM、路径或绝对偏移。',
  say.CARD_VOICE_RULE,
  `第五维“${CRAFT_DIMENSION}”固定写 score 10、comment“等待语言通道复验”，它不参与本集结论。`,
])

export const STORY_CHECK_ORDER = [
  '故事契约、阶段目标和本集的真实变化：把本集抽掉，前后两集是否照样接得上？',
  '人物的目标、已知信息、权力位置和动机：他此刻要什么，凭什么知道，凭什么敢？',
  '决定性行为的价值、触发、能力、得失、别的路、升级台阶、主角的困局和可见后果：缺的是哪一环？',
  '情绪承诺、选择的代价、关系的变化和题材的核心机制：压下去的情绪，有没有用动作、结果和反应还回来？',
  `开场信息、场与场的因果、单一视觉焦点、“看见→反应→承接→下一信息”的链条，以及结尾的钩子是否从本集的结果里长出来。${STORY_END_CHECK}`,
  '与上一集的实际结尾、下一集的边界，以及人物、关系、时间线、伏笔四本全局台账是否一致。',
]

function scopeLabel({ reviewScope, scopeChapters }: ChannelContext): string {
  if (reviewScope === 'full-book') return '全本'
  return reviewScope === 'ten-chapters' ? `连续${asList(scopeChapters).length || '多'}集` : '单集'
}

export function dutyBlocks(context: ChannelContext): string {
  const duties = collectRepairDuties(context)
  return blocks(
    say.jsonBlock('本集必须执行的跨集责任目标', duties.length ? duties : undefined, '无'),
    say.jsonBlock('本集相关全局底稿', compactGlobalReviewForEpisode(context), '单集范围没有额外全局底稿'),
  )
}

function buildPrompt(input: ChannelInput) {
  const { context } = input
  const form = say.candidateForm({ category: 'continuity', carriesRepairs: true })
  const user = blocks(
    basisBlock('用户确认的项目审阅依据', context.reviewContextSnapshot),
    block('可信审阅技能与剧情标准', input.skillsBlock, 'short-drama-main'),
    block('必须返回紧凑候选 IR', JSON.stringify(form)),
    '问题 ID、状态、位置、来源和跨集元数据由客户端自己补齐。',
    block('职责边界', BOUNDARIES),
    `${say.SCORE_RULE}前四维任何一项不高于 4 分，都必须至少有一张属于该维度的 critical 或 warning 卡。`,
    block('剧情检查顺序', numbered(...STORY_CHECK_ORDER)),
    '是否完成由客户端根据任务的真实状态认定：不要返回 checks，也不要宣布检查完成。',
    say.EPISODE_REVIEW_DYNAMIC_INPUT_MARKER,
    lines(
      field('审阅范围', scopeLabel(context)),
      field('审阅模式', isDeepReview(context) ? '深度审阅' : '标准审阅'),
      field('本集剧情卡上限', cardBudget(context)),
    ),
    dutyBlocks(context),
    say.episodeSurroundings(context),
    optionalBlock('项目知识', input.knowledgeBlock),
    say.episodeTextBlock(context),
    say.ONLY_REVIEW_JSON,
  )
  return withPreamble(input, { system: ROLE, user, form })
}

function isUnexplainedLowScore({ dimension, score }: DimensionScore, cards: ShortDramaReviewFinding[]): boolean {
  const related = RELATED_CATEGORIES[dimension]
  if (!related || score > LOW_SCORE) return false
  return !cards.some(({ category, severity }) => severity !== 'hint' && related.includes(category))
}

/** What the model owed and did not deliver. */
function omissionEvents({ review }: ShortDramaReviewResult, context: ChannelContext) {
  const source = eventSource('story', context)
  const omission = (name: string, title: string, sourceText: string, detail: string) =>
    auditEvent(
      { title, sourceText },
      { ...source, id: `review-audit-story-incomplete-${name}`, reason: 'specialty-failed', detail, unverified: true },
    )
  const duties = unansweredDuties(review.findings, context).map((duty) =>
    omission(
      `target-${duty.globalFindingId}-${textOf(duty.target.role)}`,
      `跨集责任卡未生成：${dutyName(duty)}`,
      textOf(duty.target.anchorText),
      `本集需要承担“${textOf(duty.target.purpose)}”，但模型没有返回能在当前正文中安全定位的改前/改后卡；已保留其他有效结果，可单独恢复本专项。`,
    ),
  )
  const scores = review.dimensionScores
    .filter((score) => isUnexplainedLowScore(score, review.findings))
    .map(({ dimension }) =>
      omission(
        `score-${source.chapterId}-${dimension}`,
        `低评分缺少对应可采纳卡：${dimension}`,
        '',
        '该维度评分不高于 4 分，但本轮没有对应的 P0/P1 改前/改后卡；已保留其他有效结果，不再重复提交整集。',
      ),
    )
  return [...duties, ...scores]
}

function finalizeStoryResult(read: ShortDramaReviewResult, { context }: ChannelInput): ShortDramaReviewResult {
  const result = finalizeCrossChapterMetadata(read, context)
  const own = result.review.findings
    .filter(({ crossChapter, category }) => crossChapter || isOneOf(category, STORY_REVIEW_CATEGORIES))
    .map((card) => ({ ...card, origin: 'story-ai' as const }))
  const { kept, surplus } = withinBudget(withFindings(result, own), cardBudget(context))
  const surplusEvents = surplus.map((card, index) =>
    auditEvent(card, {
      ...eventSource('story', context),
      id: `review-audit-story-budget-${index + 1}-${card.id}`,
      reason: 'budget-limit',
      detail: `本集剧情候选超过${isDeepReview(context) ? '深度' : '标准'}模式 ${cardLimitOfMode(context)} 条额度。`,
    }),
  )
  const auditEvents = [
    ...asEventsOf('story', result.auditEvents),
    ...surplusEvents,
    ...misquotedEvents('story', kept.review.findings, context),
    ...omissionEvents(kept, context),
  ]
  return { ...kept, auditEvents }
}

export const storyChannelHandler: AiTaskHandler<'short-drama-review-story'> = {
  ...cardTask(['continuity', ...STORY_REVIEW_CATEGORIES]),
  name: 'short-drama-review-story',
  buildPrompt,
  finalizeWithInput: finalizeStoryResult,
}
