// The channel for dialogue and wording: the first of a light review, the second of a deep one.
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, bullets, lines, numbered, withPreamble } from '@shared/ai/prompt-layout'
import type { ShortDramaReviewResult } from '@shared/review/results'
import type { ShortDramaReviewFinding } from '@shared/review/types'
import { isShortDramaLanguageReviewCategory, LANGUAGE_REVIEW_CATEGORIES } from '@shared/review/vocabulary'
import { basisBlock, MATERIAL_IS_DATA } from '../basis'
import { type ChannelInput, cardTask, eventSource, misquotedEvents, priorReviewFromContext } from './channel'
import { cardLimitOfMode, episodeText, finalizeCrossChapterMetadata, isDeepReview } from './duties'
import { resolveReviewDeterministicReport } from './local-report'
import { mergeShortDramaReviewChannelResults } from './merge'
import { auditEvent, withFindings } from './reply'
import * as say from './wording'

const ROLE = lines(
  '你是 short-drama-main /review 的逐集语言通道，是开机前最后一个把剧本逐行念出声的人。',
  '你管的是台词说不说得出口、像不像这个人、有没有一句是白说的，以及错字、病句、标点和妨碍拍摄的格式。你不改剧情，也不把作者的腔调改成自己的。',
  `${MATERIAL_IS_DATA}只返回 JSON，不写回正文。`,
)

export const LANGUAGE_CHECK_ORDER = [
  '硬伤（typo、grammar、punctuation）：错字漏字，人名、称呼写错，成分残缺，指代不清，会让演员断错句的标点。口语里的省略、倒装和人物自己的口音不是病句。',
  '重复（dialogue）：拿每句台词对照前后各两个来回。意思说过、又没带来新的态度、压力或后果的，删掉；只重复一部分的，留下新增的那一点。逼问、反讽、前后呼应是有意的重复，不动。',
  '念材料（dialogue）：对双方都知道的事做说明，把画面已经演出的再讲一遍，直接报出自己的情绪或全盘打算。改成带着目的的试探、施压、遮掩或讨价还价，观众必须知道的信息不能丢。',
  '声线（dialogue）：遮住角色名，还听得出是谁吗？用词要合他的身份、年代、与对方的亲疏高低和此刻的利害。资料和正文里没有依据，就保持朴素，不编方言、口头禅和行话。',
  '接话（dialogue）：每一句是否被上一句或眼前的动作逼出来？答非所问要是人物有意的回避。最有分量的词放到句尾，狠话后面不跟解释。',
  `长度（dialogue）：${say.LINE_LENGTH_RULE}`,
  '用词（wording）：书面腔、翻译腔、成串的成语、哪部剧都能用的套话，以及不合时代的词。状态括号要演得出来：“压低声”可以，“心情复杂”不行。',
  '格式（format）：只报会让剧组弄错的，如说话人不明、台词缺状态、OS 与 VO 用反、缺场、场号重复或冲突、正文不完整。集标题和场景头的写法偏好不报。',
]

const CARD_RULES = [
  `新卡只用这些 category：${LANGUAGE_REVIEW_CATEGORIES.join('、')}，不带 crossChapter。镜头和调度留给后面的可拍性通道。`,
  say.QUOTE_RULE,
  say.REWRITE_RULE,
  `改台词时引用整行。${say.DIALOGUE_FORM_RULE}同一行有几处毛病，合在一张卡里改完。`,
  '改后要明显好过原文才出卡；只是换一种说法的不出。不改变事实、人物已知的信息和这句话在戏里的作用，不新增金额、道具、经历或秘密。删改之后，前后的问答和称呼仍要接得上。',
  'critical 只给会让观众误解关键事实，或让这场戏无法拍摄的问题；明显损伤表演和观感的是 warning；其余是 hint。',
  '程序检查和本地对白证据只是线索，宁多勿漏：回到正文确认确有损害，才出卡。',
  say.CARD_VOICE_RULE,
]

const DEEP_RULES = [
  '剧情通道的改稿也要逐张念一遍。表达没有问题的不要重复返回；需要润色的，原样照抄它的 category、title、sourceText 和 crossChapter，只改 replacementText，并在 explanation 里说明改了什么表达，它补上的因果和信息一点不能少。',
  '剧情卡已经占用的原文，不再另出新卡。',
  `${say.SCORE_RULE}前四维照抄剧情通道的结果，只重评第五维。`,
]

const LIGHT_RULES = [
  '本轮是轻量审阅，不重新认证剧情和跨集逻辑，也不为它们出卡。深度审阅基线只作提示：其中未驳回的诊断不是定论，只有已批准的事实可以写进改稿。',
  `${say.SCORE_RULE}第五维按你查到的问题评；前四维只凭本集正文给出保守的印象分，评语以“轻量印象：”开头，不要因为没有细查而打 0 分。qualityStatus 只由语言问题决定。`,
]

function buildPrompt(input: ChannelInput) {
  const { context } = input
  const isDeep = isDeepReview(context)
  const form = say.candidateForm({ category: 'dialogue', carriesRepairs: isDeep })
  const user = blocks(
    basisBlock('用户确认的项目审阅依据', context.reviewContextSnapshot),
    block('可信审阅技能与台词标准', input.skillsBlock, 'short-drama-main'),
    block('必须返回紧凑候选 IR', JSON.stringify(form)),
    '问题 ID、状态、位置和来源由客户端自己补齐；不要返回 checks，也不要宣布检查完成。',
    block('语言检查顺序', numbered(...LANGUAGE_CHECK_ORDER)),
    block('输出规则', bullets([...CARD_RULES, ...(isDeep ? DEEP_RULES : LIGHT_RULES)])),
    `每集至多 ${cardLimitOfMode(context)} 张新卡，先给最伤戏的；还有问题没列完，就把 truncated 设为 true。`,
    say.EPISODE_REVIEW_DYNAMIC_INPUT_MARKER,
    say.episodeSurroundings(context),
    isDeep && say.priorReviewBlock('剧情通道的结果', priorReviewFromContext(context), '无'),
    say.lightBaselineBlock(context, '无。继续使用本轮项目资料完成语言检查。'),
    say.jsonBlock('程序检查的线索', resolveReviewDeterministicReport(context).issues),
    say.jsonBlock('本地对白证据', context.dialogueLocalEvidence, '无'),
    say.episodeTextBlock(context),
    say.ONLY_REVIEW_JSON,
  )
  return withPreamble(input, { system: ROLE, user, form })
}

function finalizeLanguageResult(read: ShortDramaReviewResult, { context }: ChannelInput): ShortDramaReviewResult {
  const result = finalizeCrossChapterMetadata(read, context)
  const isAllowed = ({ category }: ShortDramaReviewFinding) =>
    isDeepReview(context) || isShortDramaLanguageReviewCategory(category)
  const foundLocally = new Set(resolveReviewDeterministicReport(context).issues.map(({ category }) => category))
  const cards = result.review.findings.filter(isAllowed).map((card): ShortDramaReviewFinding => {
    const ownOrigin = foundLocally.has(card.category) ? 'deterministic' : 'language-ai'
    return { ...card, origin: card.crossChapter ? 'story-ai' : ownOrigin }
  })
  const foreignEvents = result.review.findings
    .filter((card) => !isAllowed(card))
    .map((card, index) =>
      auditEvent(card, {
        ...eventSource('language', context),
        id: `review-audit-language-invalid-category-${index + 1}-${card.id}`,
        reason: 'invalid-output',
        detail: `轻量语言通道返回了不属于语言范围的 ${card.category} 候选，已从待修改列表剔除，但不再让整集重试。`,
        unverified: true,
      }),
    )
  const own = {
    ...withFindings(result, cards),
    auditEvents: [...result.auditEvents, ...foreignEvents, ...misquotedEvents('language', cards, context)],
  }
  const prior = priorReviewFromContext(context)
  return prior ? mergeShortDramaReviewChannelResults(episodeText(context), prior, own, 'language') : own
}

export const languageChannelHandler: AiTaskHandler<'short-drama-review-language'> = {
  ...cardTask(['dialogue', ...LANGUAGE_REVIEW_CATEGORIES]),
  name: 'short-drama-review-language',
  buildPrompt,
  finalizeWithInput: finalizeLanguageResult,
}
