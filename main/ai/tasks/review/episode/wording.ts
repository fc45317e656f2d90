// The passages that the prompts for an episode's cards share.
import { block, field, lines, optionalField, textOf } from '@shared/ai/prompt-layout'
import type { ShortDramaReviewResult } from '@shared/review/results'
import { REVIEW_DIMENSIONS, REVIEW_REPAIR_ROLES, type ReviewCategory } from '@shared/review/vocabulary'
import { stableStringify } from '@shared/values'
import type { ChannelContext } from './channel'
import { episodeText, isDeepReview } from './duties'

/** Above it stands what all episodes of a run share, which the provider serves from its cache. */
export const EPISODE_REVIEW_DYNAMIC_INPUT_MARKER = '===== 以下是本集的审阅材料 ====='

export const ONLY_REVIEW_JSON = '只返回 review JSON。'

export const QUOTE_RULE =
  'sourceText 从正式正文逐字照抄，连标点在内，只取同一行之内连续的一段，不跨行、不拼接、不用省略号；短句在本集有重复时，连同“角色名（状态）：”整行引用。问题牵涉几行，就引最该动的那一行。整行也有重复时，在 prefixText 和 suffixText 里照抄紧挨在这一处前后的正文，各至多 80 字，可以跨行；平时这两项为 null。'

export const REWRITE_RULE =
  'replacementText 是原位替换 sourceText 的成稿，替换后要与同一行剩下的字接得上；最多 400 字，不含空行，不得跨空行重写整集。纯删除时 replacementText 留空，并把 deleteSuggestion 设为 true。'

export const CARD_VOICE_RULE =
  'title 用十几个字点出毛病；explanation 用一两句话告诉编剧：原文哪里不对，观众会怎样，这一改解决了什么。不写规则编号和英文字段名。一个病根只出一张卡，两张卡不改同一段原文；没有问题就返回空的 candidates，不凑数。'

export const SCORE_RULE = `dimensionScores 必须写满五项，名称和顺序固定为：${REVIEW_DIMENSIONS.map((name) => `“${name}”`).join('')}；每项给 0 到 10 的整数和一句指向正文的评语。`

export const LINE_LENGTH_RULE =
  '台词长度只数实际说出口的汉字、字母和数字，不算角色名、状态括号、OS/VO、空格和标点：31–45 字只是观察区，不得仅因字数机械改写；46 字起应当精简，或拆成几个短来回；71 字起必须处理。处理顺序固定为“删完全重复 → 删局部重复 → 合并同功能台词 → 压缩措辞 → 仍超长才拆分”。'

export const DIALOGUE_FORM_RULE =
  'dialogue 卡里除“△”动作行以外的每一行，都写成“角色名（可表演状态）：台词”或“角色名（可表演状态）OS/VO：台词”，拆出的每一行都重写角色名和状态。'

/** A passage and its new wording, as every card asks for them. */
export const REWORDING_FORM = {
  title: '',
  explanation: '',
  sourceText: '',
  replacementText: '',
  deleteSuggestion: false,
  prefixText: null,
  suffixText: null,
}

interface FormOptions {
  category: ReviewCategory
  carriesRepairs?: boolean
  qualityStatus?: string
  severity?: string
}

export function candidateForm(options: FormOptions) {
  const { category, qualityStatus = 'pass|needs-revision|fail', severity = 'critical|warning|hint' } = options
  const candidate = {
    severity,
    category,
    ...REWORDING_FORM,
    ...(options.carriesRepairs && { crossChapter: { globalFindingId: '', role: REVIEW_REPAIR_ROLES.join('|') } }),
  }
  const dimensionScores = REVIEW_DIMENSIONS.map((dimension) => ({ dimension, score: 0, comment: '' }))
  return { review: { qualityStatus, dimensionScores, candidates: [candidate], truncated: false } }
}

export const jsonBlock = (label: string, value: unknown, fallback = 'null'): string =>
  block(label, value == null ? '' : stableStringify(value), fallback)

/** The earlier channels' verdict and cards, without the anchors and bookkeeping that a model has no use for. */
export function priorReviewBlock(label: string, prior: ShortDramaReviewResult | undefined, fallback: string): string {
  const findings = prior?.review.findings.map((card) => {
    const { severity, category, title, explanation, sourceText, replacementText, crossChapter: repair } = card
    const crossChapter = repair && { globalFindingId: repair.globalFindingId, role: repair.role }
    return { severity, category, title, explanation, sourceText, replacementText, crossChapter }
  })
  return jsonBlock(label, prior && { ...prior.review, findings }, fallback)
}

export function lightBaselineBlock(context: ChannelContext, fallback: string): string | false {
  return !isDeepReview(context) && jsonBlock('最近深度审阅基线（可能为空）', context.lightReviewBaseline, fallback)
}

export const episodeTitleField = ({ chapterTitle }: ChannelContext): string =>
  field('当前分集', chapterTitle, '未命名分集')

export function episodeSurroundings(context: ChannelContext): string {
  return lines(
    episodeTitleField(context),
    optionalField('作品形式', context.workForm),
    field('当前集纲', textOf(context.chapterSummary), '无'),
    jsonBlock('上一集实际结尾', context.previousEpisodeHandoff),
    jsonBlock('下一集边界', context.nextEpisodeBoundary),
  )
}

export const episodeTextBlock = (context: ChannelContext): string => block('正式正文', episodeText(context), '（空）')
