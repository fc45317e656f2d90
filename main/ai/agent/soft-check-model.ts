// A soft check is one call whose reply counts only as a whole. Nothing is tried again: the storyboard is saved already.
import type { ModelPort } from '@main/ports/model'
import { findWholeReplies } from '@shared/ai/extract-json'
import { isGptSolModel } from '@shared/ai/model-families'
import { isReasoningOnlyOutputError, UnusableReplyError } from '@shared/ai/reasoning-only'
import type { AgentRunParams, AgentRunResult } from '@shared/ai/tools'
import { STORYBOARD_SOFT_CHECK_PHASES, type StoryboardSoftCheckPhase } from '@shared/storyboard/types'
import { isOneOf } from '@shared/values'
import {
  isReadableReview,
  readFreeRepair,
  readFreeReview,
  repairSchemaForRequest,
  semanticSchemaForRequest,
} from './soft-check-schema'

const REVIEW_TOKENS = 16_384
const REPAIR_TOKENS = 8192
const MAX_REPLY_LENGTH = 100_000
/**
 * Tested against both finish reasons together; providers spell them differently, and 'MAX_TOKENS',
 * 'max-tokens' and 'length' all match.
 */
const CUT_OFF = /length|max[_-]?tokens|max[_-]?output|incomplete/i

const EMPTY_OR_TOO_LONG = '软校验回包为空或超出容量，未认可为完成；保留已保存稿件。'
const NOT_AS_AGREED = '软校验未返回完整且符合结构的JSON，未认可为完成；保留已保存稿件，不自动重试。'

const STATUS: Record<StoryboardSoftCheckPhase, string> = {
  review: '正在独立软校验已保存分镜…',
  repair: '正在尝试一次局部修正…',
  verify: '正在独立复查修正稿…',
}

interface SoftCheckCall
  extends Pick<AgentRunParams, 'settings' | 'systemPrompt' | 'userPrompt' | 'handlers' | 'onUsage'> {
  phase: StoryboardSoftCheckPhase
  /**
   * Only the signal is needed, so a caller without a project can pass an empty ctx.
   */
  ctx: Pick<AgentRunParams['ctx'], 'signal'>
}

export async function runStoryboardSoftCheckModel(
  { phase, settings, systemPrompt, userPrompt, handlers, onUsage, ctx: { signal } }: SoftCheckCall,
  generate: ModelPort['aiGenerateTextWithUsage'],
): Promise<AgentRunResult> {
  if (!isOneOf(phase, STORYBOARD_SOFT_CHECK_PHASES)) throw new Error('未知自动分镜软校验阶段，请求未发送。')
  signal?.throwIfAborted()
  const isRepair = phase === 'repair'
  // Built from the prompt itself, before anything is sent: a repair request without exactly one
  // issue and a target shot throws here and costs nothing.
  const schema = isRepair ? repairSchemaForRequest(userPrompt) : semanticSchemaForRequest(userPrompt)
  const maxTokens = isRepair ? REPAIR_TOKENS : REVIEW_TOKENS
  handlers.onAgentStatus?.(STATUS[phase], 1, 1)

  const prompt = { system: systemPrompt, user: userPrompt }
  const reply = await generate(settings, prompt, maxTokens, signal, {
    schema,
    preferStreaming: false,
    maxRetries: 0,
    allowReasoningOutputRecovery: false,
    deepSeekResponsesJsonSchema: true,
    deepSeekReasoningEffort: isGptSolModel(settings.model) ? 'high' : undefined,
  }).catch((error) => {
    // A cancel comes first, so that it surfaces as a cancel and not as an unusable reply.
    signal?.throwIfAborted()
    if (!(error instanceof UnusableReplyError)) throw error
    // The tokens of an unusable reply are spent all the same. As this branch throws, the report
    // further down cannot count them twice.
    onUsage?.(error.usage)
    throw new Error(isReasoningOnlyOutputError(error) ? EMPTY_OR_TOO_LONG : NOT_AS_AGREED, { cause: error })
  })
  const { text, usage, finishReason, rawFinishReason } = reply
  onUsage?.(usage)
  signal?.throwIfAborted()

  const isCutOff = CUT_OFF.test(`${finishReason ?? ''} ${rawFinishReason ?? ''}`)
  // Using the whole allowance counts as cut off whatever the finish reason says: a repair with
  // 8192 completion tokens is refused even after 'stop'.
  if (isCutOff || (usage?.completionTokens ?? 0) >= maxTokens) {
    throw new Error('软校验达到输出上限，未认可为完成；保留已保存稿件，不自动重试。')
  }
  const finalText = text.trim()
  // Length is measured before trimming, so padding counts.
  if (!finalText || text.length > MAX_REPLY_LENGTH) throw new Error(EMPTY_OR_TOO_LONG)
  // Decides twice: whether an answer is taken as it stands, and, for a repair, whether the freely
  // read version is good enough. A review need only be readable by then.
  const isAsAgreed = (given: unknown) => schema.safeParse(given).success
  const readFreely = isRepair ? readFreeRepair : readFreeReview
  // A model that thought again means its last answer.
  const answer = findWholeReplies(finalText)
    .flat()
    .map((given) => (isAsAgreed(given) ? given : readFreely(given, userPrompt)))
    .findLast(isRepair ? isAsAgreed : isReadableReview)
  if (!answer) throw new Error(NOT_AS_AGREED)
  // Written anew from the chosen answer, so prose and earlier drafts are gone, and the page
  // receives the same text that is returned.
  const json = JSON.stringify(answer)
  handlers.onTextDelta(json)
  return { finalText: json, usage, toolCalls: [], iterations: 1, streamCompleted: true, finishReason, rawFinishReason }
}
