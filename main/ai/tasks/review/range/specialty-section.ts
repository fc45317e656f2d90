// The end of a specialty's prompt: all that sets it apart from the other four.
import { block, blocks, bullets, lines, numbered, textOf } from '@shared/ai/prompt-layout'
import type { EmotionBaseline } from '@shared/review/basis'
import type { RangeSpecialty } from '@shared/review/checks'
import { resolveGenreEmotionRhythmBaseline } from '@shared/short-drama/emotion-baselines'
import { resolveGenreQualityProfile } from '@shared/short-drama/genre-recognition'
import { asRecord, recordList, stableStringify, trimmedList } from '@shared/values'
import { includedBasis } from '../basis'
import { findingContract, LEDGERS_CONTRACT } from './prompt'
import { EMOTION_RULES, SPECIALTY_RULES } from './specialty-rules'
import type { RangeContext } from './verify'

export const isEmotionSpecialty = ({ id }: RangeSpecialty): boolean => id === 'pattern-emotion-hook'

/** What the author has confirmed, and the genre's own for the rest. */
function resolveEmotionBaseline(context: RangeContext): EmotionBaseline {
  const basis = includedBasis(context.reviewContextSnapshot) ?? {}
  const profile = resolveGenreQualityProfile({
    genre: textOf(asRecord(basis.projectOverview).genre) || context.projectGenre,
    workflowDocuments: basis.workflowDocuments,
  })
  const usual = resolveGenreEmotionRhythmBaseline(profile)
  const confirmed = asRecord(basis.emotionBaseline)
  const rewardUnits = trimmedList(confirmed.rewardUnits)
  return {
    profileId: textOf(confirmed.profileId) || profile.genreId,
    primaryEmotion: textOf(confirmed.primaryEmotion) || usual.primaryEmotion,
    rewardUnits: rewardUnits.length > 0 ? rewardUnits : [...profile.rewardUnits],
    rhythmPattern: textOf(confirmed.rhythmPattern) || usual.rhythmPattern,
    lowPointAllowance: textOf(confirmed.lowPointAllowance) || usual.lowPointAllowance,
    phaseGoal: textOf(confirmed.phaseGoal) || usual.phaseGoal,
    userNotes: textOf(confirmed.userNotes),
  }
}

function emotionRhythmInstructions(context: RangeContext): string {
  return lines(
    '【本专项必须使用的题材情绪与节奏基线】',
    stableStringify(resolveEmotionBaseline(context)),
    '另外返回两个字段：',
    bullets([
      'emotionBaseline：逐字段原样返回上面的基线，不得改成通用的高冲突或打脸标准。',
      'emotionRhythmLedger：范围内每集恰好一条，按正文顺序。每条含 chapterId、chapterTitle（逐字照抄该集的 title）、phase、entryState（开场时的处境）、pressureBeat（压力）、choiceOrAction（选择或行动）、payoffBeat（回报）、endingState（结尾时的处境）、intensity、rewardKind、rewardStrength、unresolvedQuestion（留下的问题）、evidence（原文列表）。',
    ]),
    numbered(...EMOTION_RULES),
  )
}

function synthesisInstructions({ chunkReviews }: RangeContext): string | false {
  const reviews = recordList(chunkReviews).map((review) => ({ ...review, dimensionScores: undefined }))
  const rules = bullets([
    '本范围太长，已经分段读过。上文各集的正文只是各段引用过的原文，不得因为那里看不到某件事就断定它缺失。',
    '合并同一病根的问题；前一段报的悬空若在后一段的台账里已经回收，就撤销；再对照各段的台账，补上跨段才看得出的问题。其余问题连同证据和修复计划原样保留。',
    '引文只能取自上文列出的原文。情绪台账由客户端从各段合并，emotionRhythmLedger 不必重写，留空即可。',
  ])
  return reviews.length > 0 && lines('【分段结果汇总】', rules, block('各段的结果', stableStringify(reviews)))
}

/** What a specialty answers with. */
export const specialtyForm = ({ id }: RangeSpecialty) => ({
  findings: [findingContract(SPECIALTY_RULES[id].allowedCategories)],
  ...LEDGERS_CONTRACT,
})

export function specialtySection(specialty: RangeSpecialty, context: RangeContext): string {
  const { rules, allowedCategories } = SPECIALTY_RULES[specialty.id]
  const isEmotion = isEmotionSpecialty(specialty)
  return blocks(
    lines(
      `【本次真实独立专项：${specialty.label}】`,
      '本任务只负责这一专项。前文的通用范围说明用于共享相同缓存前缀；实际输出边界以本段为准。',
      numbered(...rules),
      bullets([
        `只输出以下 category：${allowedCategories.join('、')}。`,
        '每条 finding 都给出 rootCause、impact、requiresCreativeDecision 和 creativeDecisionReason；已有事实足以安全修复时，requiresCreativeDecision 为 false。',
        '不输出其他专项的问题，不输出 checks，也不宣布检查完成。',
        '时间线和各本台账只记本专项必需的最少内容。',
      ]),
    ),
    isEmotion && emotionRhythmInstructions(context),
    synthesisInstructions(context),
    '只返回本专项语义证据包。',
    lines(
      '【本专项实际输出协议（覆盖上文通用 globalReview 展示字段）】',
      '你只返回语义证据包，不返回最终的报告结构、客户端元数据或评分汇总：',
      JSON.stringify(specialtyForm(specialty)),
      'findings 可以为空，但这个字段必须有，也绝不为凑数编造。分集 ID、证据、事件原文和锚点都必须来自本次的正式正文。',
      '结论、摘要、故事契约、评分、问题 ID、状态、来源和分集标题都可以省略。',
      isEmotion && '本专项还应返回 emotionBaseline 和 emotionRhythmLedger；台账是证据，不等于问题清单。',
      '不要输出 markdown、代码围栏或解释文字。',
    ),
  )
}
