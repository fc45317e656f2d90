// The range review, its five specialties, and the warm-up of the prefix that they share.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import { lines } from '@shared/ai/prompt-layout'
import { RANGE_SPECIALTIES, type RangeSpecialty } from '@shared/review/checks'
import type { RangeReviewResult } from '@shared/review/results'
import { getCompactShortDramaReviewSchema, globalReviewSchema } from '@shared/review/schemas'
import { asRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { REVIEW_TASK } from '../basis'
import { auditEvent } from '../episode/reply'
import { withEpisodeIds } from './episode-ids'
import { buildRangePrompt, CAUSAL_RULE_CODE, type RangeInput } from './prompt'
import { normalizeRangeReview, parseRangeReply } from './reply'
import { SPECIALTY_RULES } from './specialty-rules'
import { isEmotionSpecialty, specialtyForm, specialtySection } from './specialty-section'
import { sanitizeGlobalReviewWithInput, scopeChaptersOf } from './verify'

const WARMUP_FORM = { ready: true }

const WARMUP_SECTION = lines(
  '【缓存预热，不执行审阅】',
  `忽略前文要求的完整审阅输出。本次只确认已接收冻结数据，返回 ${JSON.stringify(WARMUP_FORM)}`,
  '不要分析、解释或输出问题。',
)

const wantsSchema = ({ context }: RangeInput) => context.reviewOutputFormat !== 'legacy'

const isWholeRangeReview = ({ globalReview }: RangeReviewResult) =>
  globalReview.summary !== '' && globalReview.storyContract !== ''

/** Foreign episodes and false quotations are gone by now, and with them the plans that rested on them. */
function describeErrors(result: RangeReviewResult): string[] {
  const unplanned = result.globalReview.findings.filter(
    ({ title, causalRepair }) => title.startsWith(CAUSAL_RULE_CODE) && !causalRepair,
  )
  return [
    ...(isWholeRangeReview(result) ? [] : ['globalReview 的 summary 和 storyContract 不能为空']),
    ...unplanned.map(({ title }) => `${title} 缺少 causalRepair`),
  ]
}

const readReply = (reply: string, { context }: RangeInput) =>
  asRecord(withEpisodeIds(parseRangeReply(reply), scopeChaptersOf(context)))

const RANGE_TASK = { ...REVIEW_TASK, validate: isWholeRangeReview, describeValidationErrors: describeErrors }

const rangeReviewHandler: AiTaskHandler<'short-drama-review-global'> = {
  ...RANGE_TASK,
  name: 'short-drama-review-global',
  resolveStructuredSchema: (input) => (wantsSchema(input) ? globalReviewSchema : undefined),
  buildPrompt: (input) => buildRangePrompt(input, '只返回 globalReview JSON。'),
  normalize: (reply, input) => normalizeRangeReview(readReply(reply, input)),
  finalizeWithInput: sanitizeGlobalReviewWithInput,
}

function readEvidencePacket(packet: UnknownRecord, { id, label }: RangeSpecialty): RangeReviewResult {
  if (!packet.findings) throw new Error('AI 没有返回这一项的审阅结果，请继续审阅以重试。')
  const whole = {
    ...packet,
    summary: trimmedText(packet.summary) || `“${label}”专项已返回证据，结论见各条问题与台账。`,
    storyContract: trimmedText(packet.storyContract) || '以用户确认的项目审阅依据为准。',
  }
  return normalizeRangeReview(whole, SPECIALTY_RULES[id].allowedCategories)
}

function foreignEvent(count: number) {
  return auditEvent(
    { title: '其他专项的问题', sourceText: '' },
    {
      id: 'review-audit-global-foreign',
      reason: 'invalid-output',
      channel: 'global',
      detail: `有 ${count} 条问题属于其他专项，由那些专项负责，没有列入。`,
    },
  )
}

function resultWithSpecialty({ globalReview, auditEvents }: RangeReviewResult, { id }: RangeSpecialty) {
  const findings = globalReview.findings
    .filter(({ category }) => SPECIALTY_RULES[id].allowedCategories.includes(category))
    .map((finding) => ({ ...finding, specialtyId: id }))
  const foreign = globalReview.findings.length - findings.length
  const events = foreign > 0 ? [...auditEvents, foreignEvent(foreign)] : auditEvents
  return {
    globalReview: { ...globalReview, findings },
    // All five number their events from 1, and meet in one report.
    auditEvents: events.map((event) => ({ ...event, id: `${event.id}-${id}` })),
  }
}

function createSpecialtyHandler(specialty: RangeSpecialty): AiTaskHandler<RangeSpecialty['task']> {
  return {
    ...RANGE_TASK,
    name: specialty.task,
    resolveStructuredSchema: (input) =>
      wantsSchema(input) ? getCompactShortDramaReviewSchema(true, isEmotionSpecialty(specialty)) : undefined,
    resolveLocalReviewPacket: () => ({ kind: 'semantic', isPresent: isWholeRangeReview }),
    buildPrompt: (input) =>
      buildRangePrompt(input, specialtySection(specialty, input.context), specialtyForm(specialty)),
    normalize: (reply, input) => readEvidencePacket(readReply(reply, input), specialty),
    finalizeWithInput: (result, input) => resultWithSpecialty(sanitizeGlobalReviewWithInput(result, input), specialty),
  }
}

/** Never throws: an unreadable reply would be sent to the repair pass, and the prefix is cached either way. */
function isReady(reply: string): boolean {
  try {
    return extractJsonObject(reply).ready === true
  } catch {
    return false
  }
}

const cacheWarmupHandler: AiTaskHandler<'short-drama-review-cache-warmup'> = {
  ...REVIEW_TASK,
  name: 'short-drama-review-cache-warmup',
  texts: undefined,
  repairOnValidationFailure: false,
  buildPrompt: (input) => buildRangePrompt(input, WARMUP_SECTION, WARMUP_FORM),
  resolveMaxTokens: () => 64,
  normalize: (reply) => ({ ready: isReady(reply) }),
  validate: ({ ready }) => ready,
  describeValidationErrors: () => ['缓存预热未返回 ready=true'],
}

export const rangeReviewHandlers: AiTaskHandler[] = [
  rangeReviewHandler,
  cacheWarmupHandler,
  ...RANGE_SPECIALTIES.map(createSpecialtyHandler),
]
