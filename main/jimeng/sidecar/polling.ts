import { JIMENG_VIDEO_MAX_WAIT_MS } from '@shared/jimeng/tasks'
import { finiteNumber } from '@shared/values'
import { JimengError } from './error'
import { inspectVideoHistoryResponse, WAITING_STATUS } from './history'
import { pause } from './pause'
import { jimengRequest } from './requests'
import type { GenerationCallbacks } from './task'

const SECOND = 1000
const MINUTE = 60 * SECOND
const FIRST_WAIT_MS = 5 * SECOND
/** So many answers in a row that say nothing of the record. */
const MAX_SILENCE = 3
const OUT_OF_REACH = 'VIDEO_OUT_OF_REACH'
const CANCELLED = 'VIDEO_GENERATION_CANCELLED'

type ShouldCancel = GenerationCallbacks['shouldCancel']

export function throwIfCancelled(shouldCancel: ShouldCancel): void {
  if (shouldCancel?.()) throw new JimengError(CANCELLED, '视频生成已取消')
}

export const isCancellation = (error: unknown) => error instanceof JimengError && error.code === CANCELLED

/** Looks every second whether the wait is still wanted. */
export async function cancellableDelay(ms: number, shouldCancel?: ShouldCancel): Promise<void> {
  for (let left = ms; left > 0; left -= SECOND) {
    throwIfCancelled(shouldCancel)
    await pause(Math.min(SECOND, left))
  }
}

export function getVideoPollIntervalMs(elapsedMs: number, errorCount: number): number {
  const usual = elapsedMs < 2 * MINUTE ? 5 * SECOND : elapsedMs < 30 * MINUTE ? 15 * SECOND : MINUTE
  return Math.min(usual * 2 ** errorCount, 2 * MINUTE)
}

/** The video is paid for and cannot be had now. It is asked for again later. */
export const outOfReach = (message: string) => new JimengError(OUT_OF_REACH, message)

export const isOutOfReach = (error: unknown) => error instanceof JimengError && error.code === OUT_OF_REACH

const STILL_WAITING = '视频排队或生成已超过 12 小时，即梦还没有做完；会隔一段时间再查，不会重新生成。'

/** The SessionID is of another account, or no longer logged in. The video is there for the right one. */
function unknownToSession(refusal: string): JimengError {
  const reason = refusal && `（${refusal}）`
  const advice = '如果换过账号或登录已失效，请填回原账号的 SessionID；接收会自动继续，不会重新生成。'
  return outOfReach(`用现在的 SessionID 查不到这个视频${reason}。${advice}`)
}

/** The service has two ways to ask. Should one not find the record, the other may. */
function askForRecord(historyId: string, sessionId: string, queryCount: number, silence: number): Promise<unknown> {
  const isOther = silence % 2 === 1 || (queryCount > 10 && queryCount % 2 === 0)
  return isOther
    ? jimengRequest('POST', '/mweb/v1/get_history_records', sessionId, { data: { history_record_ids: [historyId] } })
    : jimengRequest('POST', '/mweb/v1/get_history_by_ids', sessionId, { data: { history_ids: [historyId] } })
}

/** Nothing when the connection fails. What the service refuses says nothing of the video. */
async function inspectRecord(...question: Parameters<typeof askForRecord>) {
  try {
    return { ...inspectVideoHistoryResponse(await askForRecord(...question), question[0]), refusal: '' }
  } catch (error) {
    return error instanceof JimengError ? { state: 'missing' as const, refusal: error.message } : undefined
  }
}

/** Waits until the record of a video is finished, and answers the address of its file. */
export async function pollVideoResult(
  historyId: string,
  sessionId: string,
  { deadlineAtMs, shouldCancel, onStatus }: GenerationCallbacks = {},
): Promise<string> {
  const startedAt = Date.now()
  const deadline = finiteNumber(deadlineAtMs) ?? startedAt + JIMENG_VIDEO_MAX_WAIT_MS
  const failed = (message: string) => new JimengError('VIDEO_GENERATION_FAILED', message)
  let lastStatus = WAITING_STATUS
  let errorCount = 0
  let silence = 0

  await cancellableDelay(Math.min(FIRST_WAIT_MS, deadline - Date.now()), shouldCancel)
  for (let queryCount = 0; ; ) {
    throwIfCancelled(shouldCancel)
    const record = await inspectRecord(historyId, sessionId, queryCount, silence)
    const isKnown = record !== undefined && record.state !== 'missing'
    if (isKnown) {
      const { state, status, failCode, url } = record
      if (state === 'failed') throw failed(`视频生成失败: ${failCode || '未知原因'}`)
      if (url) return url
      if (state === 'completed') {
        const detail = failCode ? `status: ${status}, failCode: ${failCode}` : `status: ${status}`
        throw failed(`视频生成结束但未返回可用URL (${detail})`)
      }
      lastStatus = status
      silence = 0
    } else if (record && ++silence === MAX_SILENCE) throw unknownToSession(record.refusal)
    errorCount = isKnown ? 0 : errorCount + 1
    onStatus?.(lastStatus, ++queryCount)
    const left = deadline - Date.now()
    // A computer that has slept past the deadline is not online at once. Only an answer can end the wait.
    if (left <= 0 && isKnown) throw outOfReach(STILL_WAITING)
    const interval = getVideoPollIntervalMs(Date.now() - startedAt, errorCount)
    await cancellableDelay(left > 0 ? Math.min(interval, left) : interval, shouldCancel)
  }
}
