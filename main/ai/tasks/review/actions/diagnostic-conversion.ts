// Turns a problem across episodes into cards for one of the episodes that must carry its repair.

import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { block, blocks, bullets, field, lines, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { quotedPassage } from '@shared/review/quotations'
import type { ShortDramaReviewResult } from '@shared/review/results'
import { STORY_REVIEW_CATEGORIES } from '@shared/review/vocabulary'
import { asList } from '@shared/values'
import { includedBasis, MATERIAL_IS_DATA } from '../basis'
import { cardTask } from '../episode/channel'
import { asOrdinaryCard, finalizeCrossChapterMetadata } from '../episode/duties'
import { withFindings, withinBudget } from '../episode/reply'
import { CARD_VOICE_RULE, candidateForm, jsonBlock, QUOTE_RULE, REWRITE_RULE, SCORE_RULE } from '../episode/wording'

type Input = PromptInput<'short-drama-review-diagnostic-conversion'>

const MAX_CONVERTED_FINDINGS = 4

const ROLE = lines(
  '你是把诊断落成改稿的短剧编辑。用户已经确认了一条全局诊断，并选定当前这一集来承担修复。',
  `你只给出可以逐张批准的局部 replace 卡，不自动修改正文，不编造未经授权的事实。${MATERIAL_IS_DATA}只返回 JSON。`,
)

const RULES = bullets([
  '只给候选改稿，之后由用户逐卡采纳，所以每张卡单独采纳也要读得通。',
  `生成 1-${MAX_CONVERTED_FINDINGS} 张 replace 卡；每张 sourceText 必须逐字存在于当前正文且只出现一次。`,
  QUOTE_RULE,
  REWRITE_RULE,
  '只修当前这条诊断。把要补的东西演成一个动作、一件物品或一句有目的的台词，不要让人物站着解释；要插入内容，就引用插入点所在的一行，在改后文本里保留它，再换行写新增的内容。',
  '有已批准的方案时，必须完成当前集的方案职责；其他责任集的铺垫、触发、后果或兑现不得挪到本集。',
  '只能使用上面列为当前集获批的事实；方案里的其他事实不构成授权。',
  '没有获批的新增事实时，不得新增人物、金额、债务、秘密、道具、职业步骤或后续事件；事实不够就降低行为的烈度。',
  `category 从 ${STORY_REVIEW_CATEGORIES.join('、')} 里取最准确的一个，crossChapter 为 null。`,
  CARD_VOICE_RULE,
  `${SCORE_RULE}评语从简，truncated 为 false。`,
])

function buildPrompt(input: Input) {
  const { context } = input
  const form = candidateForm({ category: 'continuity', qualityStatus: 'needs-revision', severity: 'warning' })
  const user = blocks(
    jsonBlock('已确认的全局诊断', context.diagnostic),
    field('用户选择的当前责任集', context.chapterTitle, '未命名分集'),
    jsonBlock('当前集必须承担的方案职责', context.currentPlannedEdit),
    jsonBlock('当前集获批可用的新增事实', asList(context.factsAuthorizedForCurrentChapter)),
    jsonBlock('当前集获批可调整的既有事实', asList(context.changedFactsAuthorizedForCurrentChapter)),
    jsonBlock('其他责任集的计划（只用于保持分工，不得挪到当前集）', asList(context.siblingChapterPlans)),
    jsonBlock('明确不得写入当前集的其他分集事实', asList(context.factsForbiddenInCurrentChapter)),
    field('兼容授权摘要', context.authorizedFacts, '无。只能使用当前正文和已锁定资料中的事实。'),
    jsonBlock(
      '主创已经批准的完整方案（只用于核对整体一致性；当前集仍只能执行上面的当前集职责和授权事实）',
      context.approvedProposal,
    ),
    jsonBlock('项目审阅依据', includedBasis(context.reviewContextSnapshot)),
    block('当前分集正式正文', textOf(context.draftText)),
    block('返回紧凑候选 IR。要求', RULES),
    lines(block('只返回', JSON.stringify(form)), '状态、位置和来源由客户端自己补齐。'),
  )
  return withPreamble(input, { system: ROLE, user, form })
}

function finalize(read: ShortDramaReviewResult, { context }: Input): ShortDramaReviewResult {
  const draftText = textOf(context.draftText)
  const cards = read.review.findings
    .filter((card) => card.kind === 'replace' && quotedPassage(draftText, card))
    .map((card) => ({ ...asOrdinaryCard(card), origin: 'story-ai' as const }))
  const { kept } = withinBudget(withFindings(read, cards), MAX_CONVERTED_FINDINGS)
  return finalizeCrossChapterMetadata(kept, { draftText })
}

export const diagnosticConversionHandler: AiTaskHandler<'short-drama-review-diagnostic-conversion'> = {
  ...cardTask(['continuity', ...STORY_REVIEW_CATEGORIES]),
  name: 'short-drama-review-diagnostic-conversion',
  buildPrompt,
  finalizeWithInput: finalize,
}
