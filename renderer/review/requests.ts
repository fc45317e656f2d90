// One request of a review, repeated until it succeeds, fails for good or is stopped.
import { type AiAnswer, type AiRequest, isAiCanceled, requestAi, streamAi } from '@renderer/ai/client'
import { useAppStore } from '@renderer/store'
import { fateOf } from '@shared/ai/fate'
import { isGptModel } from '@shared/ai/model-families'
import type { AiResultOf, TypedTaskKind } from '@shared/ai/tasks/table'
import { delay } from '@shared/async/waits'
import {
  describeChapterReviewRetryCause,
  isChapterReviewEmptyFinalOutputError,
  isRetryableChapterReviewError,
  resolveChapterReviewRetryDelayMs,
} from '@shared/review/retry-policy'
import { errorMessage } from '@shared/values'
import type { ReviewState } from './state'

const REVIEW_UPSTREAM_ATTEMPT_TIMEOUT_SECONDS = 600
const REVIEW_FAILED = 'AI 审阅失败'
/** By then the model was asked to think less, and each further answer would be paid for like these. */
const MAX_EMPTY_ANSWERS = 3
/** Each may have been paid for, and a filter that refuses in unknown words does so for ever. */
const MAX_LOST_REQUESTS = 6

export const REVIEW_SETTINGS = {
  aiTimeoutSeconds: REVIEW_UPSTREAM_ATTEMPT_TIMEOUT_SECONDS,
  aiDeadlineMode: 'client-controlled',
} as const
export const REVIEW_SKILL_IDS = ['short-drama-main']

/** The author has stopped the request, and wants none of those that would have followed it. */
export class ReviewStoppedError extends Error {}

interface ReviewJob {
  /** Names the request in the progress and retry lines. */
  label: string
  clientTaskId: string
  signal: AbortSignal
  /** Told each failure that will be tried again. */
  onRetry?(failure: string): void
}

type Lines = Pick<ReviewState, 'streamLabel' | 'retryLines'>

async function requestGptReviewStream<Kind extends TypedTaskKind>(
  { streamLabel }: Lines,
  request: AiRequest<Kind>,
  { label, signal }: ReviewJob,
): Promise<AiAnswer<AiResultOf<Kind>>> {
  const received = { chunk: 0, reasoning: 0 }
  const DOING = { chunk: '正在流式生成，已接收', reasoning: '正在推理，已接收思考' }
  try {
    const { result, meta } = await streamAi(request, {
      signal,
      onProgress(event) {
        if (event.type !== 'chunk' && event.type !== 'reasoning') return
        received[event.type] += event.delta.length
        streamLabel.value = `${label}：GPT ${DOING[event.type]} ${received[event.type].toLocaleString()} 字`
      },
    })
    if (!result) throw new Error('GPT 流式请求已结束，但没有返回结构化审阅结果。')
    return { result, meta }
  } catch (error) {
    throw isAiCanceled(error) ? new Error('GPT 审阅流已取消。') : error
  } finally {
    if (streamLabel.value.startsWith(`${label}：`)) streamLabel.value = ''
  }
}

export async function requestWithRetry<Kind extends TypedTaskKind>(
  lines: Lines,
  request: AiRequest<Kind>,
  job: ReviewJob,
): Promise<AiAnswer<AiResultOf<Kind>>> {
  const { label, clientTaskId, signal } = job
  let failures = 0
  let emptyAnswers = 0
  let lostRequests = 0
  while (!signal.aborted) {
    const recovery = emptyAnswers > 0 && { reviewRecovery: { reason: 'empty-final-output', attempt: emptyAnswers } }
    const context = { ...request.context, ...recovery }
    const attempt = { failureText: REVIEW_FAILED, ...request, settings: REVIEW_SETTINGS, context }
    try {
      const isStreamed = isGptModel(useAppStore().appSettings.model)
      return await (isStreamed ? requestGptReviewStream(lines, attempt, job) : requestAi(attempt, job))
    } catch (error) {
      const failure = errorMessage(error, REVIEW_FAILED)
      if (signal.aborted) break
      const fate = fateOf(error)
      if (fate ? fate !== 'untaken' : !isRetryableChapterReviewError(failure)) throw error
      emptyAnswers = isChapterReviewEmptyFinalOutputError(failure) ? emptyAnswers + 1 : 0
      if (!emptyAnswers && !fate && ++lostRequests === MAX_LOST_REQUESTS) throw error
      if (emptyAnswers >= MAX_EMPTY_ANSWERS) {
        throw new Error(`模型接连 ${emptyAnswers} 次没有给出最终结果，已停止重试。请换一个写作模型再继续。`, {
          cause: error,
        })
      }
      job.onRetry?.(failure)
      const wait = resolveChapterReviewRetryDelayMs(++failures, failure)
      const cause = `${describeChapterReviewRetryCause(failure)}（第 ${failures} 次）`
      lines.retryLines.set(clientTaskId, `${label}：${cause}，${Math.ceil(wait / 1000)} 秒后继续。任务没有总时限。`)
      await delay(wait, signal).catch(() => undefined)
      lines.retryLines.delete(clientTaskId)
    }
  }
  throw new ReviewStoppedError('审阅已停止')
}
