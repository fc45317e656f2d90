// An episode's review in one request, or one of its cards done over.
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, bullets, field, lines, numbered, withPreamble } from '@shared/ai/prompt-layout'
import type { ShortDramaReviewResult } from '@shared/review/results'
import { REVIEW_CATEGORIES } from '@shared/review/vocabulary'
import { basisBlock, MATERIAL_IS_DATA, REVIEW_TASK } from '../basis'
import { isWholeReview, resolveCardSchema } from './channel'
import { cardBudget, dutyName, episodeText, finalizeCrossChapterMetadata, unansweredDuties } from './duties'
import { FILMABILITY_CHECK_ORDER } from './filmability'
import { LANGUAGE_CHECK_ORDER } from './language'
import { resolveReviewDeterministicReport } from './local-report'
import { buildInvalidReview, NO_REVIEW, readEpisodeReview, withFindings, withinBudget } from './reply'
import {
  buildSingleFindingRerunPrompt,
  RERUN_REFUSED,
  type ReviewInput,
  resolveSingleFindingRerun,
  validateSingleFindingRerun,
  withRepairOfOldCard,
} from './rerun'
import { dutyBlocks, STORY_CHECK_ORDER } from './story'
import * as say from './wording'

const ROLE = lines(
  '你是短剧公司的责任编辑，按 short-drama-main /review 的标准审一集剧本。',
  '读三遍：第一遍当观众，找看不懂、不相信、想划走的地方；第二遍当演员，把台词念出声；第三遍当导演，看每一行拍不拍得出来。每个问题都落成一处可以直接采纳的局部改稿。',
  `${MATERIAL_IS_DATA}只返回 JSON，不写回正文。`,
)

const RULES = bullets([
  `category 取其中最准确的一个：${REVIEW_CATEGORIES.join('、')}。`,
  '先完成每一项跨集责任，一项一张卡，crossChapter 照抄它的 globalFindingId 和 target.role；其余的卡 crossChapter 为 null，按伤害从重到轻排列。剧情要改的段落，不再另挑它的字句。',
  say.QUOTE_RULE,
  say.REWRITE_RULE,
  say.DIALOGUE_FORM_RULE,
  '只用正文、集纲、全局底稿和用户确认的资料里的事实；事实不够就降低行为的烈度，不编造金额、秘密、道具或后续剧情。',
  say.CARD_VOICE_RULE,
  say.SCORE_RULE,
  '程序检查的结论为 fail 时，qualityStatus 必须是 fail；它的其余条目只是线索，要回到正文确认。',
])

function buildWholeEpisodePrompt(input: ReviewInput) {
  const { context } = input
  const { qualityStatus, issues } = resolveReviewDeterministicReport(context)
  const form = say.candidateForm({ category: 'continuity', carriesRepairs: true })
  const user = blocks(
    basisBlock('用户确认的项目审阅依据', context.reviewContextSnapshot),
    block('可信审阅技能与标准', input.skillsBlock, 'short-drama-main'),
    block('必须返回紧凑候选 IR', JSON.stringify(form)),
    block('第一遍，剧情', numbered(...STORY_CHECK_ORDER)),
    block('第二遍，语言', numbered(...LANGUAGE_CHECK_ORDER)),
    block('第三遍，可拍性', numbered(...FILMABILITY_CHECK_ORDER)),
    block('输出规则', RULES),
    say.EPISODE_REVIEW_DYNAMIC_INPUT_MARKER,
    field('本集改稿卡上限', cardBudget(context)),
    dutyBlocks(context),
    say.episodeSurroundings(context),
    say.jsonBlock('程序检查', { qualityStatus, issues }),
    say.jsonBlock('本地对白证据', context.dialogueLocalEvidence, '无'),
    say.episodeTextBlock(context),
    say.ONLY_REVIEW_JSON,
  )
  return withPreamble(input, { system: ROLE, user, form })
}

function finalize(read: ShortDramaReviewResult, input: ReviewInput): ShortDramaReviewResult {
  const { context } = input
  const rerun = resolveSingleFindingRerun(input)
  if (rerun) {
    const cards = read.review.findings.map((card) => withRepairOfOldCard(card, rerun))
    return finalizeCrossChapterMetadata(withFindings(read, cards), context)
  }
  const result = finalizeCrossChapterMetadata(read, context)
  const { kept, surplus } = withinBudget(result, cardBudget(context))
  const { review, ...rest } = surplus.length > 0 ? kept : result
  // A text that is no script fails, whatever the model makes of it.
  const hasFailed = !resolveReviewDeterministicReport(context).pass
  return { ...rest, review: hasFailed ? { ...review, qualityStatus: 'fail' } : review }
}

function describeErrors(result: ShortDramaReviewResult, input: ReviewInput): string[] {
  const rerun = resolveSingleFindingRerun(input)
  if (rerun) return validateSingleFindingRerun(result, input, rerun) ? [] : [RERUN_REFUSED]
  if (!isWholeReview(result)) return ['缺少 review 对象']
  return unansweredDuties(result.review.findings, input.context).map(
    (duty) => `缺少跨集因果修复 ${dutyName(duty)} 的可定位改前改后`,
  )
}

export const episodeReviewHandler: AiTaskHandler<'short-drama-review'> = {
  ...REVIEW_TASK,
  name: 'short-drama-review',
  resolveStructuredSchema: (input) => (resolveSingleFindingRerun(input) ? undefined : resolveCardSchema(input)),
  buildPrompt(input) {
    const rerun = resolveSingleFindingRerun(input)
    return rerun ? buildSingleFindingRerunPrompt(input, rerun) : buildWholeEpisodePrompt(input)
  },
  normalize: (reply, { context }) => readEpisodeReview(reply, episodeText(context)) ?? buildInvalidReview(NO_REVIEW),
  finalizeWithInput: finalize,
  validate: isWholeReview,
  validateWithInput: (result, input) => describeErrors(result, input).length === 0,
  describeValidationErrorsWithInput: describeErrors,
}
