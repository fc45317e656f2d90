// The last channel of every review: whether a crew can shoot what is written.
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, bullets, lines, numbered, withPreamble } from '@shared/ai/prompt-layout'
import type { ShortDramaReviewResult } from '@shared/review/results'
import { basisBlock, MATERIAL_IS_DATA } from '../basis'
import { asEventsOf, type ChannelInput, cardTask, misquotedEvents, priorReviewFromContext } from './channel'
import { episodeText, finalizeCrossChapterMetadata, isDeepReview } from './duties'
import { mergeShortDramaReviewChannelResults } from './merge'
import { withFindings } from './reply'
import * as say from './wording'

function role(isDeep: boolean): string {
  return lines(
    '你是 short-drama-main /review 的独立逐集可拍性通道。',
    isDeep ? '剧情与语言候选已经生成。' : '本轮是轻量审阅，语言候选已经生成，但剧情与跨集逻辑没有重新认证。',
    '像站在监视器后面的导演那样，逐拍检查镜头、调度、人物认知和表演的因果；不得用长台词或格式清单代替这个判断。',
    `${MATERIAL_IS_DATA}只返回 JSON，不写回正文。`,
  )
}

export const FILMABILITY_CHECK_ORDER = [
  '单一视觉焦点：竖屏一拍只装得下一件事，人物、道具、环境和背景不得争抢同一个镜头的中心。',
  '信息释放链：“看见→反应→视线/动作/声音承接→下一信息”，少一环，观众就不知道该看哪里。',
  '认知边界：人物只回应自己看见、听见、被告知或能合理推断的事；别人的 OS 他听不见。',
  '动作连续：空间、朝向、动作的起止、站位、道具在谁手里、声音从哪里来，前后都要接得上。',
  '清单式推进：一连串“做了这个又做那个”，必须有触发、阻力、选择或结果，否则压成一拍。',
  '配角与信息堆叠：一拍只承担一个主要的戏剧功能，堆在一起的用对手的反应隔开。',
  '拍不到的心理：动作行里“意识到、觉得、显然、不由自主、不可置信”一类结论，改成看得见的动作、听得见的声音或一个选择。',
  '信息的功能：每个信息点都要推动事件、认知、关系、情绪或下一个行动；没有功能的，先删。',
]

const OUTPUT_RULES = [
  '新卡的 category 只能是 filmable，不要改已有候选占用的原文。已有候选由客户端保留，不要重复返回。',
  '已有的剧情卡若必须调整镜头表达，保留它的身份（title、category、crossChapter）和 sourceText，只改 replacementText。',
  say.QUOTE_RULE,
  say.REWRITE_RULE,
  '不得新增空间、道具、能力、金额、前史或秘密；不写景别、机位和镜号，动作行仍以“△”开头。',
  '相邻而同一病根的问题合成一张卡。',
  say.CARD_VOICE_RULE,
  `${say.SCORE_RULE}前四维照抄已有结果，只重评第五维，评分时把已有的语言候选一并算上。`,
  '不要输出完成状态。',
]

const LIGHT_RULES = [
  '不重判故事契约、人物动机、跨集连续性、情绪兑现和钩子，也不得声称做过完整的剧情检查。',
  '深度审阅基线只用来提示认知、关系、道具和连续性：未驳回的诊断仍然只是提示，只有已批准的事实才算获得授权。',
  '没有深度审阅基线也要完成任务：依据项目资料、相邻分集和正文保守判断，没有证据不得编造问题。',
]

function buildPrompt(input: ChannelInput) {
  const { context } = input
  const isDeep = isDeepReview(context)
  const form = say.candidateForm({ category: 'filmable' })
  const user = blocks(
    basisBlock('用户确认的项目依据', context.reviewContextSnapshot),
    block('可信可拍性标准', input.skillsBlock, 'short-drama-main /review filmability'),
    block('必须返回紧凑候选 IR；不要返回 checks', JSON.stringify(form)),
    'ID、状态、位置、来源和正文哈希由客户端自己补齐。',
    block('专项检查顺序', numbered(...FILMABILITY_CHECK_ORDER)),
    block('输出规则', bullets([...OUTPUT_RULES, ...(isDeep ? [] : LIGHT_RULES)])),
    say.EPISODE_REVIEW_DYNAMIC_INPUT_MARKER,
    say.episodeTitleField(context),
    say.priorReviewBlock('剧情与语言候选', priorReviewFromContext(context), '缺失，必须返回无效结果'),
    say.lightBaselineBlock(context, '无。继续使用本轮项目资料完成可拍性与调度检查。'),
    say.episodeTextBlock(context),
    say.ONLY_REVIEW_JSON,
  )
  return withPreamble(input, { system: role(isDeep), user, form })
}

function finalizeFilmabilityResult(read: ShortDramaReviewResult, { context }: ChannelInput): ShortDramaReviewResult {
  const result = finalizeCrossChapterMetadata(read, context)
  const cards = result.review.findings
    .filter(({ category, crossChapter }) => category === 'filmable' || crossChapter)
    .map((card) => ({ ...card, origin: 'filmability-ai' as const }))
  const own = {
    ...withFindings(result, cards),
    auditEvents: [...asEventsOf('filmability', result.auditEvents), ...misquotedEvents('filmability', cards, context)],
  }
  const prior = priorReviewFromContext(context)
  return prior ? mergeShortDramaReviewChannelResults(episodeText(context), prior, own, 'filmability') : own
}

export const filmabilityChannelHandler: AiTaskHandler<'short-drama-review-filmability'> = {
  ...cardTask(['filmable']),
  name: 'short-drama-review-filmability',
  buildPrompt,
  finalizeWithInput: finalizeFilmabilityResult,
}
